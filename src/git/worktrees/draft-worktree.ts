import { loadAgents } from '../../config/loading/load-agents'
import { loadProviders } from '../../config/models/load-providers'
import type { TranslationKey } from '../../i18n/translate'
import { getRuntimeKey } from '../../runtime/endpoint'
import { captureRuntime } from '../../runtime/runtime-guard'
import { draftIdentity, isDraftWritten } from '../../sessions/drafts/composer-drafts'
import { selectDraftProject } from '../../sessions/drafts/draft-project'
import {
  beginNextDraft,
  draftAwaiting,
  isDraftShown,
  openNewSessionDraft,
  overrideNewSessionDraftTarget,
  setNewSessionDraftTarget,
} from '../../sessions/drafts/session-draft'
import { isDraftStarting } from '../../sessions/drafts/started-sessions'
import { notify } from '../../sessions/notify'
import { whenPageStays } from '../../sessions/page-leave'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import { useProjectsStore, type ProjectRecord } from '../../sessions/projects/projects-store'
import { type NewSessionDraft, useSessionUiStore, type SessionUiState } from '../../sessions/session-ui-store'
import {
  forgetAwaitedWorktree,
  noteAwaitedWorktree,
  rememberAwaitedWorktree,
  type AwaitedWorktree,
  type WorktreeWish,
} from '../../sessions/worktrees/awaited-worktree'
import { pendingWorktreeRequests } from '../../sessions/worktrees/pending-worktree-requests'
import { lateModule, loadAnyway } from '../../ui/late-module'
import { keepLeftPlace, readLeftPlace } from './left-places'

const making = lateModule(() => import('./make-draft-worktree'))

/** The project that a folder belongs to, also by way of one of its worktrees. */
export function findProjectForPath(path: string | null | undefined): ProjectRecord | null {
  const { availableWorktreesByProject } = useSessionUiStore.getState()
  return findProjectForDirectory(useProjectsStore.getState().projects, availableWorktreesByProject, path)?.project ?? null
}

/** Makes a worktree of the draft's project, on a branch with a name of its own. */
export async function startQuickWorktree(): Promise<string | null> {
  beginNextDraft()
  const draft = readDraft()
  // A second press asks for the same one.
  if (draft.open && draft.pendingWorktreeRequestId) return null
  const { projects, activeProjectId, getActiveProject } = useProjectsStore.getState()
  const isOfProject = draft.open && draft.target === 'project'
  const project = isOfProject ? selectDraftProject(draft, projects, activeProjectId) : getActiveProject()
  // What is half-written for a closed project goes to no other one.
  if (!project && isOfProject && projects.length > 0) return refuse('worktree.quick.failed', 'worktree.quick.projectClosed')
  if (!project) return refuse('worktree.quick.noProject', 'worktree.quick.noProjectDescription')
  return startDraftWorktree(project, {})
}

/**
 * Points the draft of a new session at a worktree that is made for it. The draft waits for it from this moment on, so that nothing
 * written meanwhile goes elsewhere. Answers the worktree's folder; failures are told to the user.
 */
export function startDraftWorktree(project: ProjectRecord, wish: WorktreeWish): Promise<string | null> {
  beginNextDraft()
  const { open, pendingWorktreeRequestId, target, selectedProjectId } = readDraft()
  // A draft that waits for another worktree keeps it, and what was written for it.
  const isFree = open && !pendingWorktreeRequestId
  if (isFree && (target === 'chat' || selectedProjectId !== project.id)) {
    setNewSessionDraftTarget({ projectId: project.id, directoryOverride: project.path })
  }
  const formerDirectory = (isFree && readDraft().directoryOverride) || project.path
  const awaited = noteAwaitedWorktree({ projectId: project.id, formerDirectory, wish })
  const waiting = draftAwaiting(awaited)
  if (isFree) overrideNewSessionDraftTarget(waiting)
  else openNewSessionDraft(waiting)
  return finishDraftWorktree(awaited)
}

/** Requests of this page whose end is still to come. */
const requestsAtWork = new Set<string>()

