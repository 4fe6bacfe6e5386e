import { create } from 'zustand'
import type { ChangedLines, GitBranches, GitStatus } from '../../contract/git'
import type { RepositoryIdentity } from '../../contract/git-identities'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { isSameContent } from '../../sync/same-content'

/** What is known of a folder's repository. Fields are missing until somebody has looked. `git-state.ts` keeps them up to date. */
export type GitDirectoryState = {
  isGitRepo?: boolean
  /** The repository has no files here, only in its worktrees. */
  isBare?: boolean
  /** "HEAD" when none is checked out. */
  branch?: string
  /** As the user left it: what was just staged shows as staged while git is still at it. */
  status?: GitStatus
  /** Why the status can't be read, in git's own words. The last one that could be read stays. */
  statusError?: string
  /** Only while the git panel shows. */
  changedLines?: ChangedLines
  /** Of the status that they were counted for. */
  countedVersion?: string
  branches?: GitBranches
  branchesError?: string
  /** Who commits here. */
  identity?: RepositoryIdentity
}

type GitState = {
  /** By normalised path. */
  directories: ReadonlyMap<string, GitDirectoryState>
  changeDirectory(directory: string, change: GitDirectoryState): void
}

export const useGitStore = create<GitState>()((set) => ({
  directories: new Map(),

  changeDirectory: (directory, change) =>
    set((state) => {
      const known = state.directories.get(directory) ?? {}
      // What didn't change keeps its identity: views compare by it.
      const news = Object.entries(change).filter(([field, value]) => !isSameContent(known[field as keyof GitDirectoryState], value))
      return news.length === 0
        ? state
        : { directories: new Map(state.directories).set(directory, { ...known, ...Object.fromEntries(news) }) }
    }),
}))

registerRuntimeReset('caches', () => useGitStore.setState({ directories: new Map() }))
