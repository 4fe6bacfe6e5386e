import { translateNow } from '../../i18n/translate-now'
import type { Translate } from '../../i18n/translate'
import { setCurrentSession } from '../../sessions/current-session'
import { noteAttention, openSessionFor } from '../../sessions/attention'
import type { MultiRunGroup, MultiRunMember } from '../../sessions/attempts/run-index'
import { archiveSessions } from '../../sessions/operations/session-lifecycle'
import { stopRuns } from '../../sessions/operations/stop-runs'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useUIStore } from '../../shell/ui-store'
import { offerArchiveUndo, reportBatch } from '../../sidebar/session-tree-removal'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { describeFailure } from '../../sessions/describe-failure'
import { detachMember, renameRun } from '../actions/change-run'
import { keepLane, listFamilyIds } from '../actions/keep-lane'
import { labelOfMember } from './member-label'

export function openChat({ session }: MultiRunMember): void {
  useUIStore.getState().closeMainSurfaces()
  setCurrentSession(session.id, session.directory)
}

/** All that was done there, committed or not. */
export function openChanges(member: MultiRunMember): void {
  openChat(member)
  useUIStore.getState().openContextPanelTab(member.session.directory, { mode: 'diff', diffScope: 'branch' })
}

/** Answers whether all of them are in the archive. */
export async function archiveMembers(members: readonly MultiRunMember[], t: Translate): Promise<boolean> {
  const ids = members.flatMap(({ sessionId }) => listFamilyIds(sessionId))
  const { currentSessionId } = useSessionUiStore.getState()
  const previousId = currentSessionId && ids.includes(currentSessionId) ? currentSessionId : null
  stopRuns(ids)
  const { archivedIds, failedIds } = await archiveSessions(ids)
  reportBatch('archive', archivedIds, failedIds, t, offerArchiveUndo(archivedIds, previousId, t))
  return failedIds.length === 0
}

export async function renameInPage(run: MultiRunGroup, title: string, t: Translate): Promise<void> {
  await renameRun(run, title).catch((error: unknown) => toast.error(t('multirun.overview.rename.failed'), { description: describeFailure(error) }))
}

export async function detachInPage(member: MultiRunMember, t: Translate): Promise<void> {
  try {
    await detachMember(member)
    toast.success(t('multirun.overview.card.detachDone', { name: labelOfMember(member) }))
  } catch (error) {
    toast.error(t('multirun.overview.card.detachFailed'), { description: describeFailure(error) })
  }
}

export async function keepInPage(run: MultiRunGroup, kept: MultiRunMember): Promise<void> {
  const name = labelOfMember(kept, run.variants.length > 1)
  const isMeant = await confirmQuestion.ask({
    title: translateNow('multirun.overview.keep.title', { name }),
    message: translateNow('multirun.overview.keep.message', { count: run.memberIds.length - 1 }),
    action: translateNow('multirun.overview.keep.confirm'),
  })
  if (!isMeant) return
  const attention = noteAttention()
  try {
    const { failedIds, leftWorktrees } = await keepLane(run, kept.sessionId)
    if (!attention.hasMoved()) useUIStore.getState().closeMainSurfaces()
    openSessionFor(attention, kept.session, translateNow('multirun.overview.keep.done', { name }))
    // The newest notice lies on top.
    if (failedIds.length > 0) toast.error(translateNow('multirun.overview.keep.failed'))
    if (leftWorktrees.length > 0) {
      const text = translateNow('multirun.overview.keep.left', { count: leftWorktrees.length })
      toast.warning(text, { description: leftWorktrees.join('\n') })
    }
  } catch (error) {
    toast.error(translateNow('multirun.overview.keep.failed'), { description: describeFailure(error) })
  }
}
