/*
 * Works out what the draft's target control shows: the project, the folder, the branch label and
 * the other folders to choose from. The project and the draft give the folder; the known
 * worktrees, the spaces and the root's branch then decide how it is named and whether it is
 * listed. Two effects write back to the draft: one clears the pending bootstrap folder when its
 * setup is over, the other lifts the folder's protection or has the draft repaired.
 */
import { useEffect, useMemo } from 'react'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { useGitStore } from '../../git/state/git-store'
import { useWorktreeBootstrapPending } from '../../sessions/worktrees/worktree-bootstrap'
import { useI18n } from '../../i18n/i18n-provider'
import { normalizeCandidatePath, normalizePath, pathBaseName } from '../../lib/paths'
import { type ProjectRecord, useProjectsStore } from '../../sessions/projects/projects-store'
import { repairDraftDirectory } from '../../sessions/drafts/draft-directory'
import { selectDraftProject } from '../../sessions/drafts/draft-project'
import { setDraftBootstrapPendingDirectory, setDraftPreserveDirectoryOverride } from '../../sessions/drafts/session-draft'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useSessionSpaces } from '../../sessions/spaces/session-spaces'
import { buildWorktreeOptions, listWorktreesOf, type WorktreeOption } from '../../sessions/worktrees/worktree-records'
import { isDraftTargetLocked, selectDraftDirectory } from './draft-target'
import { useRootBranch } from './use-root-branch'

export type DraftTargetView = {
  projects: readonly ProjectRecord[]
  /** Null: a chat without a project. */
  project: ProjectRecord | null
  /**
   * Null when there is no project.
   */
  directory: string | null
  /** Null where there is no repository. */
  branchLabel: string | null
  /**
   * Null until both the root folder and its branch are known.
   */
  rootOption: WorktreeOption | null
  /** Also the chosen folder, while git doesn't list it yet. */
  worktreeOptions: WorktreeOption[]
  /**
   * False also while the target is locked or its worktree is still being set up, as git isn't
   * asked about the folder then.
   */
  hasUncommittedChanges: boolean
  /** In a space, apart from the user's machine. */
  isIsolated: boolean
  isLocked: boolean
}

/** Where the open draft's session will work, and where else it could. */
export function useNewSessionDraftTarget(): DraftTargetView {
  const { t } = useI18n()
  const draft = useSessionUiStore((state) => state.newSessionDraft)
  const projects = useProjectsStore((state) => state.projects)
  const project = useProjectsStore((state) => selectDraftProject(draft, state.projects, state.activeProjectId))
  const root = normalizeCandidatePath(project?.path)
  const directory = project && selectDraftDirectory(draft, project)
  const worktreesByProject = useSessionUiStore((state) => state.availableWorktreesByProject)
  const worktrees = useMemo(() => listWorktreesOf(worktreesByProject, root), [worktreesByProject, root])
  const isDiscovered = useSessionUiStore((state) => state.worktreeDiscoveryByProject.get(root ?? '') === 'ready')
  const checkedOut = useRootBranch(root)
  // "HEAD" is what useRootBranch gives for a detached checkout; the user reads words for it.
  const rootBranch = checkedOut === 'HEAD' ? t('worktree.page.detachedHead') : checkedOut
  const isSettingUp = useWorktreeBootstrapPending(directory)
  const isLocked = isDraftTargetLocked(draft)

  const { bootstrapPendingDirectory: pendingBootstrapDirectory, preserveDirectoryOverride: isPreserved } = draft
  // The root is filtered out because rootOption stands for it, and would otherwise be offered
  // twice.
  const listed = buildWorktreeOptions({ projectRoot: root, rootBranch, worktrees, pendingBootstrapDirectory }).filter(
    ({ kind }) => kind === 'worktree',
  )
  const rootOption: WorktreeOption | null = root && rootBranch ? { value: root, label: rootBranch, kind: 'root' } : null
  const isIsolated = spaceIdOfDirectory(directory) !== null
  const space = useSessionSpaces((state) => state.spaces.find((candidate) => candidate.directory === directory))
  // No folder at all counts as listed, so nothing is added to the options and the draft isn't
  // repaired for it.
  const isListed = !directory || directory === root || listed.some(({ value }) => value === directory)
  // Git's worktrees don't have to include a space's folder, so a space counts as known by its
  // directory alone.
  const isKnown = isListed || isIsolated
  // The chosen folder joins the options so that the label below can be found for it. It takes the
  // space's name, the "gone" text for a space that isn't in the store, or else the last part of
  // its path.
  const worktreeOptions = isListed
    ? listed
    : [
        ...listed,
        {
          value: directory,
          label: space?.name ?? (isIsolated ? t('session.newSpace.gone') : pathBaseName(directory)),
          kind: 'worktree' as const,
        },
      ]
  const chosen = directory === root ? rootOption : worktreeOptions.find(({ value }) => value === directory)
  const making = isIsolated ? t('session.newSpace.making', { name: space?.name ?? '' }) : t('session.newWorktree.actions.creating')
  // A worktree still being requested comes first, whatever folder is chosen. With the root chosen
  // and "main" checked out the label is "main"; with no option to match it is the general word for
  // a branch.
  const label = draft.pendingWorktreeRequestId ? making : (chosen?.label ?? t('chat.chatInput.branch'))

  useEffect(() => {
    // The setup is over once it no longer counts as pending, and the mark would otherwise stay on
    // the draft.
    if (pendingBootstrapDirectory && !isSettingUp) setDraftBootstrapPendingDirectory(null)
  }, [pendingBootstrapDirectory, isSettingUp])

  // Once git lists a folder it needs no protection. One that it doesn't list may be gone: then the draft goes back, and says so.
  const projectId = project?.id
  useEffect(() => {
    // Nothing is touched while the target is locked or being set up. A protected folder that isn't
    // known yet stays protected.
    if (isLocked || isSettingUp || !projectId) return
    if (isPreserved && isKnown) setDraftPreserveDirectoryOverride(false)
    else if (!isPreserved && !isKnown && isDiscovered) {
      repairDraftDirectory(useSessionUiStore.getState().newSessionDraft).catch(() => {})
    }
  }, [isLocked, isSettingUp, isPreserved, isKnown, isDiscovered, projectId, directory])

  const isRepository = rootOption !== null || listed.length > 0
  return {
    projects,
    project,
    directory,
    rootOption,
    worktreeOptions,
    isLocked,
    isIsolated,
    branchLabel: isRepository ? label : null,
    hasUncommittedChanges: useUncommittedChanges(isRepository && !isLocked && !isSettingUp ? directory : null),
  }
}

/** The git panel's count is always there for the folder on screen. */
function useUncommittedChanges(directory: string | null): boolean {
  // Only a status that says "not clean" counts. A folder without a status yet gives false, as does
  // null.
  return useGitStore(({ directories }) => directory !== null && directories.get(normalizePath(directory))?.status?.isClean === false)
}
