import type { SpaceEntry } from '../../contract/spaces'
import { translateNow } from '../../i18n/translate-now'
import { openNewSessionDraft, resolvePendingDraftWorktreeTarget } from '../../sessions/drafts/session-draft'
import { getWorktreeSetupWaitEnabled } from '../../sessions/projects/project-setup'
import type { ProjectRecord } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { pendingWorktreeRequests } from '../../sessions/worktrees/pending-worktree-requests'
import { useUIStore } from '../../shell/ui-store'
import { toast } from '../../ui/toast'
import { describeStep } from './describe-step'
import { runSpaceAction } from './space-actions'
import { useSpacesStore } from './spaces-store'

/**
 * Shows the draft of a chat in a space that is still being made. What is sent meanwhile waits for it, and comes back when the space
 * can't be made: it never goes to another place.
 */
export async function startInNewSpace({ id, name, directory }: SpaceEntry, project: ProjectRecord): Promise<void> {
  const requestId = pendingWorktreeRequests.create()
  useUIStore.getState().closeMainSurfaces()
  openNewSessionDraft({ selectedProjectId: project.id, directoryOverride: directory, preserveDirectoryOverride: true, pendingWorktreeRequestId: requestId })
  const notice = `new-space-${id}`
  const callOff = { label: translateNow('spaces.new.callOff'), onClick: () => void runSpaceAction(id, 'remove') }
  let shown: SpaceEntry['step'] = null
  const tellStep = (step: SpaceEntry['step']) => {
    if (step !== shown) toast.loading(translateNow('spaces.new.making', { name }), { id: notice, description: describeStep(step), action: callOff })
    shown = step
  }
  const waitsForSetup = await getWorktreeSetupWaitEnabled(project).catch(() => false)
  const end = (failure: string | null) => {
    stop()
    toast.dismiss(notice)
    if (failure === null) pendingWorktreeRequests.resolve(requestId, directory)
    else pendingWorktreeRequests.reject(requestId, new Error(failure))
    resolvePendingDraftWorktreeTarget(requestId, directory, { worktreeFailedAt: failure === null ? undefined : Date.now() })
  }
  let isListed = false
  const look = () => {
    const space = useSpacesStore.getState().journey?.get(id)
    // A list that began before has nothing to say of it.
    if (!space) return isListed ? end(translateNow('spaces.new.gone')) : undefined
    isListed = true
    if (space.state === 'preparing') return tellStep(space.step)
    const setup = waitsForSetup ? space.setup?.state : undefined
    if (space.state !== 'running') end(describeEnd(space))
    else if (setup === 'failed' || setup === 'interrupted') end(translateNow('spaces.new.setupFailed'))
    else if (setup !== 'queued' && setup !== 'running') end(null)
  }
  const stop = useSpacesStore.subscribe(look)
  look()
}

function describeEnd({ failure }: SpaceEntry): string {
  return failure?.code === 'called_off' ? translateNow('spaces.new.calledOff') : (failure?.message ?? translateNow('spaces.new.gone'))
}

/** Whether the draft on screen waits for a place that is being made. */
export const isDraftAwaiting = () => useSessionUiStore.getState().newSessionDraft.pendingWorktreeRequestId !== null
