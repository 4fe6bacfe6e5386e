import { useEffect, useEffectEvent } from 'react'
import { useRepositoryBinding } from '../../accounts/repository-bindings'
import { instanceKey } from '../../contract/source-control'
import type { PullStatus } from '../../contract/trackers'
import { branchKey, useBranchPulls, useKnownPull } from '../../shell/branch-pulls'
import { type HostPlace, isSameRepository, useHostPlace } from '../data/host-place'
import { refreshBranchPulls } from './follow-branch-pulls'

export type BranchPlaceOnHost = Extract<HostPlace, { state: 'ready' }> & {
  remote: string
  /** The name that the branch has there. */
  name: string
  isOfOthers?: true
  /** Null: it has none. */
  pull: PullStatus | null
}

/** Where a branch lies, which need not be where the repository's other items are, and its pull request. */
export function useBranchPlace(
  directory: string,
  branch: string | null,
  isRepository?: boolean,
): Exclude<HostPlace, { state: 'ready' }> | BranchPlaceOnHost {
  const usual = useHostPlace(directory, isRepository)
  // Where nobody is signed in, nobody looks.
  const known = useKnownPull(usual.state === 'ready' ? directory : null, branch)
  const binding = useRepositoryBinding(directory, isRepository)
  const context = known?.place.context
  const hosted = binding.read?.hosted.filter(
    (one) => context && instanceKey(one) === instanceKey(context) && isSameRepository(one, context),
  )
  // Nothing is written as the account that was asked for before another one was chosen, here or on another device.
  const isOwn = !hosted?.length || hosted.some(({ accountId }) => accountId === context?.accountId)
  const reload = () => {
    binding.reload()
    refreshBranchPulls(directory)
  }
  const problem = useBranchPulls(({ problems }) => (branch ? problems[branchKey({ directory, branch })] : undefined))
  // It may have been looked for before the repository had a remote.
  const isCurrent = isOwn && (usual.state !== 'ready' || problem?.state !== 'unavailable')
  const follow = useEffectEvent(() => isCurrent || reload())
  useEffect(() => void follow(), [isCurrent, directory])
  if (usual.state !== 'ready') return usual
  if (problem?.state === 'unavailable') return problem.host ? { state: 'signed-out', host: problem.host } : { state: 'none' }
  if (known && isOwn) return { state: 'ready', ...known.place, pull: known.pull }
  return problem ? { state: 'failed', message: problem.problem, reload } : { state: 'loading' }
}
