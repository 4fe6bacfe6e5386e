/*
 * Settles which branch, start and upstream the worktree of a pull request gets, and prepares the
 * repository for them. The commits are fetched before anything is decided, since the later steps
 * compare with or point to `headSha`. A result without `start` means that a local branch is
 * already there and is used as it is; one without `upstream` means that the repository of the
 * branch is unknown. Work by strangers is marked with `strangeWork` and `isWithheld`.
 */
import type { PullCheckout } from '../../../src/contract/git-worktrees'
import { originOf, type HostRepository } from '../../../src/contract/source-control'
import { HttpFailure } from '../../http/failure'
import { freeBranchName, readBranches } from '../branches/branches'
import { noteStrangeRemote } from '../branches/strange-work'
import type { Checkout } from '../checkout'
import { credentialVariables, type Credentials } from '../network/remote-credentials'
import { neverAsks, readRemotes } from '../network/remotes'
import { findCommit, listWorktrees } from '../repository'
import { runGit, tryGit } from '../run/run-git'

// The branch of a worktree that begins with a pull request.

const longestFetch = 5 * 60_000
const longestLook = 20_000

const isSame = (one: HostRepository, other: HostRepository) =>
  `${one.owner}/${one.repo}`.toLowerCase() === `${other.owner}/${other.repo}`.toLowerCase()

export async function choosePullSource(credentials: Credentials, checkout: Checkout, pull: PullCheckout) {
  const { root } = checkout
  const { context, number, headSha, head, headRepo } = pull
  const { hosted } = await credentials.bindings.read(checkout)
  const there = hosted.filter(({ instance }) => instance === context.instance)
  const remoteOf = (repository: HostRepository) => there.find((one) => isSame(one, repository))?.remote
  // Without a fitting remote this is undefined, and the fetch goes to the address of the
  // repository itself.
  const home = remoteOf(context) ?? (await findRenamed(credentials, checkout, pull, there[0]?.remote))

  await fetchPull(credentials, checkout, pull, home)
  // A fetch can succeed without bringing this commit, for example after a forced push.
  const start = await findCommit(root, headSha)
  if (!start) throw new HttpFailure(409, `#${number} has other commits by now. Look at them first.`, { code: 'HEAD_MOVED' })

  const { all, branches } = await readBranches(root, { onlyLocal: true })
  // For a branch in the pull request's own repository this is `home`, which also covers a renamed
  // one that `remoteOf` can't find.
  const own = headRepo && (isSame(headRepo, context) ? home : remoteOf(headRepo))
  const isStrange =
    !headRepo ||
    (headRepo.owner.toLowerCase() !== context.owner.toLowerCase() && headRepo.owner !== credentials.accounts.userNameOf(context))
  const describeOrigin = (remote: string | null) => {
    if (!isStrange) return {}
    return { strangeWork: { pull: { context, number }, source: remote ? `refs/remotes/${remote}/${head}` : undefined }, isWithheld: true }
  }
  const user = own && (await listWorktrees(root)).find(({ branch }) => branch === head)
  // Only a branch at the very same commit stands in the way. One that has moved elsewhere is left
  // alone, and the worktree gets a `pr-` name below.
  if (user && branches[head]?.commit === start)
    throw new HttpFailure(409, `The branch "${head}" is checked out in ${user.path}.`, {
      code: 'branch_in_use',
      branch: head,
      folder: user.path,
    })
  if (own && branches[head]?.commit === start) return { branch: head, ...describeOrigin(own), upstream: { remote: own, branch: head } }
  // A fork's "main" is not the one here, and a branch of the same name may hold work of its own.
  const branch = own && !all.includes(head) ? head : freeBranchName(`pr-${number}`, all)
  const remote = own ?? (headRepo && (await addRemote(root, context.instance, pull, headRepo, home)))
  if (!remote) return { branch, start, ...describeOrigin(null) }
  if (!own && isStrange) await noteStrangeRemote(root, remote)
  // The fetch asked for the ref of the pull request and not for the branch, so the remote's branch
  // is set by hand for the upstream to exist.
  await runGit(root, ['update-ref', `refs/remotes/${remote}/${head}`, start])
  return { branch, start, ...describeOrigin(remote), upstream: { remote, branch: head } }
}

