import { useGitStore } from '../git/state/git-store'
import { currentBranchOf } from '../git/state/read-branch'
import { isPathWithin, normalizePath, pathBaseName } from '../lib/paths'
import { useProjectsStore } from '../sessions/projects/projects-store'
import { useSessionUiStore } from '../sessions/session-ui-store'
import { listWorktreesOf, type WorktreeMetadata, type WorktreeRecord } from '../sessions/worktrees/worktree-records'
import { buildWorktreeTargets, type WorktreeTarget } from './model/worktree-targets'
import { checkoutsOf, findOwningProject, listConcernedProjects, type Project, refreshWorktrees } from './worktree-topology'

// For the menu that moves a session into another checkout.

/** Answers the project's worktrees as git lists them now. */
async function refreshProjectWorktrees(project: Project): Promise<readonly WorktreeRecord[]> {
  const others = listConcernedProjects([project.path]).filter(({ id }) => id !== project.id)
  const [own] = await refreshWorktrees([project, ...others])
  if (own?.status !== 'fulfilled') throw own?.reason
  return own.value?.worktrees ?? []
}

/** No list of worktrees has the main checkout. Where the project’s place in it is open, too, a session can go there, and so back. */
function listMainCheckout(projectPath: string): WorktreeMetadata[] {
  const { repository = '', root = '', folderInMain: folder = '' } = checkoutsOf(projectPath) ?? {}
  const isInProject = useProjectsStore.getState().projects.some((project) => isPathWithin(folder, normalizePath(project.path)))
  if (root === repository || !isInProject) return []
  return [{ path: repository, folder, projectDirectory: repository, label: pathBaseName(repository), worktreeStatus: 'ready' }]
}

type TargetRequest = { projectId: string | null; sourceDirectory: string | null; currentWorktree: WorktreeMetadata | null }

/** Where a session can be moved: at once as far as is known, and later as git says. */
export function loadSessionWorktreeTargets({ projectId, sourceDirectory, currentWorktree }: TargetRequest): {
  cachedTargets: WorktreeTarget[]
  refreshTargets: Promise<WorktreeTarget[]>
} {
  const project = useProjectsStore.getState().projects.find(({ id }) => id === projectId) ?? findOwningProject(sourceDirectory)
  const projectPath = normalizePath(project?.path)
  const projectRootBranch = currentBranchOf(useGitStore.getState().directories.get(projectPath))
  const build = (worktrees: readonly WorktreeRecord[]) => {
    const discoveredWorktrees = [...worktrees, ...listMainCheckout(projectPath)]
    return buildWorktreeTargets({ projectPath, discoveredWorktrees, sourceDirectory, currentWorktree, projectRootBranch })
  }
  return {
    cachedTargets: build(listWorktreesOf(useSessionUiStore.getState().availableWorktreesByProject, projectPath)),
    refreshTargets: project
      ? refreshProjectWorktrees(project).then(build)
      : Promise.reject(new Error('Unable to resolve worktree project')),
  }
}
