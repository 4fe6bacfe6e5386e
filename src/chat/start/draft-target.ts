/*
 * Decides where a new draft works and applies the user's choices of project, folder or worktree.
 * The change handlers read the stores afresh, turn away choices that a lock or a kept directory
 * forbids, and pass the rest to `chooseFolder`, which writes the target.
 */
import { startQuickWorktree } from '../../git/worktrees/draft-worktree'
import { normalizeCandidatePath } from '../../lib/paths'
import { chatsProjectId } from '../../sessions/directories/chat-directories'
import { type ProjectRecord, useProjectsStore } from '../../sessions/projects/projects-store'
import { selectDraftProject } from '../../sessions/drafts/draft-project'
import { beginNextDraft, setNewSessionDraftTarget } from '../../sessions/drafts/session-draft'
import { type NewSessionDraft, useSessionUiStore } from '../../sessions/session-ui-store'
import { useUIStore } from '../../shell/ui-store'

/**
 * The first that isn't null wins: the folder still being set up, then the chosen one, then the
 * project's root.
 */
export function selectDraftDirectory(draft: NewSessionDraft, project: ProjectRecord | null): string | null {
  return normalizeCandidatePath(draft.bootstrapPendingDirectory ?? draft.directoryOverride ?? project?.path)
}

/** A worktree is being made for it: until that is there, it goes nowhere else. */
export function isDraftTargetLocked({ pendingWorktreeRequestId, bootstrapPendingDirectory }: NewSessionDraft): boolean {
  return Boolean(pendingWorktreeRequestId || bootstrapPendingDirectory)
}

/**
 * Reads with `getState` at the moment of the call, so handlers outside React never act on values
 * from an old render.
 */
function readDraftTarget() {
  const { newSessionDraft: draft } = useSessionUiStore.getState()
  const { projects, activeProjectId } = useProjectsStore.getState()
  return { draft, projects, project: selectDraftProject(draft, projects, activeProjectId) }
}

function chooseFolder(projectId: string, directoryOverride: string | null): void {
  const { draft, project } = readDraftTarget()
  // Choosing the present place again doesn't begin another draft. The incoming path is normalized
  // before the comparison, so another spelling of the same folder counts as equal.
  const isThere = projectId === (project?.id ?? chatsProjectId) && normalizeCandidatePath(directoryOverride) === draft.directoryOverride
  if (!isThere) beginNextDraft()
  setNewSessionDraftTarget({ projectId, directoryOverride })
}

/** A project begins at its root. */
export function handleDraftProjectChange(projectId: string): void {
  const { draft, projects, project: selected } = readDraftTarget()
  // Choosing the selected project again normally leads from a worktree back to its root;
  // `preserveDirectoryOverride` prevents just that.
  if (isDraftTargetLocked(draft) || (draft.preserveDirectoryOverride && projectId === selected?.id)) return
  if (projectId === chatsProjectId) return chooseFolder(projectId, null)
  const project = projects.find(({ id }) => id === projectId)
  if (!project) return
  useProjectsStore.getState().setActiveProjectIdOnly(projectId)
  chooseFolder(projectId, project.path)
}

export function handleDraftDirectoryChange(directory: string): void {
  const { draft, project } = readDraftTarget()
  // Compares with the effective directory, so a kept draft that has no override still recognizes
  // its project's root.
  const isKept = draft.preserveDirectoryOverride && normalizeCandidatePath(directory) === selectDraftDirectory(draft, project)
  if (project && !isDraftTargetLocked(draft) && !isKept) chooseFolder(project.id, directory)
}

export function openInNewWorktree(): void {
  void startQuickWorktree()
}

/** Asks for branch and names first. */
export function openNewWorktreeDialog(): void {
  const { project } = readDraftTarget()
  // Makes the draft's project the active one before the dialog opens.
  if (project) useProjectsStore.getState().setActiveProjectIdOnly(project.id)
  useUIStore.getState().setNewWorktreeDialogOpen(true)
}
