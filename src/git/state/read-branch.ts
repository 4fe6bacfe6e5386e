import { isPathWithin, normalizePath } from '../../lib/paths'
import { explainFailure } from '../../sessions/describe-failure'
import { readRepository } from '../../sessions/worktrees/read-repository'
import { getWorktreeBootstrapState } from '../../sessions/worktrees/worktree-bootstrap'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'
import { onGitRefreshHint } from '../../sync/events/git-refresh'
import { useGitStore, type GitDirectoryState } from './git-store'
import { beginReading } from './readings'

// What the first screen knows of git. The rest stands in `git-state.ts`, which comes with the git panel.

/** Whether the folder is a repository, and its branch. Never rejects: what can't be read stays as it was last known. */
export async function refreshGitState(path: string): Promise<void> {
  const directory = normalizePath(path)
  if (!directory || isBeingMade(directory)) return
  const reading = beginReading(directory)
  try {
    const { repository } = await readRepository(directory)
    const isGitRepo = repository !== undefined
    // Why the changes of a repository can't be read is only over when they can.
    const isStill = isGitRepo && useGitStore.getState().directories.get(directory)?.isGitRepo
    reading.store({ isGitRepo, branch: repository?.branch, ...(!isStill && { statusError: undefined }) })
  } catch (error) {
    reading.store({ statusError: explainFailure(error) })
  }
}

/** Git can't say anything of a worktree that is still being checked out. */
export function isBeingMade(directory: string): boolean {
  return getWorktreeBootstrapState(directory)?.status === 'pending'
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

/** A project may be a folder of the checkout that has changed. */
export const isConcerned = (directory: string, changed: string) => isPathWithin(changed, directory) || isPathWithin(directory, changed)

function refreshConcerned(...changed: string[]): void {
  for (const directory of useGitStore.getState().directories.keys()) {
    if (changed.some((path) => isConcerned(directory, path))) void refreshGitState(directory)
  }
}

// Somebody may have switched in a terminal.
subscribeAppEvents((event) => {
  if (event.type === 'worktree-changed') refreshConcerned(...event.directories)
})

onGitRefreshHint(({ directory, paths }) => {
  // An edited file changes neither.
  if (!paths) refreshConcerned(directory)
})
