import { isPathWithin, normalizePath } from '../lib/paths'
import { captureRuntime } from '../runtime/runtime-guard'
import { readRepository } from '../sessions/worktrees/read-repository'
import { getWorktreeBootstrapState } from '../sessions/worktrees/worktree-bootstrap'
import { onGitRefreshHint } from '../sync/events/git-refresh'
import { useGitStore, type GitDirectoryState } from './git-store'

// Keeps the git store up to date. Nothing here rejects: what can't be read stays as it was last known.

const newestReadings = new Map<string, object>()

/** Answers how to store what is read; that does nothing once a newer reading has begun or the server is another. */
function beginReading(directory: string): (change: GitDirectoryState) => void {
  const runtime = captureRuntime()
  newestReadings.set(directory, runtime)
  return (change) => {
    if (runtime.isCurrent() && newestReadings.get(directory) === runtime) useGitStore.getState().changeDirectory(directory, change)
  }
}

/** Whether the folder is a repository, and its branch. */
export async function refreshGitState(path: string): Promise<void> {
  const directory = normalizePath(path)
  if (!directory || getWorktreeBootstrapState(directory)?.status === 'pending') return
  const store = beginReading(directory)
  try {
    const { repository } = await readRepository(directory)
    store({ isGitRepo: repository !== undefined, branch: repository?.branch })
  } catch (error) {
    console.warn('Failed to read the git state:', error)
  }
}

/** Null: no branch is checked out there, or that is not known. */
export function currentBranchOf(state: GitDirectoryState | undefined): string | null {
  const branch = state?.branch
  return branch && branch !== 'HEAD' ? branch : null
}

export async function readCurrentBranchName(directory: string): Promise<string | null> {
  await refreshGitState(directory)
  return currentBranchOf(useGitStore.getState().directories.get(normalizePath(directory)))
}

onGitRefreshHint(({ directory: changed, paths }) => {
  // An edited file changes neither.
  if (paths) return
  for (const directory of useGitStore.getState().directories.keys()) if (isPathWithin(changed, directory)) void refreshGitState(directory)
})
