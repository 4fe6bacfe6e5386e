import {
  findUsualRepository,
  type BindingRead,
  type HostRepository,
  type SourceControlInstance,
} from '../../../src/contract/source-control'
import type { BranchPlace } from '../../../src/contract/trackers'
import { findPushPlace, readLocalBranches } from '../../git/branches/push-place'
import type { Checkout } from '../../git/checkout'

/**
 * `isFollowed`: the branch here follows the one there. `pulledAs`: its name in pull requests. One that was renamed here keeps the former
 * there, also once it has been merged and the host has deleted it.
 */
export type LocalBranchPlace = BranchPlace & { isFollowed: boolean; pulledAs: string; tip: string }

/** Without a place it answers the host at which nobody is signed in; null: its remote lies at no known host. */
export async function findBranchPlace(
  checkout: Checkout,
  { hosted, remotes }: Pick<BindingRead, 'hosted' | 'remotes'>,
  branch: string,
): Promise<{ place: LocalBranchPlace } | { place: null; host: SourceControlInstance | null }> {
  const [pushed, branches] = await Promise.all([findPushPlace(checkout, remotes, branch), readLocalBranches(checkout)])
  const found = pushed ? hosted.find(({ remote }) => remote === pushed.remote) : findUsualRepository(hosted)
  if (!found) return { place: null, host: null }
  const { provider, instance, owner, repo, accountId, remote } = found
  const name = pushed?.branch ?? branch
  if (accountId === null) return { place: null, host: { provider, instance } }
  return {
    place: {
      context: { provider, instance, accountId, owner, repo },
      remote,
      name,
      pulledAs: pushed?.formerName ?? name,
      isFollowed: pushed?.follows === 'place',
      tip: branches.get(branch)?.tip ?? '',
    },
  }
}

export const repositoryKey = ({ owner, repo }: HostRepository): string => `${owner}/${repo}`.toLowerCase()
