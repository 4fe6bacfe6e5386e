import type { BindingRead, HostRepository, SourceControlContext } from '../../../src/contract/source-control'
import type { Checkout } from '../../git/checkout'
import { remember } from '../../git/remember'
import { askGit, tryAskGit } from '../../git/run/run-git'
import type { RepositoryBindings } from '../../services'

/** Where a branch lies at its host, under the name that it has there. */
export type BranchPlace = { context: SourceControlContext; name: string; isFollowed: boolean; tip: string }

type LocalBranch = { tip: string; remote: string; name: string; isFollowed: boolean }

const format = ['refname', 'objectname', 'upstream:remotename', 'upstream:remoteref', 'push:remotename', 'push:remoteref'].map((field) => `%(${field})`).join('%00')

async function readBranches(checkout: Checkout): Promise<Map<string, LocalBranch>> {
  const lines = (await askGit(checkout.root, ['for-each-ref', `--format=${format}`, 'refs/heads'])).split('\n').filter(Boolean)
  return new Map(lines.map((line) => {
    const [ref = '', tip = '', upstreamRemote = '', upstream = '', pushRemote = '', push = ''] = line.split('\0')
    const name = ref.replace('refs/heads/', '')
    return [name, { tip, remote: pushRemote || upstreamRemote, name: push.replace('refs/heads/', '') || name, isFollowed: upstream === ref }]
  }))
}

export type BranchPlaces = { hosted: BindingRead['hosted']; branches: ReadonlyMap<string, LocalBranch> }

/** All worktrees of a repository have the same. */
export async function readBranchPlaces(bindings: RepositoryBindings, checkout: Checkout): Promise<BranchPlaces> {
  const [{ hosted }, branches] = await Promise.all([bindings.read(checkout), remember(checkout, 'branch places', () => readBranches(checkout))])
  return { hosted, branches }
}

/** Null: its remote lies at no known host, or nobody is signed in there. */
export function findBranchPlace({ hosted, branches }: BranchPlaces, branch: string): BranchPlace | null {
  const local = branches.get(branch) ?? { tip: '', remote: '', name: branch, isFollowed: false }
  const found = local.remote ? hosted.find(({ remote }) => remote === local.remote) : hosted[0]
  if (!found?.accountId) return null
  const { provider, instance, owner, repo, accountId } = found
  return { context: { provider, instance, accountId, owner, repo }, name: local.name, isFollowed: local.isFollowed, tip: local.tip }
}

/** When the branch was made here, as far as git remembers, in milliseconds. */
export async function readBranchStart(checkout: Checkout, branch: string): Promise<number> {
  const { output } = await tryAskGit(checkout.root, ['log', '--walk-reflogs', '--format=%gd', '--date=unix', `refs/heads/${branch}`, '--'])
  const seconds = Number(/@\{(\d+)\}\s*$/.exec(output)?.[1])
  return seconds ? seconds * 1000 : 0
}

export const repositoryKey = ({ owner, repo }: HostRepository): string => `${owner}/${repo}`.toLowerCase()
