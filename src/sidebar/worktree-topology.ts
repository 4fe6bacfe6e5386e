/*
 * Keeps the published lists of worktrees by project in step with git. Both ways of reading, a
 * discovery of all projects and a forced refresh of some, first note what git said in `checkouts`,
 * then group it by project and pass it to `publish`, which writes the session store. A refresh
 * raises `revision`; a discovery that sees this, or another published map than at its start, reads
 * everything again. Both capture the runtime before they wait, so that answers from before a
 * switch are not noted.
 */
import { useConfigStore } from '../config/config-store'
import { normalizePath } from '../lib/paths'
import { captureRuntime, runtimeChangedError } from '../runtime/runtime-guard'
import { awaitStartTurn } from '../runtime/start-order'
import { registerRuntimeReset } from '../runtime/switch-reset'
import { findProjectForDirectory } from '../sessions/projects/find-project'
import { useProjectsStore } from '../sessions/projects/projects-store'
import { useSessionUiStore, type SessionUiState } from '../sessions/session-ui-store'
import { getWorktreeBootstrapState } from '../sessions/worktrees/worktree-bootstrap'
import { discoverProjectCheckouts } from '../sessions/worktrees/worktree-discovery'
import {
  groupWorktreesByProject,
  mergeWorktreeStatuses,
  type ProjectCheckouts,
  sameWorktreeLists,
  type WorktreesByProject,
} from '../sessions/worktrees/worktree-records'
import { lateModule } from '../ui/late-module'

// Which worktrees the projects have: found for all of them at once, or read again for those of one repository.

export type Project = { id: string; path: string }
type DiscoveryState = NonNullable<ReturnType<SessionUiState['worktreeDiscoveryByProject']['get']>>

const removals = lateModule(() => import('./follow-removed-worktrees'))

/** Goes up with every refresh of some projects: a discovery that began before may hold older lists of them. */
let revision = 0
/**
 * In milliseconds, by path. Nothing here takes an entry out, so a worktree that vanishes and comes
 * back keeps its first time.
 */
const firstSeen = new Map<string, number>()

/**
 * The path is looked up as given, so it must be spelled as in the published lists. One that was
 * never published answers 0, earlier than any real time.
 */
export function worktreeSeenAt(path: string): number {
  return firstSeen.get(path) ?? 0
}

const readPublished = () => useSessionUiStore.getState().availableWorktreesByProject

function publish(worktrees: WorktreesByProject): void {
  const now = Date.now()
  for (const { path } of [...worktrees.values()].flat()) if (!firstSeen.has(path)) firstSeen.set(path, now)
  const before = readPublished()
  // Equal lists leave the map in the store as it is. A running discovery compares that map by
  // identity, and a needless new one could make it start over.
  if (sameWorktreeLists(worktrees, before)) return
  useSessionUiStore.getState().setAvailableWorktrees(worktrees)
  // `before` had to be read ahead of the write. An empty one means that there was nothing yet that
  // could have been removed.
  if (before.size > 0) void removals.load().then((module) => module?.followRemovedWorktrees(before, worktrees))
}

export function setDiscoveryStates(projects: readonly Project[], stateOf: (path: string) => DiscoveryState): void {
  const states = projects.map(({ path }) => normalizePath(path)).map((path) => [path, stateOf(path)] as const)
  // Later entries win in a Map: these projects get their new state, and the others keep theirs.
  useSessionUiStore.setState((held) => ({ worktreeDiscoveryByProject: new Map([...held.worktreeDiscoveryByProject, ...states]) }))
}

export function findOwningProject(directory: string | null): Project | undefined {
  return findProjectForDirectory(useProjectsStore.getState().projects, readPublished(), directory)?.project
}

/** What git last said of each project, by its path. */
let checkouts: ReadonlyMap<string, ProjectCheckouts> = new Map()
export const checkoutsOf = (projectPath: string): ProjectCheckouts | undefined => checkouts.get(projectPath)
registerRuntimeReset('caches', () => (checkouts = new Map()))

const pathOf = ({ path }: Project) => normalizePath(path)

/**
 * A null answer takes the entry out, while a project that is missing from `found` keeps what was
 * noted. With A and B held, `[[A, null]]` leaves only B.
 */
function noteCheckouts(found: readonly (readonly [path: string, checkouts: ProjectCheckouts | null])[]): void {
  const changed = new Map(checkouts)
  for (const [path, told] of found) {
    if (told) changed.set(path, told)
    else changed.delete(path)
  }
  checkouts = changed
}

// ---- all projects

