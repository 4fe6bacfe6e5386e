import type { TranslationKey } from '../../i18n/translate'
import { getRuntimeKey } from '../../runtime/endpoint'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { draftIdentity, isDraftWritten } from '../../sessions/drafts/composer-drafts'
import { selectDraftProject } from '../../sessions/drafts/draft-project'
import {
  draftAwaiting,
  isDraftShown,
  openNewSessionDraft,
  overrideNewSessionDraftTarget,
  setNewSessionDraftTarget,
} from '../../sessions/drafts/session-draft'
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

/** The project that a folder belongs to, also by way of one of its worktrees. */
export function findProjectForPath(path: string | null | undefined): ProjectRecord | null {
  const { availableWorktreesByProject } = useSessionUiStore.getState()
  return findProjectForDirectory(useProjectsStore.getState().projects, availableWorktreesByProject, path)?.project ?? null
}

/** Makes a worktree of the draft's project, on a branch with a name of its own. */
export async function startQuickWorktree(): Promise<string | null> {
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

/**
 * What has become of the worktree for which a draft was half-written when it was left, by the folder in which the words stand. There
 * the agent would change the user's own files.
 */
const leftPlaces = new Map<string, Partial<NewSessionDraft>>()
registerRuntimeReset('caches', () => leftPlaces.clear())

/** The draft on screen goes on where its words were meant to go. `isSent`: they go there by themselves, and the next ones are free. */
export function returnToLeftPlace(isSent: boolean): void {
  const { open, directoryOverride: directory, pendingWorktreeRequestId } = readDraft()
  if (!open || !directory || pendingWorktreeRequestId) return
  const place = leftPlaces.get(directory)
  leftPlaces.delete(directory)
  if (place && !isSent && isWrittenIn(directory)) overrideNewSessionDraftTarget(place)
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
    if (!isDraftShown(before.newSessionDraft) && isWrittenIn(formerDirectory)) leftPlaces.set(formerDirectory, draftAwaiting(awaited))
  })
  /** The user may have gone elsewhere meanwhile, and stays there. */
  const place = (end: Partial<NewSessionDraft>) => {
    if (isAwaited(useSessionUiStore.getState())) overrideNewSessionDraftTarget(end)
    else if (leftPlaces.get(formerDirectory)?.pendingWorktreeRequestId === requestId) leftPlaces.set(formerDirectory, end)
  }
  try {
    const { makeDraftWorktree } = await import('./make-draft-worktree')
    runtime.assertCurrent()
    const path = await makeDraftWorktree(awaited)
    if (hasLeftServer) return path
    pendingWorktreeRequests.resolve(requestId, path)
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
    if (runtime.isCurrent()) {
      const report = import('./make-draft-worktree').then((module) => module.reportFailedWorktree(awaited, error))
      report.catch(() => notify('error', 'worktree.quick.failed', String(error)))
    }
    return null
  } finally {
    stopFollowing()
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
