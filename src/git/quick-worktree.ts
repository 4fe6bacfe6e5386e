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

let isBusy = false

/** Points the draft of a new session at a worktree that is made for it. Answers its folder; failures are told to the user. */
export async function startQuickWorktree(texts: DraftTexts = {}): Promise<string | null> {
  const { open, target, selectedProjectId } = readDraft()
  if (isBusy) return null
  isBusy = true
  try {
    const runtime = captureRuntime()
    const { projects, getActiveProject } = useProjectsStore.getState()
    const project = (open && projects.find(({ id }) => id === selectedProjectId)) || getActiveProject()
    if (!project || (open && target === 'chat')) return refuse('worktree.quick.noProject', 'worktree.quick.noProjectDescription')
    const isRepository = await checkIsGitRepository(project.path).catch(() => false)
    if (!runtime.isCurrent()) return null
    if (!isRepository) return refuse('worktree.quick.notRepository', 'worktree.quick.notRepositoryDescription')
    return await createForDraft(project, texts)
  } finally {
    isBusy = false
  }
}

async function createForDraft(project: ProjectRecord, texts: DraftTexts): Promise<string | null> {
  const runtime = captureRuntime()
  const requestId = pendingWorktreeRequests.create()
  const place = { ...texts, selectedProjectId: project.id, preserveDirectoryOverride: true }
  const waiting = { ...place, pendingWorktreeRequestId: requestId }
  if (readDraft().open) overrideNewSessionDraftTarget({ ...waiting, directoryOverride: readDraft().directoryOverride ?? project.path })
  else openNewSessionDraft({ ...waiting, directoryOverride: project.path })
  try {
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
    pendingWorktreeRequests.reject(requestId, error)
    resolvePendingDraftWorktreeTarget(requestId, null, { bootstrapPendingDirectory: null, preserveDirectoryOverride: false })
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