/** A project that can't be read keeps the worktrees it had. Nothing is published once `isWanted` says no. */
export async function discoverAllWorktrees(isWanted: () => boolean): Promise<void> {
  const runtime = captureRuntime()
  const { projects } = useProjectsStore.getState()
  // Must be taken before the first wait, since everything below is compared with it.
  const before = { revision, published: readPublished(), wasConnected: useConfigStore.getState().isConnected }
  const failed = new Set<string>()
  setDiscoveryStates(projects, () => 'loading')

  await awaitStartTurn()
  const found = await Promise.all(
    projects.map(async (project) => {
      const path = pathOf(project)
      try {
        return [[path, await discoverProjectCheckouts(project)] as const]
      } catch {
        failed.add(path)
        // An empty list disappears in `flat()`, so `noteCheckouts` leaves the last answer for a
        // failed project alone.
        return []
      }
    }),
  )
  if (!isWanted() || !runtime.isCurrent()) return
  if (revision !== before.revision || readPublished() !== before.published) return discoverAllWorktrees(isWanted)

  noteCheckouts(found.flat())
  const grouped = new Map(groupWorktreesByProject(useProjectsStore.getState().projects, checkouts))
  // A failed project with an earlier answer in `checkouts` is grouped from that already. Only one
  // without falls back to the list published at the start.
  for (const path of failed) {
    const held = before.published.get(path)
    if (held && !checkouts.has(path)) grouped.set(path, [...held])
  }
  publish(grouped)
  setDiscoveryStates(projects, (path) => (failed.has(path) ? 'error' : 'ready'))
  // The connection came up while this ran, so the failures may be due to its absence. The next
  // round starts out connected and can't meet this condition again, which keeps lasting failures
  // from looping.
  if (failed.size > 0 && !before.wasConnected && useConfigStore.getState().isConnected) return discoverAllWorktrees(isWanted)
}

// ---- some projects

/** Those that see it when something changes in one of these folders: all projects of the same repository. */
export function listConcernedProjects(directories: readonly (string | null)[]): Project[] {
  const folders = directories.map((directory) => normalizePath(directory))
  const owners = folders.map(findOwningProject)
  const repositories = new Set(owners.flatMap((owner) => (owner && checkouts.get(pathOf(owner))?.repository) ?? []))
  // Catches folders that no project owns, but only by their exact path: the repository itself, its
  // root or one of its worktrees.
  for (const { repository, root, worktrees } of checkouts.values()) {
    if ([repository, root, ...worktrees.map(({ path }) => path)].some((path) => folders.includes(path))) repositories.add(repository)
  }
  return useProjectsStore.getState().projects.filter((project) => {
    const repository = checkouts.get(pathOf(project))?.repository
    // An owner counts even when git has told nothing about it yet. Others need a known repository
    // in common with the folders.
    return owners.includes(project) || (repository !== undefined && repositories.has(repository))
  })
}

/** By project, the refresh that began last. An older one that answers later must not have the last word. */
const newestRefreshes = new Map<string, object>()

/** Answers what git says now. Nothing is published when all fail. */
export async function refreshWorktrees(projects: readonly Project[]): Promise<PromiseSettledResult<ProjectCheckouts | null>[]> {
  const runtime = captureRuntime()
  // The captured runtime also marks this call, which needs a new object from each capture. If a
  // second refresh of B starts while one of A and B runs, the first may still note A, but its
  // answer for B is dropped.
  for (const project of projects) newestRefreshes.set(pathOf(project), runtime)
  const read = await Promise.allSettled(projects.map((project) => discoverProjectCheckouts(project, { force: true })))
  if (!runtime.isCurrent()) throw runtimeChangedError('Runtime changed during worktree refresh')
  const found = projects.flatMap((project, index) => {
    const result = read[index]!
    const isNewest = newestRefreshes.get(pathOf(project)) === runtime
    return isNewest && result.status === 'fulfilled' ? [[pathOf(project), result.value] as const] : []
  })
  // Also when newer refreshes have taken over all of these projects. `revision` then stays, and no
  // discovery is made to repeat its work.
  if (found.length === 0) return read
  revision += 1
  noteCheckouts(found)
  const isWatched = (worktree: string) => getWorktreeBootstrapState(worktree) !== undefined
  publish(mergeWorktreeStatuses(groupWorktreesByProject(useProjectsStore.getState().projects, checkouts), readPublished(), isWatched))
  // Holds the failed and the overtaken answers too, in the order of `projects`, so callers have to
  // look at each status.
  return read
}