/** The draft on screen goes on where its words were meant to go. `isSettled`: they are on their way there, or their place was chosen. */
export function returnToLeftPlace(isSettled: boolean): void {
  const { open, directoryOverride: directory, pendingWorktreeRequestId, preserveDirectoryOverride: isPlaced } = readDraft()
  const place = open && directory && !pendingWorktreeRequestId && readLeftPlace(directory)
  if (!place) return
  keepLeftPlace(directory, null)
  // What is to be done in this very folder, such as settling its conflicts, goes nowhere else.
  if (isSettled || isPlaced || !isWrittenIn(directory)) return
  const { pendingWorktreeRequestId: requestId } = place
  // After a reload nobody knows what has become of it.
  overrideNewSessionDraftTarget(requestId && !requestsAtWork.has(requestId) ? { hasLostWorktree: true } : place)
}

/** What was sent for a worktree of which nothing is known after a reload comes back into this folder. */
export function returnWithoutWorktree(directory: string): void {
  const { open, directoryOverride, pendingWorktreeRequestId } = readDraft()
  const lost = { hasLostWorktree: true }
  if (open && directoryOverride === directory && !pendingWorktreeRequestId) overrideNewSessionDraftTarget(lost)
  else keepLeftPlace(directory, lost)
}

const isWrittenIn = (directory: string) => isDraftWritten(draftIdentity(getRuntimeKey(), directory, null))

/** The draft waits for it already. */
export async function finishDraftWorktree(awaited: AwaitedWorktree): Promise<string | null> {
  const { requestId, projectId, formerDirectory } = awaited
  const runtime = captureRuntime()
  const isAwaited = ({ newSessionDraft: draft }: SessionUiState) => draft.open && draft.pendingWorktreeRequestId === requestId
  let hasLeftServer = false
  const stopFollowing = useSessionUiStore.subscribe((state, before) => {
    if (isAwaited(before) === isAwaited(state)) return
    if (isAwaited(state)) return rememberAwaitedWorktree(awaited)
    // Who comes back to the server waits anew. Whoever has left the draft does not find it again after a reload.
    if (!runtime.isCurrent()) return void (hasLeftServer = true)
    forgetAwaitedWorktree(requestId)
    if (!isDraftShown(before.newSessionDraft) && isWrittenIn(formerDirectory)) keepLeftPlace(formerDirectory, draftAwaiting(awaited))
  })
  /** The user may have gone elsewhere meanwhile, and stays there. */
  const place = (end: Partial<NewSessionDraft>) => {
    const { open, directoryOverride, pendingWorktreeRequestId } = readDraft()
    // What was sent for it comes back to the former folder, also into the next message that is being written there.
    const comesBack = end.hasLostWorktree && isDraftStarting((sent) => sent.pendingWorktreeRequestId === requestId)
    const isThere = open && directoryOverride === formerDirectory && !pendingWorktreeRequestId
    if (isAwaited(useSessionUiStore.getState()) || (comesBack && isThere)) overrideNewSessionDraftTarget(end)
    else if (comesBack || readLeftPlace(formerDirectory)?.pendingWorktreeRequestId === requestId) keepLeftPlace(formerDirectory, end)
  }
  requestsAtWork.add(requestId)
  try {
    const { makeDraftWorktree } = await loadAnyway(making)
    runtime.assertCurrent()
    const path = await makeDraftWorktree(awaited)
    if (hasLeftServer) return path
    pendingWorktreeRequests.resolve(requestId, path)
    // What is sent goes there at once. The draft follows when the pickers have something to show, else an open one would close.
    await Promise.all([loadProviders({ directory: path }), loadAgents({ directory: path })])
    if (hasLeftServer) return path
    place({ selectedProjectId: projectId, directoryOverride: path, pendingWorktreeRequestId: null, bootstrapPendingDirectory: path })
    return path
  } catch (error) {
    // Else the next page goes on waiting for it.
    await whenPageStays()
    if (hasLeftServer) return null
    pendingWorktreeRequests.reject(requestId, error)
    place({
      directoryOverride: formerDirectory,
      pendingWorktreeRequestId: null,
      bootstrapPendingDirectory: null,
      preserveDirectoryOverride: false,
      hasLostWorktree: true,
    })
    if (runtime.isCurrent()) making.get()?.reportFailedWorktree(awaited, error)
    return null
  } finally {
    stopFollowing()
    requestsAtWork.delete(requestId)
    if (!hasLeftServer) forgetAwaitedWorktree(requestId)
  }
}

function readDraft() {
  return useSessionUiStore.getState().newSessionDraft
}

function refuse(title: TranslationKey, key: TranslationKey): null {
  notify('error', title, { key })
  return null
}
