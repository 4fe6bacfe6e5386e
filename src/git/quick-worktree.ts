import type { TranslationKey } from '../i18n/translate'
import { captureRuntime } from '../runtime/runtime-guard'
import { findProjectForDirectory } from '../sessions/projects/find-project'
import { notify } from '../sessions/notify'
import { pendingWorktreeRequests } from '../sessions/worktrees/pending-worktree-requests'
import { projectSetupCommandsFor } from '../sessions/projects/project-setup'
import { useProjectsStore, type ProjectRecord } from '../sessions/projects/projects-store'
import { openNewSessionDraft, overrideNewSessionDraftTarget, resolvePendingDraftWorktreeTarget } from '../sessions/drafts/session-draft'
import { useSessionUiStore } from '../sessions/session-ui-store'
import { createProjectWorktree } from './create-worktree'
import { checkIsGitRepository } from './git-api'
import { generateWorktreeName } from './worktree-names'

/** The project that a folder belongs to, also by way of one of its worktrees. */
export function findProjectForPath(path: string | null | undefined): ProjectRecord | null {
  const { availableWorktreesByProject } = useSessionUiStore.getState()
  return findProjectForDirectory(useProjectsStore.getState().projects, availableWorktreesByProject, path)?.project ?? null
}

type DraftTexts = { title?: string; initialPrompt?: string }

/**
 * Points the draft of a new session at a worktree that is made for it. The draft waits for it from this moment on, so that nothing
 * written meanwhile goes elsewhere. Answers the worktree's folder; failures are told to the user.
 */
export async function startQuickWorktree(texts: DraftTexts = {}): Promise<string | null> {
  const draft = readDraft()
  // A second press asks for the same one.
  if (draft.open && draft.pendingWorktreeRequestId) return null
  const { projects, getActiveProject } = useProjectsStore.getState()
  const project = (draft.open && projects.find(({ id }) => id === draft.selectedProjectId)) || getActiveProject()
  if (!project || (draft.open && draft.target === 'chat')) return refuse('worktree.quick.noProject', 'worktree.quick.noProjectDescription')

  const runtime = captureRuntime()
  const requestId = pendingWorktreeRequests.create()
  const place = { ...texts, selectedProjectId: project.id, preserveDirectoryOverride: true }
  const formerDirectory = (draft.open && draft.directoryOverride) || project.path
  const waiting = { ...place, pendingWorktreeRequestId: requestId, directoryOverride: formerDirectory }
  if (draft.open) overrideNewSessionDraftTarget(waiting)
  else openNewSessionDraft(waiting)
  const giveUp = (error: unknown) => {
    pendingWorktreeRequests.reject(requestId, error)
    resolvePendingDraftWorktreeTarget(requestId, formerDirectory, { bootstrapPendingDirectory: null, preserveDirectoryOverride: false })
  }
  try {
    const isRepository = await checkIsGitRepository(project.path).catch(() => false)
    runtime.assertCurrent()
    if (!isRepository) {
      giveUp(new Error('This project is not a git repository'))
      return refuse('worktree.quick.notRepository', 'worktree.quick.notRepositoryDescription')
    }
    const setupCommands = await projectSetupCommandsFor(project)
    runtime.assertCurrent()
    const { path } = await createProjectWorktree(project, { preferredName: generateWorktreeName(), setupCommands })
    pendingWorktreeRequests.resolve(requestId, path)
    // The user may have gone elsewhere meanwhile, and stays there.
    if (readDraft().open && readDraft().pendingWorktreeRequestId === requestId) {
      overrideNewSessionDraftTarget({ ...place, directoryOverride: path, pendingWorktreeRequestId: null, bootstrapPendingDirectory: path })
    }
    return path
  } catch (error) {
    giveUp(error)
    if (runtime.isCurrent()) notify('error', 'worktree.quick.failed', error instanceof Error ? error.message : undefined)
    return null
  }
}

function readDraft() {
  return useSessionUiStore.getState().newSessionDraft
}

function refuse(title: TranslationKey, key: TranslationKey): null {
  notify('error', title, { key })
  return null
}
