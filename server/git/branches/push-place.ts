import type { BindingRead } from '../../../src/contract/source-control'
import type { Checkout } from '../checkout'
import { remember } from '../remember'
import { findCommit } from '../repository'
import { askGit, tryAskGit } from '../run/run-git'
import { readCreatedFrom } from './created-from'
import { isStrangeRemote, readOriginalPulls } from './strange-work'

// Where a branch is pushed. Buttons, pull requests and new branches all go by this one answer.

export type RemoteBranchName = { remote: string; branch: string }

export type PushPlace = RemoteBranchName & {
  /** Whether the branch here follows that one, nothing of its own, or another one that somebody has chosen. */
  follows: 'place' | 'nothing' | 'other'
  /** The name that it may have been pushed under: the remote has it under neither. */
  formerName?: string
}

type LocalBranch = {
  tip: string
  /** Where git would push it. Empty: git has not been told. */
  remote: string
  /** The name that git has been told for that. */
  pushedAs: string
  followed: RemoteBranchName | null
}

export type LocalBranches = ReadonlyMap<string, LocalBranch>

/** What the user has chosen about the sign-in there is in the mode. */
type Remote = Pick<BindingRead['remotes'][number], 'name' | 'mode'>

const format = ['refname', 'objectname', 'upstream:remotename', 'upstream:remoteref', 'push:remotename', 'push:remoteref']
  .map((field) => `%(${field})`)
  .join('%00')

const branchOf = (ref: string) => (ref.startsWith('refs/heads/') ? ref.slice('refs/heads/'.length) : '')

/** All worktrees of a repository have the same. */
export function readLocalBranches(checkout: Checkout): Promise<LocalBranches> {
  return remember(checkout, 'local branches', async () => {
    const lines = (await askGit(checkout.root, ['for-each-ref', `--format=${format}`, 'refs/heads'])).split('\n').filter(Boolean)
    return new Map(
      lines.map((line) => {
        // A branch of the same repository is followed on the remote ".", which leads nowhere.
        const [ref = '', tip = '', upstreamRemote = '', upstream = '', remote = '', push = ''] = line
          .split('\0')
          .map((field) => (field === '.' ? '' : field))
        const followed = upstreamRemote && branchOf(upstream) ? { remote: upstreamRemote, branch: branchOf(upstream) } : null
        return [branchOf(ref), { tip, remote, pushedAs: branchOf(push), followed }]
      }),
    )
  })
}

/** Null: the user has to choose. */
export function findPushPlace(checkout: Checkout, remotes: readonly Remote[], branch: string): Promise<PushPlace | null> {
  // Lists ask for many branches at once, again and again.
  const question = `push place of ${branch} ${JSON.stringify(remotes.map(({ name, mode }) => [name, mode]))}`
  return remember(checkout, question, () => lookForPlace(checkout, remotes, branch))
}

async function lookForPlace(checkout: Checkout, remotes: readonly Remote[], branch: string): Promise<PushPlace | null> {
  const branches = await readLocalBranches(checkout)
  const { remote: known = '', pushedAs = '', followed: upstream = null } = branches.get(branch) ?? {}
  const isThere = (name: string | undefined) => remotes.some((remote) => remote.name === name)
  const isRenamed = upstream !== null && (await isFormerName(checkout, branch, upstream))
  const followed = upstream && isThere(upstream.remote) ? { ...upstream, ...(isRenamed && { branch }) } : null
  const isItsOwn = followed !== null && (followed.branch === branch || !(await wasBegunFrom(checkout, branch, followed)))
  // Where git has been told no other remote, it names the one of what the branch follows.
  const isTold = isThere(known) && (isItsOwn || known !== upstream?.remote || (await isPushRemoteSet(checkout, branch)))
  const remote = isTold ? known : await findPushedRemote(checkout, remotes, branch)
  if (!remote) return null
  const name = (remote === known && pushedAs) || (isItsOwn && remote === followed.remote ? followed.branch : branch)
  const isFollowed = isItsOwn && remote === followed.remote && name === followed.branch
  if (isFollowed && isRenamed) {
    const isThereAnew = await findCommit(checkout.root, `refs/remotes/${remote}/${name}`)
    return { remote, branch: name, follows: 'nothing', ...(!isThereAnew && { formerName: upstream.branch }) }
  }
  return { remote, branch: name, follows: isFollowed ? 'place' : isItsOwn || (isTold && followed) ? 'other' : 'nothing' }
}

