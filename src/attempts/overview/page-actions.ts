/*
 * Carries out what the user asks of the attempts on the comparison page: open, archive, rename,
 * detach, or keep one and give up the others. Each request goes to a session or run operation, and
 * its outcome is told in toasts. Rename and detach catch their own failures, while archiving
 * answers with a boolean that the page uses to decide whether to leave. Keeping is the longest
 * path: it asks first, checks that the answer still fits, and only then acts.
 */
import { findProjectForPath } from '../../git/worktrees/draft-worktree'
import { getCurrentLocale } from '../../i18n/i18n-store'
import { translateNow } from '../../i18n/translate-now'
import type { Translate } from '../../i18n/translate'
import { groupBy } from '../../lib/collections'
import { ServerCallError } from '../../runtime/call-server'
import { setCurrentSession } from '../../sessions/current-session'
import { noteAttention, openSessionFor } from '../../sessions/attention'
import type { MultiRunGroup, MultiRunMember } from '../../sessions/attempts/run-index'
import { archiveSessions } from '../../sessions/operations/session-lifecycle'
import { stopRuns } from '../../sessions/operations/stop-runs'
import { askForFocus } from '../../shell/awaited-focus'
import { useUIStore } from '../../shell/ui-store'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { beginArchiving, reportBatch } from '../../sidebar/session-tree-removal'
import { askBeforeLoss } from '../../ui/dialogs/ask-before-loss'
import { toast, type ToastOptions } from '../../ui/toast'
import { describeFailure } from '../../sessions/describe-failure'
import { detachMember, renameRun } from '../actions/change-run'
import { keepLane, KeptGoneError, listSessionsOfAttempt } from '../actions/keep-lane'
import { labelOfMember } from './member-label'

/**
 * The page stands in the place of the chat, so it is closed before the session becomes the current
 * one.
 */
export function openChat({ session }: MultiRunMember): void {
  useUIStore.getState().closeMainSurfaces()
  setCurrentSession(session.id, session.directory)
}

/** All that was done there, committed or not. */
export function openChanges(member: MultiRunMember): void {
  openChat(member)
  useUIStore.getState().openContextPanelTab(member.session.directory, { mode: 'diff', diffScope: 'branch' })
  askForFocus('diff')
}

/** Answers whether all of them are in the archive. */
export async function archiveMembers(members: readonly MultiRunMember[], t: Translate): Promise<boolean> {
  // One attempt can stand for several sessions. Two attempts with three sessions and one session
  // give four ids, so the lists of archived and failed ids count sessions, not attempts.
  const ids = members.flatMap(({ sessionId }) => listSessionsOfAttempt(sessionId))
  // Begun before anything is stopped or archived. The function it returns is called later with the
  // archived ids alone, so undo does not reach for sessions that failed.
  const offerUndo = beginArchiving(t)
  stopRuns(ids)
  const { archivedIds, failedIds } = await archiveSessions(ids)
  // Counts an attempt only if the worktree is its own and its main session did reach the archive.
  const worktrees = members.filter(({ sessionId, membership }) => membership.hasOwnWorktree && archivedIds.includes(sessionId))
  // The worktree options are spread last, so their description and cancel button win over the same
  // keys from the undo offer.
  reportBatch('archive', archivedIds, failedIds, t, { ...offerUndo(archivedIds), ...tellOfWorktrees(worktrees, t) })
  return failedIds.length === 0
}

/** No row shows them any more. */
function tellOfWorktrees(members: readonly MultiRunMember[], t: Translate): ToastOptions {
  // The project of the first attempt stands for all of them. Without a project there is no page to
  // lead to, and the toast keeps its plain form.
  const project = findProjectForPath(members[0]?.session.directory)
  if (!project) return {}
  const manage = () => useUIStore.getState().setWorktreesPageProjectId(project.id)
  return {
    description: t('multirun.overview.archive.worktrees', { count: members.length }),
    cancel: { label: t('sessions.sidebar.project.actions.manageWorktrees'), onClick: manage },
  }
}

export async function renameInPage(run: MultiRunGroup, title: string, t: Translate): Promise<void> {
  await renameRun(run, title).catch((error: unknown) =>
    toast.error(t('multirun.overview.rename.failed'), { description: describeFailure(error) }),
  )
}

