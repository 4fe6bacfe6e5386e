import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { isWorktreeRemoving } from '../worktrees/worktree-removals'
import { useGitStore, type GitDirectoryState } from './git-store'

// No answer of an earlier moment paints over a later one. What stands in the store was read last, whatever arrived last.

let moment = 0
/** When the reading began that a field was last written by, by field and folder. */
const written = new Map<string, number>()
/** Readings that began before this moment say nothing any more, by folder: the repository was changed since. */
const outdated = new Map<string, number>()

export type Reading = {
  beganAt: number
  /** What of the answer is news. */
  pick(answer: GitDirectoryState): GitDirectoryState
  store(answer: GitDirectoryState): void
}

/** Call it right before the server is asked. */
export function beginReading(directory: string): Reading {
  const runtime = captureRuntime()
  const beganAt = (moment += 1)
  const pick = (answer: GitDirectoryState): GitDirectoryState => {
    if (!runtime.isCurrent() || beganAt < outdatedSince(directory)) return {}
    // File by file it would be read as deleted.
    if (isWorktreeRemoving(directory)) return {}
    const news = Object.entries(answer).filter(([field]) => beganAt >= (written.get(`${field}\n${directory}`) ?? 0))
    for (const [field] of news) written.set(`${field}\n${directory}`, beganAt)
    return Object.fromEntries(news)
  }
  return { beganAt, pick, store: (answer) => useGitStore.getState().changeDirectory(directory, pick(answer)) }
}

/** The repository has just changed. */
export function outdateReadings(directory: string): void {
  outdated.set(directory, (moment += 1))
}

export function outdatedSince(directory: string): number {
  return outdated.get(directory) ?? 0
}

registerRuntimeReset('caches', () => {
  written.clear()
  outdated.clear()
})
