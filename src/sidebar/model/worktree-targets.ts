import { isPathWithin, normalizePath, pathBaseName } from '../../lib/paths'
import type { WorktreeMetadata } from '../../sessions/worktrees/worktree-records'

/** A checkout of a project that a session can be moved to. */
export type WorktreeTarget = {
  metadata: WorktreeMetadata
  /** The project's main folder. */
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

/** The main folder first, then the worktrees by name. The session's own folder is among them whether git lists it or not. */
export function buildWorktreeTargets(sources: TargetSources): WorktreeTarget[] {
  const { discoveredWorktrees, currentWorktree, projectRootBranch } = sources
  const projectPath = normalizePath(sources.projectPath)
  const source = normalizePath(sources.sourceDirectory) || normalizePath(currentWorktree?.path)
  const named = [...discoveredWorktrees, currentWorktree].map((worktree) => normalizePath(worktree?.projectDirectory))
  const primary = named.find(Boolean) ?? projectPath

  const targets = new Map<string, WorktreeTarget>()
  const add = (metadata: WorktreeMetadata) => {
    const path = normalizePath(metadata.path)
    const isNested = path !== source && path !== projectPath && isPathWithin(path, projectPath)
    if (!path || targets.has(path) || isNested) return
    const projectDirectory = normalizePath(metadata.projectDirectory) || primary || path
    targets.set(path, { metadata: { ...metadata, path, projectDirectory }, isPrimary: path === primary, isCurrent: path === source })
  }
  discoveredWorktrees.forEach(add)
  for (const path of [primary, source]) {
    add(worktreeFallbackMetadata({ currentWorktree, path, projectDirectory: primary, projectRootBranch }))
  }

  const textOf = ({ metadata: { label, branch, path } }: WorktreeTarget) => (label || branch || path).toLowerCase()
  return [...targets.values()].sort((one, other) => {
    return Number(other.isPrimary) - Number(one.isPrimary) || textOf(one).localeCompare(textOf(other))
  })
}

type Unlisted = Pick<TargetSources, 'currentWorktree' | 'projectRootBranch'> & { path: string; projectDirectory: string }

/** For a folder that git did not list. */
function worktreeFallbackMetadata({ currentWorktree, path, projectDirectory, projectRootBranch }: Unlisted): WorktreeMetadata {
  const plain = { path, projectDirectory, worktreeRoot: path, worktreeStatus: 'ready', worktreeSource: 'existing' } as const
  if (!currentWorktree || normalizePath(currentWorktree.path) !== path) {
    const headState = projectRootBranch ? 'branch' : undefined
    return { ...plain, branch: projectRootBranch ?? '', label: projectRootBranch || pathBaseName(path), headState }
  }
  const { label, branch = '', name, worktreeRoot } = currentWorktree
  return {
    ...plain,
    ...currentWorktree,
    path,
    projectDirectory,
    branch,
    label: label || branch || name || pathBaseName(path),
    worktreeRoot: normalizePath(worktreeRoot) || path,
  }
}
