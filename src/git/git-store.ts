/*
 * Holds what was last read about git folders, one entry per normalised path. Changes are merged
 * field by field into an entry, and a runtime reset swaps in an empty map.
 */
import { create } from 'zustand'
import { registerRuntimeReset } from '../runtime/switch-reset'

export type GitDirectoryState = {
  /** Missing until somebody has looked. */
  isGitRepo?: boolean
  /** "HEAD" when none is checked out. */
  branch?: string
}

type GitState = {
  /** By normalised path. */
  directories: ReadonlyMap<string, GitDirectoryState>
  changeDirectory(directory: string, change: GitDirectoryState): void
}

export const useGitStore = create<GitState>()((set) => ({
  directories: new Map(),

  changeDirectory: (directory, change) => set((state) => {
    const known = state.directories.get(directory) ?? {}
    // Compared as JSON text, so an undefined value equals a missing field and doesn't count as a
    // change.
    const changed = Object.entries(change).filter(([field, value]) => {
      return JSON.stringify(known[field as keyof GitDirectoryState]) !== JSON.stringify(value)
    })
    // The same state object keeps zustand from waking its subscribers.
    return changed.length === 0 ? state : {
      directories: new Map(state.directories).set(directory, { ...known, ...Object.fromEntries(changed) }),
    }
  }),
}))

registerRuntimeReset('git', () => useGitStore.setState({ directories: new Map() }))
