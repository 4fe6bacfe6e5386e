/*
 * Deletes or archives a session with its descendants and turns the outcome into toasts. Archiving
 * is framed by `beginArchiving`: it is called first, remembers the open session and the runtime,
 * and returns a function that builds the undo option once the ids are known. A click on Undo
 * restores those ids and may open the remembered session again. A counter shared by all archivings
 * lets just the latest one offer Undo. Batch messages count top rows and not the sessions below
 * them.
 */
import { byCount } from '../i18n/plural-forms'
import type { Translate } from '../i18n/translate'
import { getRuntimeKey } from '../runtime/endpoint'
import { noteAttention, openSessionFor } from '../sessions/attention'
import { useGlobalSessions } from '../sessions/lists/global-sessions'
import { archiveSession, archiveSessions, deleteSession, deleteSessions, restoreSessions } from '../sessions/operations/session-lifecycle'
import { stopRuns } from '../sessions/operations/stop-runs'
import { resolveSessionDirectory } from '../sync/session-records'
import { useSessionUiStore } from '../sessions/session-ui-store'
import { toast, type ToastOptions } from '../ui/toast'
import { describeFailureOf } from './describe-session-failure'
import { withoutSubSessions } from './rows/descendants'

// Archiving and deleting from the sidebar, and what the user is told about it.

type Ids = readonly string[]
export type RemovalResult = { succeededIds: Ids; failedIds: Ids }

/**
 * A session without descendants takes the single operations and has its own wording. With
 * descendants the batch operations run, which can succeed in part, so both lists of the result may
 * be filled.
 */
export async function deleteOrArchiveSessionTree(
  mode: 'delete' | 'archive',
  { id }: { id: string },
  descendantIds: Ids,
  t: Translate,
): Promise<RemovalResult> {
  // This must run before the first `await`: afterwards the archived session may no longer be the
  // open one, and undo would not know what to open.
  const offerUndo = mode === 'archive' ? beginArchiving(t) : () => undefined
  // The whole tree is told to stop before any of it is removed. The call is not awaited.
  stopRuns([id, ...descendantIds])
  if (descendantIds.length === 0) {
    if (!(await (mode === 'delete' ? deleteSession(id) : archiveSession(id)))) {
      toast.error(t(`sessions.sidebar.session.${mode}.error`), { description: describeFailureOf([id], t) })
      return { succeededIds: [], failedIds: [id] }
    }
    toast.success(t(`sessions.sidebar.session.${mode}.success`), offerUndo([id]))
    return { succeededIds: [id], failedIds: [] }
  }

  if (mode === 'archive') {
    const { archivedIds, failedIds } = await archiveSessions([id, ...descendantIds])
    // Undo receives just the ids that were archived, so a session that failed is not restored
    // needlessly.
    reportBatch('archive', archivedIds, failedIds, t, offerUndo(archivedIds))
    return { succeededIds: archivedIds, failedIds }
  }
  // Reversing puts the root last: "one" with "two" and "child" is sent as "child", "two", "one".
  const { deletedIds, failedIds } = await deleteSessions([id, ...descendantIds].reverse())
  // A complete deletion is told as one session, the root, however many descendants went with it.
  // After a partial one the error stands alone.
  if (failedIds.length === 0) reportBatch('delete', [id], [], t)
  else toast.error(t('sessions.sidebar.session.delete.error'), { description: describeFailureOf(failedIds, t) })
  return { succeededIds: deletedIds, failedIds }
}

// ---- taking it back

const undoTime = 8_000

/**
 * The number of the latest archiving. It also forms the toast id, by which the next archiving
 * dismisses the notice.
 */
let archivings = 0
const noticeOf = (archiving: number) => `archived-${archiving}`

/**
 * To be called before sessions are archived. Answers what their notice offers afterwards. The rows go at once and the notice comes later,
 * over a slow line by seconds: whoever regrets the last archiving must not find "Undo" on the notice of the one before.
 */
export function beginArchiving(t: Translate): (archivedIds: Ids) => ToastOptions {
  // Dismissing has to come before the increment, since the id of the earlier notice is made from
  // the old number.
  toast.dismiss(noticeOf(archivings))
  const archiving = ++archivings
  const runtimeKey = getRuntimeKey()
  // It opens again.
  const { currentSessionId } = useSessionUiStore.getState()
  return (archivedIds) => {
    // If archiving 2 began while 1 was waiting for the server, 1 finds 1 !== 2 and its notice
    // appears without Undo.
    if (archiving !== archivings) return {}
    const onClick = () => void restoreArchivedSessionsForUndo(archivedIds, currentSessionId, runtimeKey, t)
    return { id: noticeOf(archiving), duration: undoTime, action: { label: t('sessions.sidebar.session.archive.undo'), onClick } }
  }
}

/**
 * What is open is read before the `await`, as it stood at the click. A failed restore is reported
 * in any case; the success text is used only when the session that was open before is opened
 * again.
 */
async function restoreArchivedSessionsForUndo(sessionIds: Ids, previousCurrentId: string | null, runtimeKey: string, t: Translate) {
  const attention = noteAttention()
  const isNothingOpen = useSessionUiStore.getState().currentSessionId === null
  const { restoredIds, failedIds } = await restoreSessions(sessionIds, { expectedRuntimeKey: runtimeKey, undo: true })
  if (failedIds.length > 0) toast.error(t('sessions.sidebar.session.restore.error'), { description: describeFailureOf(failedIds, t) })
  if (!previousCurrentId || !restoredIds.includes(previousCurrentId)) return
  // The runtime may have changed during the restore, and the remembered session belongs to the
  // earlier one.
  if (!isNothingOpen || getRuntimeKey() !== runtimeKey) return
  const session = useGlobalSessions.getState().entityById.get(previousCurrentId)
  const count = withoutSubSessions(restoredIds).length
  const text = t(byCount(count, 'sessions.sidebar.session.restore.success', 'sessions.sidebar.bulkActions.restoredPlural'), { count })
  if (session) openSessionFor(attention, { id: session.id, directory: resolveSessionDirectory(session) }, text)
}

// ---- words

const batchTexts = {
  archive: { done: 'archived', failed: 'failedArchive' },
  delete: { done: 'deleted', failed: 'failedDelete' },
  restore: { done: 'restored', failed: 'failedRestore' },
} as const

type BatchAction = keyof typeof batchTexts

/** One toast for what went well and one for what failed. `successOptions` go to the first. */
export function reportBatch(action: BatchAction, succeededIds: Ids, failedIds: Ids, t: Translate, successOptions?: ToastOptions): void {
  // For "one" and its child "two" the count is 1, so archiving uses the key ending in
  // `archivedSingle`.
  const text = (outcome: 'done' | 'failed', ids: Ids) => {
    const count = withoutSubSessions(ids).length
    return t(`sessions.sidebar.bulkActions.${batchTexts[action][outcome]}${byCount(count, 'Single', 'Plural')}`, { count })
  }
  if (succeededIds.length > 0) toast.success(text('done', succeededIds), successOptions)
  if (failedIds.length > 0) toast.error(text('failed', failedIds), { description: describeFailureOf(failedIds, t) })
}
