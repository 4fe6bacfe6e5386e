import { isPathWithin, normalizePath } from '../lib/paths'
import { captureRuntime } from '../runtime/runtime-guard'
import { getWorktreeBootstrapState } from '../sessions/worktrees/worktree-bootstrap'
import { onGitRefreshHint } from '../sync/events/git-refresh'
import { checkIsGitRepository, forgetRepositoryCheck, getGitStatus, invalidateGitStatus } from './git-api'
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

export async function fetchStatus(path: string): Promise<void> {
  const directory = normalizePath(path)
  // Half a checkout would read as thousands of deleted files.
  if (!directory || getWorktreeBootstrapState(directory)?.status === 'pending') return
  const store = beginReading(directory)
  try {
    const isGitRepo = await checkIsGitRepository(directory)
    store({ isGitRepo, status: isGitRepo ? await getGitStatus(directory) : undefined })
  } catch (error) {
    console.warn('Failed to fetch git status:', error)
  }
}

/** Null: no branch is checked out there, or that is not known. */
export function currentBranchOf(state: GitDirectoryState | undefined): string | null {
  const current = state?.status?.current
  return current && current !== 'HEAD' ? current : null
}

export async function readCurrentBranchName(directory: string): Promise<string | null> {
  await fetchStatus(directory)
  return currentBranchOf(useGitStore.getState().directories.get(normalizePath(directory)))
}

onGitRefreshHint(({ directory: changed }) => {
  invalidateGitStatus(changed)
  for (const [directory, { isGitRepo }] of useGitStore.getState().directories) {
    if (!isPathWithin(changed, directory)) continue
    // The agent may just have made a repository of it.
    if (!isGitRepo) forgetRepositoryCheck(directory)
    invalidateGitStatus(directory)
    void fetchStatus(directory)
  }
})
