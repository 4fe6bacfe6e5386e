/*
 * Turns a request for a worktree into the branch that it gets, the commit where that begins and
 * the remote branch that it follows. Requests for a pull go elsewhere at once. Otherwise a start
 * on a remote is fetched first, then resolved to a commit and checked for a stranger's work. A new
 * branch gets a free name; an existing one is used as it is, made from the remote one, or moved to
 * a backup beforehand. A failed fetch doesn't end this: it is reported in the result, and the last
 * known commit serves.
 */
import type { CreatedWorktree } from '../../../src/contract/git'
import type { CreateWorktreeRequest } from '../../../src/contract/git-worktrees'
import { HttpFailure } from '../../http/failure'
import { freeBranchName, readBranches, requireBranchName } from '../branches/branches'
import { findPushPlace } from '../branches/push-place'
import { findStrangeWork, isAllowed, type StrangeWork } from '../branches/strange-work'
import type { Checkout } from '../checkout'
import { credentialVariables, type Credentials } from '../network/remote-credentials'
import { listRemoteNames, neverAsks } from '../network/remotes'
import { findCommit, listWorktrees } from '../repository'
import { askGit, remoteFailureOf, runGit, tryGit } from '../run/run-git'
import { choosePullSource } from './pull-source'

// Which branch a new worktree gets, and where that begins.

type WorktreeSource = Pick<CreatedWorktree, 'branch' | 'sourceFetchFailed' | 'sourceFetchReason' | 'branchBackup'> & {
  /** Where the branch is to be made; missing when it is there already. */
  start?: string
  /** The branch that was chosen for that. */
  createdFrom?: string
  /**
   * For a new branch the place it would be pushed to, for an existing one the remote branch it was
   * chosen from.
   */
  upstream?: RemoteBranch
  /** Somebody has written it who may change nothing in the repository itself. */
  strangeWork?: StrangeWork
  /** What that would start on this machine waits for the user's word. */
  isWithheld?: boolean
}

type RemoteBranch = { remote: string; branch: string }

/** In milliseconds. Without the news a worktree begins at what is known: nobody waits long for a remote that doesn't say a word. */
const longestFetch = 60_000
/**
 * Each message begins this anew: a fetch that reports every 9 seconds goes on until the 60 seconds
 * are over.
 */
const longestSilence = 10_000

