import { hasUncommittedChanges, type GitStatus } from '../../contract/git'
import type { GitRemote, RemoteBranch } from '../../contract/git-network'
import { findRemote } from '../branches/base-branch'

// What the sync button will do, said before it does it.

export type Place = { remote: string; branch: string }
/** `from` is missing for a push. */
export type SyncTargets = { from?: Place; to: Place }

export type SyncPlan = {
  action: 'publish' | 'sync'
  /** Null: the user has to choose. */
  targets: SyncTargets | null
  problem?: 'detached' | 'noCommits' | 'noRemotes' | 'readOnly' | 'uncommitted'
}

export function findTracked(tracking: string | null, remotes: readonly GitRemote[]): Place | null {
  const remote =
    tracking &&
    findRemote(
      tracking,
      remotes.map(({ name }) => name),
    )
  return remote ? { remote, branch: tracking.slice(remote.length + 1) } : null
}

export function planSync(status: GitStatus, remotes: readonly GitRemote[], chosen?: SyncTargets): SyncPlan {
  const { current, tracking, commit, behind } = status
  const action = tracking ? 'sync' : 'publish'
  if (current === 'HEAD') return { action, targets: null, problem: 'detached' }
  if (remotes.length === 0) return { action: 'publish', targets: null, problem: 'noRemotes' }
  if (!commit && !tracking) return { action, targets: null, problem: 'noCommits' }
  const writable = remotes.filter(({ isReadOnly }) => !isReadOnly)
  if (writable.length === 0) return { action, targets: null, problem: 'readOnly' }
  const isInTheWay = tracking && behind > 0 && hasUncommittedChanges(status)
  const wanted = chosen ?? findTargets(status, remotes, writable)
  const isRefused = remotes.some(({ name, isReadOnly }) => isReadOnly && name === wanted?.to.remote)
  return { action, targets: isRefused ? null : wanted, ...(isInTheWay && { problem: 'uncommitted' }) }
}

/** A branch that was begun from another one follows that, and its commits don't belong there: only the same name is meant. */
function findTargets(
  { current, tracking, pushRemote }: GitStatus,
  remotes: readonly GitRemote[],
  writable: readonly GitRemote[],
): SyncTargets | null {
  if (!tracking) {
    const signedIn = writable.filter(({ hasIdentity }) => hasIdentity)
    const preferred = pushRemote ?? (signedIn.length === 1 ? signedIn[0]!.name : 'origin')
    const remote = writable.length === 1 ? writable[0] : writable.find(({ name }) => name === preferred)
    return remote ? { to: { remote: remote.name, branch: current } } : null
  }
  const tracked = findTracked(tracking, remotes)
  return tracked?.branch === current ? { from: tracked, to: tracked } : null
}

/** With the address as it is shown now. */
export function withEndpoint(place: Place, kind: 'fetch' | 'push', remotes: readonly GitRemote[]): RemoteBranch | null {
  const remote = remotes.find(({ name }) => name === place.remote)
  return remote ? { remote: remote.name, endpoint: remote[kind], branch: place.branch } : null
}
