/*
 * Remembers the picked commit for each runtime, folder and branch, so that coming back to a branch
 * finds its pick again.
 */
import { create } from 'zustand'
import { getRuntimeKey } from '../../runtime/endpoint'

/** The commits that somebody looks at, by `commitSelectionKey`. */
export const useCommitSelectionStore = create<{ hashes: Record<string, string> }>()(() => ({ hashes: {} }))

export function commitSelectionKey(directory: string, branch: string | null): string {
  // JSON keeps the three parts apart whatever characters they contain, and a null branch differs
  // from one named `null`.
  return JSON.stringify([getRuntimeKey(), directory, branch])
}

export function selectCommit(key: string, hash: string): void {
  // Each pick makes a new `hashes` object, even for the same hash, which useCommitComparison
  // passes on as the sign of a choice.
  useCommitSelectionStore.setState(({ hashes }) => ({ hashes: { ...hashes, [key]: hash } }))
}
