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
  /** Between the branch and its targets. */
  ahead: number
  behind: number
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

export const writableOf = (remotes: readonly GitRemote[]) => remotes.filter(({ isReadOnly }) => !isReadOnly)

/** A push sets what the branch follows, unless that is a branch of its own already. */
export const isToBeFollowed = ({ pushPlace }: GitStatus) => !pushPlace || pushPlace.isToBeFollowed === true

/** Everything that was committed here can also be found where the branch is pushed. */
export const isAllPushed = ({ pushPlace }: GitStatus) => pushPlace?.distance?.ahead === 0

type Source = { place: Place; behind: number }

/** Where the others' commits of this branch come from. Null: it is new to its remote, or merely follows what it was begun from. */
function findSource({ pushPlace, tracking, behind }: GitStatus, remotes: readonly GitRemote[]): Source | null {
  if (!pushPlace) return null
  const { remote, branch, distance } = pushPlace
  const tracked = findTracked(tracking, remotes)
  if (tracked?.branch === branch) return { place: tracked, behind }
  return distance ? { place: { remote, branch }, behind: distance.behind } : null
}

export function planSync(status: GitStatus, remotes: readonly GitRemote[], chosen?: SyncTargets): SyncPlan {
  const { current, commit, pushPlace } = status
  const isThere = (place: Place | undefined) => !place || remotes.some(({ name }) => name === place.remote)
  // A remote may have been removed since.
  const wish = chosen && isThere(chosen.to) && isThere(chosen.from) ? chosen : undefined
  const source = findSource(status, remotes)
  const action = source || wish?.from ? 'sync' : 'publish'
  const distance = { ahead: source ? (pushPlace?.distance?.ahead ?? status.ahead) : 0, behind: source?.behind ?? 0 }
  const stop = (problem: SyncPlan['problem']): SyncPlan => ({ action, targets: null, problem, ...distance })
  if (current === 'HEAD') return stop('detached')
  if (remotes.length === 0) return stop('noRemotes')
  if (!commit && !source) return stop('noCommits')
  if (writableOf(remotes).length === 0) return stop('readOnly')
  const to = pushPlace && { remote: pushPlace.remote, branch: pushPlace.branch }
  const wanted = wish ?? (to ? { ...(source && { from: source.place }), to } : null)
  const isRefused = remotes.some(({ name, isReadOnly }) => isReadOnly && name === wanted?.to.remote)
  // Beside commits of its own, what the remote has may be these as they were before they were amended: the server tells them apart.
  const isInTheWay = distance.behind > 0 && distance.ahead === 0 && hasUncommittedChanges(status)
  return { action, targets: isRefused ? null : wanted, ...(isInTheWay && { problem: 'uncommitted' }), ...distance }
}

/** With the address as it is shown now. */
export function withEndpoint(place: Place, kind: 'fetch' | 'push', remotes: readonly GitRemote[]): RemoteBranch | null {
  const remote = remotes.find(({ name }) => name === place.remote)
  return remote ? { remote: remote.name, endpoint: remote[kind], branch: place.branch } : null
}