/** Hosts keep the commits of a pull request in the repository that it was made to, wherever its branch lies. */
const refOf = ({ context, number }: PullCheckout) =>
  context.provider === 'github' ? `refs/pull/${number}/head` : `refs/merge-requests/${number}/head`

/** The usual remote may still have the name that the repository had before: then the pull request is there, too. */
async function findRenamed(
  credentials: Credentials,
  checkout: Checkout,
  pull: PullCheckout,
  remote: string | undefined,
): Promise<string | undefined> {
  // With no remote, or no credentials to be had for it, there is no look at all.
  const variables = remote && (await credentialVariables(credentials, checkout, remote).catch(() => null))
  if (!variables) return undefined
  const options = { signal: AbortSignal.timeout(longestLook), variables: { ...neverAsks(), ...variables } }
  const { isFine, output } = await tryGit(checkout.root, ['ls-remote', '--', remote, refOf(pull)], options)
  // A line begins with the hash and a tab, so only the whole hash fits. Another repository may
  // well have a pull request of this number, but with another commit.
  return isFine && output.startsWith(`${pull.headSha}\t`) ? remote : undefined
}

async function fetchPull(credentials: Credentials, checkout: Checkout, pull: PullCheckout, remote: string | undefined): Promise<void> {
  const { context, number } = pull
  const variables = remote ? await credentialVariables(credentials, checkout, remote) : await credentials.accounts.gitVariables(context)
  const address = remote ?? `${originOf(context)}/${context.owner}/${context.repo}.git`
  const options = { signal: AbortSignal.timeout(longestFetch), variables: { ...neverAsks(), ...variables } }
  // Leaves the user's FETCH_HEAD and tags as they were. No ref of its own holds the commits yet;
  // the branch or `update-ref` does that later.
  const { isFine, messages } = await tryGit(
    checkout.root,
    ['fetch', '--no-tags', '--no-write-fetch-head', '--', address, refOf(pull)],
    options,
  )
  const words = messages.trim().split('\n').at(-1)
  if (!isFine)
    throw new HttpFailure(502, `The commits of #${number} could not be fetched. ${words}`, { code: 'pull-unfetched', number, words })
}

/** By the same way as the project's own. Only the one branch is ever fetched from there. */
async function addRemote(
  root: string,
  instance: string,
  { head }: PullCheckout,
  { owner, repo }: HostRepository,
  sibling: string | undefined,
): Promise<string> {
  const remotes = await readRemotes(root)
  // An unknown sibling gives an empty text, which doesn't match below and so leads to the way by
  // https.
  const known = remotes.find(({ name }) => name === sibling)?.fetch.displayUrl ?? ''
  // The host may have another name for each account, and a port of its own for ssh.
  const [wayOfSsh] = /^(ssh:\/\/[^/]+\/|[^/:]+@[^/:]+:)/.exec(known) ?? []
  const way = wayOfSsh ?? `${instance.includes('://') ? instance : `https://${instance}`}/`
  const address = `${way}${owner}/${repo}.git`
  // An owner `group/sub` gives `pr-group-sub`. One with nothing left after the trimming of dots
  // and dashes gives `pr-head`.
  const wanted = `pr-${owner.replace(/[^\w.-]+/g, '-').replace(/^[.-]+|[.-]+$/g, '') || 'head'}`
  const taken = remotes.map(({ name }) => name)
  const name = freeBranchName(wanted, taken)
  await runGit(root, ['remote', 'add', '--no-tags', '-t', head, '--', name, address])
  return name
}