export async function chooseSource(credentials: Credentials, checkout: Checkout, request: CreateWorktreeRequest): Promise<WorktreeSource> {
  if (request.pull) return choosePullSource(credentials, checkout, request.pull)
  const { root } = checkout
  const named = request.mode === 'new' ? request.startRef || 'HEAD' : await requireBranchName(root, request.existingBranch)
  const remoteBranch = await findRemoteBranch(root, named)
  // This has to come before `findCommit`, which reads the ref that the fetch moves.
  const fetched = remoteBranch ? await fetchBranch(credentials, checkout, remoteBranch) : {}
  // `remotes/origin/main` becomes `refs/remotes/origin/main`. An existing `main` becomes
  // `refs/heads/main`, so that a tag of that name isn't taken for it. The start of a new branch
  // stays as given and may be any revision, such as a commit.
  const place = remoteBranch ? `refs/${named}` : request.mode === 'new' ? named : `refs/heads/${named}`
  const start = await findCommit(root, place)
  if (!start) {
    const sentence = named === 'HEAD' ? 'The repository has no commit yet to begin a worktree from.' : `The repository has no "${named}".`
    throw new HttpFailure(404, sentence, { code: named === 'HEAD' ? 'no-commit' : 'REF_NOT_FOUND' })
  }
  const strangeWork = (await findStrangeWork(root, place)) ?? undefined
  const isWithheld = strangeWork && !(await isAllowed(root, strangeWork, start))
  const found = { ...fetched, strangeWork, isWithheld }
  const { all, branches, current } = await readBranches(root, { onlyLocal: true })

  if (request.mode === 'new') {
    const free = freeBranchName(await requireBranchName(root, request.branchName || request.worktreeName), all)
    const { setUpstream, upstreamBranch } = request
    // This `place` is where the new branch would be pushed, not the ref of the start above.
    const place = await findPushPlace(checkout, (await credentials.bindings.read(checkout)).remotes, free)
    // Under the name of a branch that is there it would be synced with somebody else's work.
    const branch = place ? freeBranchName(free, [...all, ...(await listBranchesOf(root, place.remote))]) : free
    // A branch that had to take another name must not follow the one that has its name.
    const followed = !upstreamBranch || upstreamBranch === request.branchName ? branch : await requireBranchName(root, upstreamBranch)
    // `refs/heads/main` is looked up as `main`. A start that is no known branch, such as a commit,
    // leaves the answer to the request's own `createdFrom`.
    const from = named === 'HEAD' ? current : named.replace(/^refs\/heads\//, '')
    const createdFrom = remoteBranch || all.includes(from) ? from : request.createdFrom
    return { ...found, branch, start, createdFrom, upstream: setUpstream && place ? { remote: place.remote, branch: followed } : undefined }
  }

  // For `remotes/origin/topic` the local branch is `topic`.
  const branch = await requireBranchName(root, remoteBranch?.branch ?? named)
  // Git doesn't let two worktrees have one branch checked out. Asked before the move below, this
  // also keeps a branch from being renamed under a checkout that uses it.
  const user = (await listWorktrees(root)).find((worktree) => worktree.branch === branch)
  if (user)
    throw new HttpFailure(409, `The branch "${branch}" is checked out in ${user.path}.`, {
      code: 'branch_in_use',
      branch,
      folder: user.path,
    })
  const source = { ...found, branch, upstream: remoteBranch ?? undefined }
  // With `start` the branch is still to be made; the return after this one goes without, since it
  // is there at the right commit.
  if (!all.includes(branch)) return { ...source, start }
  if (branches[branch]?.commit === start) return source
  // If the local `topic` is at another commit than `origin/topic`, it becomes `topic-backup`, and
  // `topic` is made anew at `start`. Commits that only the local one had stay reachable.
  const branchBackup = freeBranchName(`${branch}-backup`, all)
  await runGit(root, ['branch', '--move', branch, branchBackup])
  return { ...source, start, branchBackup }
}

async function listBranchesOf(root: string, remote: string): Promise<string[]> {
  const place = `refs/remotes/${remote}/`
  // Without any such refs this is a list of one empty string, which is no branch's name.
  return (await askGit(root, ['for-each-ref', '--format=%(refname)', place])).split('\n').map((ref) => ref.slice(place.length))
}

export async function findRemoteBranch(root: string, name: string): Promise<RemoteBranch | null> {
  if (!name.startsWith('remotes/')) return null
  // Names of remotes may contain slashes, so the known ones are tried: with a remote `team/a`,
  // `remotes/team/a/fix` gives the branch `fix`.
  const remote = (await listRemoteNames(root)).find((candidate) => name.startsWith(`remotes/${candidate}/`))
  return remote ? { remote, branch: await requireBranchName(root, name.slice(`remotes/${remote}/`.length)) } : null
}

async function fetchBranch(
  credentials: Credentials,
  checkout: Checkout,
  { remote, branch }: RemoteBranch,
): Promise<Partial<WorktreeSource>> {
  // The `+` lets the ref follow a branch whose history was rewritten. `--progress` has git report
  // although no terminal is attached, and those reports hold off the limit on silence.
  const args = ['fetch', '--progress', '--no-tags', '--', remote, `+refs/heads/${branch}:refs/remotes/${remote}/${branch}`]
  const variables = await credentialVariables(credentials, checkout, remote).catch(() => null)
  if (!variables) return { sourceFetchFailed: true, sourceFetchReason: 'access' }
  const silence = new AbortController()
  const timer = setTimeout(() => silence.abort(), longestSilence)
  const { isFine, messages } = await tryGit(checkout.root, args, {
    signal: AbortSignal.any([silence.signal, AbortSignal.timeout(longestFetch)]),
    onMessage: () => void timer.refresh(),
    variables: { ...neverAsks(), ...variables },
  }).finally(() => clearTimeout(timer))
  return isFine ? {} : { sourceFetchFailed: true, sourceFetchReason: remoteFailureOf(messages) ?? 'network' }
}
