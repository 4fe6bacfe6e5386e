import { useConfigStore } from '../config/config-store'
import { currentBranchOf } from '../git/state/read-branch'
import { useGitStore } from '../git/state/git-store'
import { normalizePath } from '../lib/paths'
import { captureRuntime, runtimeChangedError } from '../runtime/runtime-guard'
import { awaitStartTurn } from '../runtime/start-order'
import { findProjectForDirectory } from '../sessions/projects/find-project'
import { useProjectsStore } from '../sessions/projects/projects-store'
import { useSessionUiStore, type SessionUiState } from '../sessions/session-ui-store'
import { getWorktreeBootstrapState } from '../sessions/worktrees/worktree-bootstrap'
import { discoverProjectWorktrees } from '../sessions/worktrees/worktree-discovery'
import {
  groupWorktreesByProject,
  mergeWorktreeStatuses,
  replaceProjectWorktrees,
  sameWorktreeLists,
  type WorktreeMetadata,
  type WorktreeRecord,
  type WorktreesByProject,
} from '../sessions/worktrees/worktree-records'
import { buildWorktreeTargets, type WorktreeTarget } from './model/worktree-targets'

// Which worktrees the projects have: found for all of them at once, or read again for one.

type Project = { id: string; path: string }
type DiscoveryState = NonNullable<ReturnType<SessionUiState['worktreeDiscoveryByProject']['get']>>

/** Goes up with every refresh of one project: a discovery that began before may hold an older list of it. */
let revision = 0
const firstSeen = new Map<string, number>()

export function worktreeSeenAt(path: string): number {
  return firstSeen.get(path) ?? 0
}

const readPublished = () => useSessionUiStore.getState().availableWorktreesByProject

function publish(worktrees: WorktreesByProject): void {
  const now = Date.now()
  for (const { path } of [...worktrees.values()].flat()) if (!firstSeen.has(path)) firstSeen.set(path, now)
  if (!sameWorktreeLists(worktrees, readPublished())) useSessionUiStore.getState().setAvailableWorktrees(worktrees)
}

export function setDiscoveryStates(projects: readonly Project[], stateOf: (path: string) => DiscoveryState): void {
  const states = projects.map(({ path }) => normalizePath(path)).map((path) => [path, stateOf(path)] as const)
  useSessionUiStore.setState((held) => ({ worktreeDiscoveryByProject: new Map([...held.worktreeDiscoveryByProject, ...states]) }))
}

export function findOwningProject(directory: string | null): Project | undefined {
  return findProjectForDirectory(useProjectsStore.getState().projects, readPublished(), directory)?.project
}

// ---- all projects

/** A project that can't be read keeps the worktrees it had. Nothing is published once `isWanted` says no. */
export async function discoverAllWorktrees(isWanted: () => boolean): Promise<void> {
  const runtime = captureRuntime()
  const { projects } = useProjectsStore.getState()
  const before = { revision, published: readPublished(), wasConnected: useConfigStore.getState().isConnected }
  const found = new Map(before.published)
  const failed = new Set<string>()
  setDiscoveryStates(projects, () => 'loading')

  const discover = async (project: Project) => {
    const path = normalizePath(project.path)
    try {
      found.set(path, await discoverProjectWorktrees(project))
    } catch {
      failed.add(path)
    }
  }
  await awaitStartTurn()
  await Promise.all(projects.map(discover))
  if (!isWanted() || !runtime.isCurrent()) return
  if (revision !== before.revision || readPublished() !== before.published) return discoverAllWorktrees(isWanted)

  publish(groupWorktreesByProject(useProjectsStore.getState().projects, found))
  setDiscoveryStates(projects, (path) => (failed.has(path) ? 'error' : 'ready'))
  if (failed.size > 0 && !before.wasConnected && useConfigStore.getState().isConnected) return discoverAllWorktrees(isWanted)
}

// ---- one project

/** By project, the refresh that began last. An older one that answers later must not have the last word. */
const newestRefreshes = new Map<string, object>()

/** Answers the project's worktrees as git lists them now. Nothing is published when it fails. */
export async function refreshProjectWorktrees(project: Project, currentWorktree: WorktreeMetadata | null): Promise<WorktreeRecord[]> {
  const runtime = captureRuntime()
  const path = normalizePath(project.path)
  if (!path) throw new Error('Unable to resolve worktree project')
  newestRefreshes.set(path, runtime)
  const listed = await discoverProjectWorktrees(project, { force: true })
  if (!runtime.isCurrent()) throw runtimeChangedError('Runtime changed during worktree refresh')
  const { projects } = useProjectsStore.getState()
  if (!projects.some((known) => known.id === project.id && normalizePath(known.path) === path)) {
    throw new Error('Project removed during worktree refresh')
  }
  if (newestRefreshes.get(path) !== runtime) return listed
  revision += 1
  const merged = replaceProjectWorktrees(readPublished(), path, listed, currentWorktree?.projectDirectory)
  const isWatched = (worktree: string) => getWorktreeBootstrapState(worktree) !== undefined
  publish(mergeWorktreeStatuses(groupWorktreesByProject(projects, merged), readPublished(), isWatched))
  return listed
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
  const build = (discoveredWorktrees: readonly WorktreeRecord[]) => {
    return buildWorktreeTargets({ projectPath, discoveredWorktrees, sourceDirectory, currentWorktree, projectRootBranch })
  }
  return {
    cachedTargets: build(readPublished().get(projectPath) ?? []),
    refreshTargets: project
      ? refreshProjectWorktrees(project, currentWorktree).then(build)
      : Promise.reject(new Error('Unable to resolve worktree project')),
  }
}