export async function detachInPage(member: MultiRunMember, t: Translate): Promise<void> {
  try {
    await detachMember(member)
    toast.success(t('multirun.overview.card.detachDone', { name: labelOfMember(member) }))
  } catch (error) {
    toast.error(t('multirun.overview.card.detachFailed'), { description: describeFailure(error) })
  }
}

/** Attempts that an agent works for right now, or that wait for an answer. */
function listUnfinished(run: MultiRunGroup, keptId: string): MultiRunMember[] {
  // The store is read anew on each call, so two calls can differ. One active session is enough to
  // make its whole attempt unfinished.
  const { activeSessionIds } = useSessionStatusStore.getState()
  return [...run.lanes, ...run.fusions].filter(
    ({ sessionId }) => sessionId !== keptId && listSessionsOfAttempt(sessionId).some((id) => activeSessionIds.has(id)),
  )
}

export async function keepInPage(run: MultiRunGroup, kept: MultiRunMember): Promise<void> {
  const hasVariants = run.variants.length > 1
  const name = labelOfMember(kept, hasVariants)
  const others = [...run.lanes, ...run.fusions].filter(({ sessionId }) => sessionId !== kept.sessionId)
  const withWorktree = others.filter(({ membership }) => membership.hasOwnWorktree).length
  // With three others, three own worktrees choose 'message', one or two choose
  // 'partlySharedMessage', and none chooses 'sharedMessage'.
  const message = withWorktree === others.length ? 'message' : withWorktree ? 'partlySharedMessage' : 'sharedMessage'
  // A function rather than a fixed text: each call names the attempts that are unfinished at that
  // moment, in the language then set.
  const describe = () => {
    const unfinished = listUnfinished(run, kept.sessionId).map((member) => labelOfMember(member, hasVariants))
    const names = new Intl.ListFormat(getCurrentLocale()).format(unfinished)
    return {
      title: translateNow('multirun.overview.keep.title', { name }),
      message: [
        translateNow(`multirun.overview.keep.${message}`, { count: others.length }),
        ...(names ? [translateNow('multirun.overview.keep.unfinished', { count: unfinished.length, names })] : []),
      ].join('\n\n'),
      action: translateNow('multirun.overview.keep.confirm'),
    }
  }
  const readState = async () => listUnfinished(run, kept.sessionId).map(({ sessionId }) => sessionId)
  const act = async (told: readonly string[]) => {
    // Only newcomers count. If a and b were told, b alone may go on, but b and c stop here, before
    // keepLane has changed anything.
    const hasBegun = listUnfinished(run, kept.sessionId).some(({ sessionId }) => !told.includes(sessionId))
    if (hasBegun) throw new ServerCallError('Another attempt has begun to work', 409, 'CHANGED')
    // Noted before the wait, so that afterwards the page is closed only if the user has not turned
    // to something else.
    const attention = noteAttention()
    const notice = toast.loading(translateNow('multirun.overview.keep.underWay'))
    // The loading notice goes away on failure too, and the error still travels on to the caller.
    const { failedIds, leftWorktrees } = await keepLane(run, kept.sessionId).finally(() => toast.dismiss(notice))
    if (!attention.hasMoved()) useUIStore.getState().closeMainSurfaces()
    openSessionFor(attention, kept.session, translateNow('multirun.overview.keep.done', { name }))
    // The newest notice lies on top.
    if (failedIds.length > 0) toast.error(translateNow('multirun.overview.keep.failed'))
    // One warning for each reason, with its directories listed one per line.
    for (const [why, left] of groupBy(leftWorktrees, (worktree) => worktree.why)) {
      toast.warning(translateNow(`multirun.overview.keep.left.${why}`, { count: left.length }), {
        description: left.map(({ directory }) => directory).join('\n'),
      })
    }
  }
  try {
    await askBeforeLoss({ describe, readState, act })
  } catch (error) {
    if (error instanceof KeptGoneError)
      toast.error(translateNow('multirun.overview.keep.gone', { name }), { description: translateNow('multirun.overview.keep.goneHint') })
    else toast.error(translateNow('multirun.overview.keep.failed'), { description: describeFailure(error) })
  }
}
