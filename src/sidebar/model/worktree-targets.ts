import { isPathWithin, normalizePath, pathBaseName } from '../../lib/paths'
import { folderInWorktree, type WorktreeMetadata } from '../../sessions/worktrees/worktree-records'

/** A checkout of a project that a session can be moved to. */
export type WorktreeTarget = {
  metadata: WorktreeMetadata
  /** The project's own folder. */
  isPrimary: boolean
  /** The session works there now. */
  isCurrent: boolean
}

type TargetSources = {
  projectPath: string | null
  discoveredWorktrees: readonly WorktreeMetadata[]
  sourceDirectory: string | null
  currentWorktree: WorktreeMetadata | null
  projectRootBranch: string | null
}

/** The project's own folder first, then its places in the worktrees, by name. Where the session works is among them, listed or not. */
export function buildWorktreeTargets(sources: TargetSources): WorktreeTarget[] {
  const { discoveredWorktrees, currentWorktree, projectRootBranch } = sources
  const projectPath = normalizePath(sources.projectPath)
  const source = normalizePath(sources.sourceDirectory) || normalizePath(currentWorktree?.path)
  const primary = projectPath || normalizePath(currentWorktree?.projectDirectory)

  const targets = new Map<string, WorktreeTarget>()
  const add = (metadata: WorktreeMetadata) => {
    const path = folderInWorktree(metadata)
    const isNested = path !== source && path !== projectPath && isPathWithin(path, projectPath)
    if (!path || targets.has(path) || isNested) return
    const projectDirectory = normalizePath(metadata.projectDirectory) || primary || path
    targets.set(path, {
      metadata: { ...metadata, path: normalizePath(metadata.path), projectDirectory },
      isPrimary: path === primary,
      isCurrent: path === source,
    })
  }
  discoveredWorktrees.forEach(add)
  for (const path of [primary, source]) {
    const worktree = [currentWorktree, ...discoveredWorktrees].find((each) => isPathWithin(path, each?.path)) ?? null
    const rootBranch = isPathWithin(path, primary) ? projectRootBranch : null
    add(worktreeFallbackMetadata({ worktree, path, projectDirectory: primary, projectRootBranch: rootBranch }))
  }

  const textOf = ({ metadata: { label, branch, path } }: WorktreeTarget) => (label || branch || path).toLowerCase()
  return [...targets.values()].sort((one, other) => {
    return Number(other.isPrimary) - Number(one.isPrimary) || textOf(one).localeCompare(textOf(other))
  })
}

/** `worktree`: what is known of the one around it. */
type Unlisted = Pick<TargetSources, 'projectRootBranch'> & { worktree: WorktreeMetadata | null; path: string; projectDirectory: string }

/** For a folder that git did not list. */
function worktreeFallbackMetadata({ worktree, path, projectDirectory, projectRootBranch }: Unlisted): WorktreeMetadata {
  const plain = { path, projectDirectory, worktreeRoot: path, worktreeStatus: 'ready', worktreeSource: 'existing' } as const
  if (!worktree) {
    const headState = projectRootBranch ? 'branch' : undefined
    return { ...plain, branch: projectRootBranch ?? '', label: projectRootBranch || pathBaseName(path), headState }
  }
  const { label, branch = '', name, worktreeRoot } = worktree
  return {
    ...plain,
    ...worktree,
    path,
    folder: path,
    projectDirectory,
    branch,
    label: label || branch || name || pathBaseName(path),
    worktreeRoot: normalizePath(worktreeRoot) || path,
  }
}