/** That of a new worktree follows one of its own name before it is pushed. Until then agents rename it in terminals. */
async function isFormerName({ root }: Checkout, branch: string, { remote, branch: name }: RemoteBranchName): Promise<boolean> {
  if (name === branch || (await findCommit(root, `refs/remotes/${remote}/${name}`))) return false
  const { output } = await tryAskGit(root, ['log', '--walk-reflogs', '--format=%gs', `refs/heads/${branch}`, '--'])
  return output.includes(`renamed refs/heads/${name} to `)
}

async function isPushRemoteSet({ root }: Checkout, branch: string): Promise<boolean> {
  const isSet = async (name: string) => (await tryAskGit(root, ['config', '--get', name])).isFine
  return (await isSet(`branch.${branch}.pushRemote`)) || isSet('remote.pushDefault')
}

/** Of a branch that follows nothing of its own: where it is already, else where a new one goes. */
async function findPushedRemote(checkout: Checkout, remotes: readonly Remote[], branch: string): Promise<string | undefined> {
  // What others have written goes nowhere by itself once their repository is gone, and nothing new goes to theirs.
  if ((await readOriginalPulls(checkout)).has(branch)) return undefined
  const areStrange = await Promise.all(remotes.map(({ name }) => isStrangeRemote(checkout, name)))
  const own = remotes.filter((_remote, index) => !areStrange[index])
  if (own.length < 2) return own[0]?.name
  const there = await listRemotesWith(checkout, own, branch)
  return there.length > 1 ? chooseRemote(checkout, there) : (there[0]?.name ?? chooseRemote(checkout, own))
}

/** Agents push without telling git to follow that. Their branch is there if what it ends with was the end of the one here, too. */
async function listRemotesWith({ root }: Checkout, remotes: readonly Remote[], branch: string): Promise<Remote[]> {
  const refs = remotes.map(({ name }) => `refs/remotes/${name}/${branch}`)
  if (refs.length === 0) return []
  const tips = (await askGit(root, ['for-each-ref', '--format=%(refname)%00%(objectname)', ...refs]))
    .split('\n')
    .map((line) => line.split('\0'))
  if (!tips.some(([ref = '']) => refs.includes(ref))) return []
  const { output } = await tryAskGit(root, ['log', '--walk-reflogs', '--format=%H', `refs/heads/${branch}`, '--'])
  const held = new Set(output.split('\n'))
  return remotes.filter((_remote, index) => tips.some(([ref, tip = '']) => ref === refs[index] && held.has(tip)))
}

/** The remote for a branch that is new to all of them. */
async function chooseRemote(checkout: Checkout, remotes: readonly Remote[]): Promise<string | undefined> {
  // Whoever works in a fork has the original under this name.
  const isFork = remotes.some(({ name }) => name === 'origin')
  const possible = remotes.filter(({ name, mode }) => mode !== 'anonymous' && !(isFork && name === 'upstream'))
  if (possible.length < 2) return possible[0]?.name
  for (const ref of await listPushedBranches(checkout)) {
    const remote = possible.find(({ name }) => ref.startsWith(`refs/remotes/${name}/`))
    if (remote && (await wasPublishedHere(checkout, ref))) return remote.name
  }
  const signedIn = possible.filter(({ mode }) => mode === 'managed')
  return signedIn.length === 1 ? signedIn[0]!.name : undefined
}

const mostPushes = 100

/** The branches of remotes that somebody has pushed to from here, the last one first. */
function listPushedBranches(checkout: Checkout): Promise<Set<string>> {
  const question = ['log', '--walk-reflogs', '--remotes', '--grep-reflog=^update by push', '--format=%gD', `--max-count=${mostPushes}`]
  return remember(checkout, 'pushed branches', async () => {
    const { output } = await tryAskGit(checkout.root, question)
    return new Set(output.split('\n').map((entry) => entry.replace(/@\{\d+\}$/, '')))
  })
}

/** Whoever has helped with the branch of a colleague has none of their own there. */
async function wasPublishedHere({ root }: Checkout, ref: string): Promise<boolean> {
  const { output } = await tryAskGit(root, ['log', '--walk-reflogs', '--format=%gs', ref, '--'])
  return output.trimEnd().split('\n').at(-1)!.startsWith('update by push')
}

/** Git has a new branch follow the one on a remote that it was begun from. Its commits don't belong there. */
export async function wasBegunFrom(checkout: Checkout, branch: string, { remote, branch: name }: RemoteBranchName): Promise<boolean> {
  const branches = await readLocalBranches(checkout)
  const follows = (other: string) => {
    const { followed } = branches.get(other) ?? {}
    return followed?.remote === remote && followed.branch === name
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
