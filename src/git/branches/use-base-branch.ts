/*
 * Works out the likely base branch of a folder from what the git store and the session store hold
 * about it. The flat list of branches is split into local ones and those of remotes, the names of
 * the remotes are derived from that, and two helpers then choose a name and the ref that stands
 * for it. Nothing is fetched here, so the answer changes as the stores fill.
 */
import type { GitBranches } from '../../contract/git'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useGitStore } from '../state/git-store'
import { useDirectoryBranch } from '../state/use-branches'
import { findRemote, resolveBaseRef, resolveDefaultBaseBranch } from './base-branch'

const emptyBranches: GitBranches = { current: '', all: [], branches: {}, defaultBranches: {} }

/**
 * What the branch of a folder (a normalised path) was most likely made from. `ref`: as it is on the remote, where it is there, in
 * the form of `GitBranches`. Both are empty while nothing fits.
 */
export function useBaseBranch(directory: string): { name: string; ref: string } {
  const {
    all,
    current,
    branches,
    defaultBranches,
    createdFromBranch = '',
  } = useGitStore((state) => state.directories.get(directory)?.branches) ?? emptyBranches
  const main = useSessionUiStore(({ availableWorktrees }) => availableWorktrees.find(({ path }) => path === directory)?.projectDirectory)
  // For a worktree the hint is the branch of its project's main folder, otherwise the folder's
  // own.
  const rootBranchHint = useDirectoryBranch(main ?? directory) ?? undefined
  const remoteBranches = all.filter((name) => name.startsWith('remotes/')).map((name) => name.slice('remotes/'.length))
  const known = [...Object.keys(defaultBranches), ...Object.values(branches).flatMap(({ trackedRemote }) => trackedRemote ?? [])]
  // Cutting at the first slash makes `origin` of `origin/fix/login`, but would cut short a remote
  // whose own name holds a slash. So the known names are tried first.
  const remotes = [...new Set(remoteBranches.map((name) => findRemote(name, known) ?? name.split('/')[0]!))]
  const primaryRemote = remotes.includes('origin') ? 'origin' : remotes[0]
  const localBranches = all.filter((name) => !name.startsWith('remotes/'))
  const remoteNames = new Set(remotes)
  const defaultBranch = primaryRemote && defaultBranches[primaryRemote]
  const worktreeCreatedFromBranch = all.includes(createdFromBranch) ? createdFromBranch : undefined
  const name = resolveDefaultBaseBranch({
    remoteNames,
    localBranches,
    worktreeCreatedFromBranch,
    rootBranchHint,
    defaultBranch,
    headBranch: current,
  })
  const ref = resolveBaseRef(name, { localBranches, remoteBranches, remoteNames, primaryRemote })
  if (!ref) return { name: '', ref: '' }
  // `refs/heads/main` becomes `main`, and `origin/main` becomes `remotes/origin/main`, as the list
  // of branches has them.
  return { name, ref: ref.startsWith('refs/heads/') ? ref.slice('refs/heads/'.length) : `remotes/${ref}` }
}
