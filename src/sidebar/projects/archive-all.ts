/*
 * Turns the session trees of a project into a flat list of ids, asks the user, and sends the ids
 * to be archived. The list is built twice from the same roots, before and after the question,
 * against the pins and activity of that moment. What goes out is the overlap, so it can shrink
 * while the question is open but not grow beyond what was asked about.
 */
import { byCount } from '../../i18n/plural-forms'
import type { Translate } from '../../i18n/translate'
import { captureRuntime } from '../../runtime/runtime-guard'
import { usePinnedSessionsStore } from '../../sessions/lists/pinned-sessions-store'
import { isSessionInWork } from '../../sessions/metadata/session-work'
import { archiveSessions } from '../../sessions/operations/session-lifecycle'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { isPinnedIn } from '../model/project-sections'
import { listInPreorder, type SessionNode } from '../model/session-node'
import { withoutSubSessions } from '../rows/descendants'
import { beginArchiving, reportBatch } from '../session-tree-removal'

/** A tree stays as a whole when one of its sessions is pinned, in progress or at work. */
function listArchivable(roots: readonly SessionNode[]): string[] {
  const { ids: pins } = usePinnedSessionsStore.getState()
  const { activeSessionIds } = useSessionStatusStore.getState()
  return roots.flatMap((root) => {
    const sessions = listInPreorder([root]).map(({ session }) => session)
    // One hit is enough to keep the tree: if root A has children B and C and C is active, the
    // result is [], not [A, B].
    const stays = sessions.some((session) => isPinnedIn(pins, session) || isSessionInWork(session) || activeSessionIds.has(session.id))
    return stays ? [] : sessions.map(({ id }) => id)
  })
}

/** Always asks first. */
export async function archiveAllInProject(project: string, roots: readonly SessionNode[], t: Translate): Promise<void> {
  // Taken before the question, so the request carries the key of the runtime whose sessions were
  // listed, even if another is current by then.
  const { runtimeKey } = captureRuntime()
  const asked = new Set(listArchivable(roots))
  // Serves the wording and the check for nothing to do. `asked` keeps the sub-sessions, so they
  // are archived with their trees.
  const count = withoutSubSessions([...asked]).length
  if (count === 0) return void toast.info(t('sessions.sidebar.project.archiveAll.nothing'))
  const isConfirmed = await confirmQuestion.ask({
    title: t('sessions.sidebar.project.archiveAll.title', { project }),
    message: t(`sessions.sidebar.project.archiveAll.description${byCount(count, 'Single', 'Plural')}`, { count }),
    action: t('sessions.sidebar.bulkActions.archive'),
  })
  if (!isConfirmed) return
  // A session may have begun to work while the question was open.
  const sessionIds = listArchivable(roots).filter((id) => asked.has(id))
  const offerUndo = beginArchiving(t)
  const { archivedIds, failedIds } = await archiveSessions(sessionIds, { expectedRuntimeKey: runtimeKey })
  reportBatch('archive', archivedIds, failedIds, t, offerUndo(archivedIds))
}
