import {
  findUsualRepository,
  type BindingRead,
  type HostRepository,
  type SourceControlInstance,
} from '../../../src/contract/source-control'
import type { BranchPlace } from '../../../src/contract/trackers'
import { readCreatedFrom } from '../../git/branches/created-from'
import type { Checkout } from '../../git/checkout'
import { remember } from '../../git/remember'
import { askGit, tryAskGit } from '../../git/run/run-git'
import type { RepositoryBindings } from '../bindings'

/** `isFollowed`: the branch here follows the one there. */
export type LocalBranchPlace = BranchPlace & { isFollowed: boolean; tip: string }

type FollowedBranch = { remote: string; name: string }

type LocalBranch = {
  tip: string
  /** Where it is pushed. Empty: git has not been told. */
  remote: string
  /** The name that git has been told for that. */
  pushedAs: string
  followed: FollowedBranch | null
}

const format = ['refname', 'objectname', 'upstream:remotename', 'upstream:remoteref', 'push:remotename', 'push:remoteref']
  .map((field) => `%(${field})`)
  .join('%00')

const branchOf = (ref: string) => (ref.startsWith('refs/heads/') ? ref.slice('refs/heads/'.length) : '')

async function readBranches(checkout: Checkout): Promise<Map<string, LocalBranch>> {
  const lines = (await askGit(checkout.root, ['for-each-ref', `--format=${format}`, 'refs/heads'])).split('\n').filter(Boolean)
  return new Map(
    lines.map((line) => {
      // A branch of the same repository is followed on the remote ".", which leads nowhere.
      const [ref = '', tip = '', upstreamRemote = '', upstream = '', pushRemote = '', push = ''] = line
        .split('\0')
        .map((field) => (field === '.' ? '' : field))
      const followed = upstreamRemote && branchOf(upstream) ? { remote: upstreamRemote, name: branchOf(upstream) } : null
      return [branchOf(ref), { tip, remote: pushRemote || upstreamRemote, pushedAs: branchOf(push), followed }]
    }),
  )
}

export type BranchPlaces = { hosted: BindingRead['hosted']; branches: ReadonlyMap<string, LocalBranch> }

/** All worktrees of a repository have the same. */
export async function readBranchPlaces(bindings: RepositoryBindings, checkout: Checkout): Promise<BranchPlaces> {
  const [{ hosted }, branches] = await Promise.all([
    bindings.read(checkout),
    remember(checkout, 'branch places', () => readBranches(checkout)),
  ])
  return { hosted, branches }
}

/** Without a place it answers the host at which nobody is signed in; null: its remote lies at no known host. */
export async function findBranchPlace(
  checkout: Checkout,
  { hosted, branches }: BranchPlaces,
  branch: string,
): Promise<{ place: LocalBranchPlace } | { place: null; host: SourceControlInstance | null }> {
  const { tip = '', remote = '', pushedAs = '', followed = null } = branches.get(branch) ?? {}
  const found = remote ? hosted.find((one) => one.remote === remote) : findUsualRepository(hosted)
  if (!found) return { place: null, host: null }
  const { provider, instance, owner, repo, accountId } = found
  if (accountId === null) return { place: null, host: { provider, instance } }
  const isItsOwn = followed?.remote === remote && (followed.name === branch || !(await wasBegunFrom(checkout, branches, branch, followed)))
  const name = pushedAs || (isItsOwn ? followed.name : branch)
  return {
    place: {
      context: { provider, instance, accountId, owner, repo },
      remote: found.remote,
      name,
      isFollowed: isItsOwn && name === followed.name,
      tip,
    },
  }
}

/** Git has a new branch follow the one on a remote that it was begun from. Its commits don't belong there. */
async function wasBegunFrom(
  checkout: Checkout,
  branches: BranchPlaces['branches'],
  branch: string,
  { remote, name }: FollowedBranch,
): Promise<boolean> {
  const follows = (other: string) => {
    const { followed } = branches.get(other) ?? {}
    return followed?.remote === remote && followed.name === name
  }
  const isIt = (start: string) =>
    start.replace(/^(refs\/)?remotes\//, '') === `${remote}/${name}` || follows(start.replace(/^refs\/heads\//, ''))
  const [chosen, { from }] = await remember(checkout, `beginning of ${branch}`, () => {
    return Promise.all([readCreatedFrom(checkout.root, branch), readBeginning(checkout, branch)])
  })
  if (chosen && isIt(chosen)) return true
  // Begun from a commit alone, it follows what somebody has chosen. From "HEAD" git may have passed on what the branch there followed.
  return isIt(from) || (!/^[\da-f]{40,}$/.test(from) && follows(name))
}

/** When the branch was made here, in milliseconds, and from what, as far as git remembers. */
export async function readBeginning(checkout: Checkout, branch: string): Promise<{ at: number; from: string }> {
  const { output } = await tryAskGit(checkout.root, [
    'log',
    '--walk-reflogs',
    '--format=%gd %gs',
    '--date=unix',
    `refs/heads/${branch}`,
    '--',
  ])
  const [, seconds, words = ''] = /@\{(\d+)\}(.*)$/.exec(output.trimEnd()) ?? []
  return { at: Number(seconds ?? 0) * 1000, from: /^ branch: Created from (.+)$/.exec(words)?.[1] ?? '' }
}

export const repositoryKey = ({ owner, repo }: HostRepository): string => `${owner}/${repo}`.toLowerCase()
