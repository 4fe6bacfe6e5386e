import { spaceIdOfDirectory } from '../../contract/space-folders'
import type { SpaceEntry } from '../../contract/spaces'
import { translateNow } from '../../i18n/translate-now'
import {
  beginNextDraft,
  openNewSessionDraft,
  overrideNewSessionDraftTarget,
  resolvePendingDraftWorktreeTarget,
  setNewSessionDraftTarget,
} from '../../sessions/drafts/session-draft'
import { getWorktreeSetupWaitEnabled } from '../../sessions/projects/project-setup'
import { type ProjectRecord, useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { pendingWorktreeRequests } from '../../sessions/worktrees/pending-worktree-requests'
import { useUIStore } from '../../shell/ui-store'
import { toast } from '../../ui/toast'
import { describeSetup, describeStep } from './describe-step'
import { runSpaceAction } from './space-actions'
import { useSpacesStore } from './spaces-store'

/**
 * Shows the draft of a chat in a space that is still being made. What is sent meanwhile waits for it, and comes back when the space
 * can't be made: it never goes to another place.
 */
export async function startInNewSpace(space: SpaceEntry, project: ProjectRecord): Promise<void> {
  useUIStore.getState().closeMainSurfaces()
  beginNextDraft()
  return awaitSpace(space, project)
}

/** After a reload the draft on screen goes on waiting for its space. */
export function awaitSpaceAgain(): void {
  const { open, directoryOverride, selectedProjectId } = useSessionUiStore.getState().newSessionDraft
  const space = useSpacesStore.getState().journey?.get(spaceIdOfDirectory(directoryOverride) ?? '')
  const project = useProjectsStore.getState().projects.find(({ id }) => id === selectedProjectId)
  if (open && project && space?.state === 'preparing' && !isDraftAwaiting()) void awaitSpace(space, project)
}

async function awaitSpace({ id, name, directory }: SpaceEntry, project: ProjectRecord): Promise<void> {
  const requestId = pendingWorktreeRequests.create()
  const waiting = { preserveDirectoryOverride: true, pendingWorktreeRequestId: requestId }
  const { open, selectedProjectId, pendingWorktreeRequestId } = useSessionUiStore.getState().newSessionDraft
  if (open && selectedProjectId === project.id && !pendingWorktreeRequestId) {
    // What is written for the project already was most likely meant for the space, and goes along.
    overrideNewSessionDraftTarget(waiting)
    setNewSessionDraftTarget({ projectId: project.id, directoryOverride: directory })
  } else openNewSessionDraft({ selectedProjectId: project.id, directoryOverride: directory, ...waiting })
  const notice = `new-space-${id}`
  const callOff = { label: translateNow('spaces.new.callOff'), onClick: () => void runSpaceAction(id, 'remove') }
  let shown = ''
  const tell = (description: string) => {
    if (description !== shown) toast.loading(translateNow('spaces.new.making', { name }), { id: notice, description, action: callOff })
    shown = description
  }
  const waitsForSetup = await getWorktreeSetupWaitEnabled(project).catch(() => false)
  const end = (failure: string | null) => {
    stop()
    toast.dismiss(notice)
    if (failure === null) pendingWorktreeRequests.resolve(requestId, directory)
    else pendingWorktreeRequests.reject(requestId, new Error(failure))
    resolvePendingDraftWorktreeTarget(requestId, directory)
  }
  /** Perhaps no message waits that would come back with the reason. */
  const fail = (reason: string) => {
    end(reason)
    toast.error(translateNow('spaces.new.failed', { name }), { description: reason })
  }
  let isListed = false
  const look = () => {
    const space = useSpacesStore.getState().journey?.get(id)
    // A list that began before has nothing to say of it.
    if (!space) return isListed ? end(translateNow('spaces.new.gone')) : undefined
    isListed = true
    if (space.state === 'preparing') return tell(describeStep(space.step))
    const setup = waitsForSetup ? space.setup : null
    const doing = describeSetup(setup)
    if (space.failure?.code === 'called_off') end(translateNow('spaces.new.calledOff'))
    else if (space.state !== 'running') fail(space.failure?.message ?? translateNow('spaces.new.gone'))
    else if (setup?.state === 'interrupted') fail(translateNow('spaces.new.setupFailed'))
    // The user is told of it in any case, with the way to what the command said.
    else if (setup?.state === 'failed') end(translateNow('spaces.new.setupFailed'))
    else if (doing !== null) tell(doing)
    else end(null)
  }
  const stop = useSpacesStore.subscribe(look)
  look()
}

/** Whether the draft on screen waits for a place that is being made. */
export const isDraftAwaiting = () => useSessionUiStore.getState().newSessionDraft.pendingWorktreeRequestId !== null
