import { hasUncommittedChanges } from '../../../src/contract/git'
import type { RemoteBranch, Transfer, TransferErrorCode, TransferTarget } from '../../../src/contract/git-network'
import { pause } from '../../../src/lib/pause'
import { HttpFailure } from '../../http/failure'
import type { RunOptions, RunResult } from '../../processes/run-program'
import { findUnfinishedWork, readStatus } from '../changes/status'
import type { Checkout } from '../checkout'
import { abortOperation, findUnmergedFiles, incomingMerge, incomingRebase, requireNoUnfinishedWork, tryMerging } from '../history/merging'
import { findCommit, readCurrentBranch } from '../repository'
import { changeCheckout, gitFailure, tryChange } from '../run/change-checkout'
import { refuseHarmful, refuseOverwriting } from '../run/overwriting'
import { askGit, changedHost, describeMessages, remoteFailureOf, tryAskGit, tryGit } from '../run/run-git'
import { findPullParts } from '../worktrees/unseen-programs'
import { bringLargeFiles, hydrate, updateSubmodules } from './hydrate'
import { lacksLargeFiles } from './parts'
import { readProgress } from './read-progress'
import { credentialVariables, type Credentials } from './remote-credentials'
import { followRemote, neverAsks } from './remotes'

export type TransferEnd = Pick<Transfer, 'state' | 'error'>

type TransferWatch = {
  /** Ends what talks to the remote, and the hooks of a merge. */
  signal: AbortSignal
  onProgress(progress: Transfer['progress']): void
  onStep(step: 'fetch' | 'pull' | 'push'): Promise<void>
  onStart(process: number): void
}

class TransferStop extends HttpFailure {
  constructor(readonly end: TransferEnd) {
    super(409, end.error?.message ?? '', { code: end.error?.code })
  }
}

function failure(code: TransferErrorCode, message: string, remoteCommit?: string): TransferStop {
  return new TransferStop({ state: 'failed', error: { code, message, ...(remoteCommit && { remoteCommit }) } })
}

type Task = { credentials: Credentials; checkout: Checkout; watch: TransferWatch }

export async function transfer(
  credentials: Credentials,
  checkout: Checkout,
  target: TransferTarget,
  watch: TransferWatch,
): Promise<TransferEnd> {
  const task = { credentials, checkout, watch }
  try {
    if (target.operation === 'fetch') await fetchAll(task, target.from.remote)
    else if (target.operation === 'push') await push(task, target)
    else if (target.operation === 'delete') await deleteBranch(task, target)
    else if (target.operation === 'hydrate') await fetchMissingParts(task, target.from.remote)
    else {
      // Whoever has left some out, as in a clone without them, doesn't want all of them now.
      const hasLeftOut = await lacksLargeFiles(checkout.root)
      await pull(task, target)
      try {
        if (target.operation === 'sync') await pushMerged(task, target)
      } finally {
        // The commits are here, whatever becomes of these. The window shows those that stay behind.
        await updateSubmodules(credentials, checkout, detailsOf(watch)).catch(() => [])
        if (!hasLeftOut) await bringLargeFiles(credentials, checkout, detailsOf(watch)).catch(() => {})
      }
    }
    return { state: 'succeeded' }
  } catch (error) {
    return endOf(error)
  }
}

const codes = new Map<unknown, TransferErrorCode>([
  ['uncommitted-changes', 'UNCOMMITTED_CHANGES'],
  ['no-identity', 'NO_IDENTITY'],
  ['AUTHENTICATION_REQUIRED', 'AUTHENTICATION_REQUIRED'],
])

function endOf(error: unknown): TransferEnd {
  if (error instanceof TransferStop) return error.end
  const code = error instanceof HttpFailure ? error.fields.code : undefined
  return failure(codes.get(code) ?? 'FAILED', (error as Error).message).end
}

// ---- down

async function fetchAll(task: Task, remote: string): Promise<void> {
  const result = await fetchFrom(task, remote)
  if (!result.isFine) throw refusal(task, result)
}

const mostTries = 4

async function fetchFrom(task: Task, remote: string, ...specs: string[]): Promise<RunResult> {
  for (let tries = 1; ; tries += 1) {
    const result = await talk(task, remote, ['fetch', '--progress', '--no-recurse-submodules', '--', remote, ...specs])
    // Another worktree, or a terminal, has just noted the same news: all share the branches of the remote.
    const isCrossed = /cannot lock ref|unable to update local ref/.test(result.messages)
    if (result.isFine || !isCrossed || tries === mostTries || task.watch.signal.aborted) return result
    await pause(100 * tries * Math.random())
  }
}

type BranchName = Pick<RemoteBranch, 'remote' | 'branch'>
const isSamePlace = (one: BranchName, other: BranchName) => one.remote === other.remote && one.branch === other.branch
const trackingRef = ({ remote, branch }: BranchName) => `refs/remotes/${remote}/${branch}`
const fetchSpec = (from: RemoteBranch) => `+refs/heads/${from.branch}:${trackingRef(from)}`

type PullTarget = Extract<TransferTarget, { operation: 'pull' | 'sync' }>

async function pull(task: Task, target: PullTarget): Promise<void> {
  const {
    checkout: { root },
    watch,
  } = task
  const { from } = target
  const result = await fetchFrom(task, from.remote, fetchSpec(from))
  if (/couldn't find remote ref/.test(result.messages)) {
    // Else the window would go on offering to sync with it.
    await tryGit(root, ['update-ref', '-d', trackingRef(from)])
    throw failure('BRANCH_GONE', `${from.remote} has no branch "${from.branch}" any more.`)
  }
  if (!result.isFine) throw refusal(task, result)
  await watch.onStep('fetch')
  await changeCheckout(task.checkout, () => integrate(task, target))
}

async function integrate({ checkout, watch }: Task, target: PullTarget): Promise<void> {
  const { branch, from } = target
  if (watch.signal.aborted) throw new TransferStop(cancelled)
  const { root, ownData } = checkout
  const { onStart } = watch
  const ref = trackingRef(from)
  if ((await readCurrentBranch(root)) !== branch)
    throw failure('FAILED', `"${branch}" is not checked out here any more. Nothing was merged.`)
  const isBegun = (await findCommit(root, 'HEAD')) !== null
  const count = async (range: string, ...more: string[]) =>
    isBegun ? Number(await askGit(root, ['rev-list', '--count', ...more, range])) : 0
  const hasNews = !isBegun || (await count(`HEAD..${ref}`)) > 0
  if (hasNews) requireNoUnfinishedWork(checkout)
  // Before anything else is told: the ways around that would bring them back, and so would a push without any news.
  const hasOwn = await refuseToBringBack(root, branch, from)
  if (!hasNews) return
  // What the window knew of the remote when it offered this may be long out of date.
  if (hasUncommittedChanges(await readStatus(checkout)))
    throw failure('UNCOMMITTED_CHANGES', 'Some of your changes are not committed. Nothing was merged.')
  if (isBegun && (await findPullParts(root, ref))) {
    throw failure(
      'PROGRAMS_UNSEEN',
      `${from.remote}/${from.branch} brings files that can start programs on this machine. Nothing was merged.`,
    )
  }
  await refuseHarmful(root, incomingMerge(ref))

  const isRebased = target.operation === 'pull' || (isSamePlace(from, target.to) && (await prefersRebase(root, branch)))
  const isStraight = isRebased && hasOwn && (await count(`${ref}..HEAD`, '--merges')) === 0
  // A rebase takes one commit after the other, so it writes more than a merge: also over ignored files that were tracked once.
  const isHarmless = () =>
    refuseOverwriting(root, incomingRebase(ref)).then(
      () => true,
      () => false,
    )
  if (isStraight && (await isHarmless())) {
    // It can't be stopped: what somebody writes meanwhile may be in the way of going back. Nor is git to put that away.
    const rebased = await tryChange(root, ['rebase', '--quiet', '--no-autostash', ref], { onStart })
    if (rebased.isFine) return watch.onStep('pull')
    if (findUnfinishedWork(ownData) !== 'rebase') throw gitFailure(rebased)
    await abortOperation(checkout, 'rebase')
  }
  const message = `Merge remote-tracking branch '${from.remote}/${from.branch}'`
  await refuseOverwriting(root, incomingMerge(ref))
  const merged = await tryMerging(checkout, ['merge', '--quiet', '--ff', '--no-edit', '-m', message, ref], watch.signal, { onStart })
  if (merged.isFine) return watch.onStep('pull')
  if (findUnfinishedWork(ownData) === 'merge' && (await findUnmergedFiles(root)).length > 0) throw new TransferStop(conflicted(from))
  throw watch.signal.aborted ? new TransferStop(cancelled) : gitFailure(merged)
}

/** What git itself would do with `git pull`. */
async function prefersRebase(root: string, branch: string): Promise<boolean> {
  const read = (name: string) => tryAskGit(root, ['config', '--get', name])
  const own = await read(`branch.${branch}.rebase`)
  const { isFine, output } = own.isFine ? own : await read('pull.rebase')
  return isFine && !/^(false|no|off|0)$/i.test(output.trim())
}

function conflicted({ remote, branch }: RemoteBranch): TransferEnd {
  const message = `Merging ${remote}/${branch} stopped on conflicts. Resolve them, then commit the merge.`
  return { state: 'conflicted', error: { code: 'CONFLICT', message } }
}

/** For whatever merges a remote branch into the one of the same work. Answers whether that has commits of its own. */
export async function refuseToBringBack(root: string, branch: string, from: BranchName): Promise<boolean> {
  const hasOwn = (await listLines(root, 'rev-list', '--max-count=1', `refs/heads/${branch}`, `^${trackingRef(from)}`)).length > 0
  if (hasOwn) await refuseFormer(root, branch, from)
  return hasOwn
}

/** After a rebase or an amended commit, merging would bring the former commits back, and publish all of them twice. */
async function refuseFormer(root: string, branch: string, remote: BranchName): Promise<void> {
  const [last, ...others] = await listLines(root, 'rev-list', trackingRef(remote), `^refs/heads/${branch}`)
  const [here, there] = [await listStands(root, `refs/heads/${branch}`), await listStands(root, trackingRef(remote))]
  const isFormer = async (commit: string) => {
    if (!here.some((stand) => stand.commit === commit)) return false
    const arrival = there.findLast((stand) => stand.commit === commit)
    if (!arrival) return commit === last || commit === here.at(-1)!.commit
    // Git notes a push at its end: it may have been amended meanwhile.
    if (arrival.isPushed) return true
    // What had left this branch for another one by then has come to the remote from there.
    const since = here.filter((_, index) => index === 0 || here[index - 1]!.since >= arrival.since)
    return (await listLines(root, 'rev-list', '--max-count=1', commit, ...since.map((stand) => `^${stand.commit}`))).length === 0
  }
  const place = `${remote.remote}/${remote.branch}`
  if (last && (await isFormer(last)))
    throw failure('REWRITTEN', `${place} has only what "${branch}" was before it was rebased, amended or reset.`, last)
  for (const commit of others) {
    if (await isFormer(commit))
      throw failure('BUILT_UPON', `${place} has newer commits on top of what "${branch}" was before it was rebased, amended or reset.`)
  }
  // Somebody else may have done that there. Git remembers what the remote once had.
  const fork = await tryAskGit(root, ['merge-base', '--fork-point', trackingRef(remote), `refs/heads/${branch}`])
  const isStillThere =
    !fork.isFine || (await tryAskGit(root, ['merge-base', '--is-ancestor', fork.output.trim(), trackingRef(remote)])).isFine
  if (isStillThere) return
  const rest = last ? undefined : ((await findCommit(root, trackingRef(remote))) ?? undefined)
  throw failure('REPLACED', `Somebody has taken commits off ${place} that "${branch}" still has.`, rest)
}

async function listLines(root: string, ...args: string[]): Promise<string[]> {
  return (await tryAskGit(root, [...args, '--'])).output.split('\n').filter(Boolean)
}

const pushNote = 'update by push'

/** The commits at which a branch has stood, the latest first, since which second, and whether a push from here brought it there. */
async function listStands(root: string, ref: string): Promise<{ commit: string; since: number; isPushed: boolean }[]> {
  const lines = await listLines(root, 'log', '--walk-reflogs', '--date=unix', '--format=%H %gd %gs', ref)
  return lines.map((line) => ({
    commit: line.split(' ', 1)[0]!,
    since: Number(/@\{(\d+)\}/.exec(line)?.[1]),
    isPushed: line.endsWith(` ${pushNote}`),
  }))
}

async function fetchMissingParts({ credentials, checkout, watch }: Task, remote: string): Promise<void> {
  const failed = await hydrate(credentials, checkout, remote, detailsOf(watch))
  if (watch.signal.aborted) throw new TransferStop(cancelled)
  if (failed) throw refusal({ watch }, failed)
}

// ---- up

type Push = { branch: string; commit: string; to: RemoteBranch; configureUpstream?: true; forceWithLease?: string }

async function pushMerged(task: Task, { branch, from, to }: Extract<TransferTarget, { operation: 'sync' }>): Promise<void> {
  const { root } = task.checkout
  const commit = await findCommit(root, `refs/heads/${branch}`)
  if (!commit) throw failure('FAILED', `There is no branch "${branch}" any more.`)
  const isThere = isSamePlace(from, to) && commit === (await findCommit(root, trackingRef(to)))
  if (!isThere) await push(task, { branch, commit, to })
}

async function push(task: Task, { branch, commit, to, configureUpstream, forceWithLease }: Push): Promise<void> {
  const { root } = task.checkout
  const destination = `refs/heads/${to.branch}`
  // What was committed since the click stays here. Hooks look at the name, so it is used as long as it says the same.
  const source = (await findCommit(root, `refs/heads/${branch}`)) === commit ? `refs/heads/${branch}` : commit
  const send = (expected?: string | null) => {
    const lease = expected ? [`--force-with-lease=${destination}:${expected}`] : []
    const options = ['--progress', '--porcelain', ...lease]
    return talk(task, to.remote, ['-c', 'advice.pushUpdateRejected=false', 'push', ...options, '--', to.remote, `${source}:${destination}`])
  }
  const missingHere = () => failure('REJECTED', `${to.remote}/${to.branch} has commits that are missing here.`)
  // Git itself would bring back what somebody has taken off there.
  const known = forceWithLease ? null : await findCommit(root, trackingRef(to))
  const isOnTop = known !== null && (await holds(root, commit, known))
  if (isOnTop) await refuseFormer(root, branch, to)
  let result = await send(forceWithLease ?? (isOnTop ? known : null))
  // It has something else by now, or can't be told what it should have.
  if (isOnTop && !result.isFine && /\(stale info\)|force-with-lease/.test(result.output + result.messages)) {
    await fetchFrom(task, to.remote, fetchSpec(to))
    await refuseFormer(root, branch, to)
    if (!(await holds(root, commit, trackingRef(to)))) throw missingHere()
    result = await send()
  }
  const reason = /^!\t[^\t]*\t(.*)$/m.exec(result.output)?.[1] ?? ''
  if (!result.isFine && !(await hasArrivedAnyway(task, result, to, commit))) {
    if (/non-fast-forward|fetch first/.test(reason)) {
      await fetchFrom(task, to.remote, fetchSpec(to))
      await refuseFormer(root, branch, to)
    }
    if (/\[rejected\]/.test(reason)) throw missingHere()
    throw refusal(task, result, reason)
  }
  if (configureUpstream) await followRemote(root, branch, to)
  if (!/^=\t/m.test(result.output)) await task.watch.onStep('push')
}

async function deleteBranch(task: Task, { to, commit }: Extract<TransferTarget, { operation: 'delete' }>): Promise<void> {
  const place = `refs/heads/${to.branch}`
  const result = await talk(task, to.remote, ['push', '--porcelain', `--force-with-lease=${place}:${commit}`, '--', to.remote, `:${place}`])
  if (result.isFine) return
  const tip = await readRemoteTip(task, to)
  if (tip === undefined || tip === commit) throw refusal(task, result, /^!\t[^\t]*\t(.*)$/m.exec(result.output)?.[1])
  if (tip !== null) throw failure('FAILED', `${to.remote}/${to.branch} has other commits by now.`)
  // Somebody else has deleted it, or the answer got lost.
  await tryGit(task.checkout.root, ['update-ref', '-d', trackingRef(to)])
}

/** When a push is cut off after it has begun to send, only the remote can tell whether it took the commits. */
async function hasArrivedAnyway(place: Place, { messages, output }: RunResult, to: RemoteBranch, commit: string): Promise<boolean> {
  const hasSent = /Writing objects|^Total \d/m.test(messages)
  if (!hasSent || /^!\t.*\[(remote )?rejected\]/m.test(output)) return false
  const isThere = await hasArrived(place, to, commit)
  if (isThere === undefined) throw new TransferStop(unknownOutcome)
  return isThere
}

/** Where to ask, and as whom. */
type Place = Pick<Task, 'credentials' | 'checkout'>

const longestLook = 20_000

/** Null: there is no such branch. Undefined: the remote can't be asked. */
async function readRemoteTip({ credentials, checkout }: Place, { remote, branch }: RemoteBranch): Promise<string | null | undefined> {
  const variables = await credentialVariables(credentials, checkout, remote).catch(() => null)
  if (!variables) return undefined
  const options = { variables: { ...neverAsks(), ...variables }, signal: AbortSignal.timeout(longestLook) }
  const { isFine, output } = await tryGit(checkout.root, ['ls-remote', '--', remote, `refs/heads/${branch}`], options)
  return isFine ? output.split('\t')[0] || null : undefined
}

async function hasArrived(place: Place, to: RemoteBranch, commit: string): Promise<boolean | undefined> {
  const { root } = place.checkout
  const tip = await readRemoteTip(place, to)
  if (tip === undefined) return undefined
  const isThere = tip === commit || (tip !== null && (await tryAskGit(root, ['merge-base', '--is-ancestor', commit, tip])).isFine)
  // Git notes what it pushed only when it has seen the end of it.
  if (isThere) await tryGit(root, ['update-ref', '-m', pushNote, trackingRef(to), tip!])
  return isThere
}

// ---- talking

function detailsOf({ signal, onStart, onProgress }: TransferWatch): Pick<RunOptions, 'signal' | 'onStart' | 'onMessage'> {
  return { signal, onStart, onMessage: (text) => readProgress(text).forEach(onProgress) }
}

async function talk({ credentials, checkout, watch }: Task, remote: string, args: string[]): Promise<RunResult> {
  return tryGit(checkout.root, args, {
    ...detailsOf(watch),
    variables: { ...neverAsks(), ...(await credentialVariables(credentials, checkout, remote)) },
  })
}

export const unknownOutcome: TransferEnd = {
  state: 'outcome-unknown',
  error: {
    code: 'INTERRUPTED',
    message: 'It was cut off, and the remote can’t be asked what has become of it. Trying again does no harm.',
  },
}

export const cancelled: TransferEnd = { state: 'cancelled', error: { code: 'INTERRUPTED', message: 'It was cancelled.' } }

/** Somebody may stand in between: what says so comes first. */
const signs: readonly (readonly [TransferErrorCode, RegExp])[] = [
  ['CHANGED_HOST', changedHost],
  ['UNKNOWN_HOST', /Host key verification failed/],
  ['UNTRUSTED_SERVER', /certificate verif|certificate problem|self.signed certificate|SEC_E_UNTRUSTED_ROOT/i],
]

function refusal({ watch }: Pick<Task, 'watch'>, { messages }: Pick<RunResult, 'messages'>, reason = ''): TransferStop {
  if (watch.signal.aborted) return new TransferStop(cancelled)
  const kind = remoteFailureOf(messages)
  const sign = signs.find(([, words]) => words.test(messages))
  const code = sign ? sign[0] : kind === 'access' ? 'AUTHENTICATION_REQUIRED' : kind === 'network' ? 'UNREACHABLE' : 'FAILED'
  return failure(code, [describeMessages(messages), reason].filter(Boolean).join('\n') || 'Git was stopped.')
}

// ---- after the server was stopped in the middle

const interrupted = failure(
  'INTERRUPTED',
  'The server was stopped before this had finished. Start it again: it goes on where it was cut off.',
).end

const holds = async (root: string, branch: string, commit: string) =>
  (await tryAskGit(root, ['merge-base', '--is-ancestor', commit, branch])).isFine

/** These say that the branch lacks commits of the remote. A push inside a sync fails of others, too. */
const codesOfMerges: readonly (TransferErrorCode | undefined)[] = [
  'UNCOMMITTED_CHANGES',
  'NO_IDENTITY',
  'PROGRAMS_UNSEEN',
  'REJECTED',
  'REWRITTEN',
  'BUILT_UPON',
  'REPLACED',
]

/** Whether somebody has brought the commits in since, as in a terminal. The remote isn't asked. */
export async function isMended({ root }: Checkout, { target, completedSteps, error }: Transfer): Promise<boolean> {
  if ((target.operation !== 'pull' && target.operation !== 'sync') || !completedSteps.includes('fetch')) return false
  const [branch, from] = [`refs/heads/${target.branch}`, trackingRef(target.from)]
  if (!(await holds(root, branch, from))) return false
  // What was taken off there may be all that differs.
  const isRefused = (place: BranchName) =>
    refuseToBringBack(root, target.branch, place).then(
      () => false,
      () => true,
    )
  const places = target.operation === 'sync' ? [target.from, target.to] : [target.from]
  if (error?.code === 'REPLACED' && (await Promise.all(places.map(isRefused))).includes(true)) return false
  if (target.operation === 'pull') return true
  // Where both are one place, nothing was left to push.
  if (isSamePlace(target.from, target.to) && (await holds(root, from, branch))) return true
  return codesOfMerges.includes(error?.code) && holds(root, branch, trackingRef(target.to))
}

/** Looks at what stands, here and at the remote. */
export async function findOutcome(place: Place, target: TransferTarget, completedSteps: readonly string[]): Promise<TransferEnd> {
  const { root, ownData } = place.checkout
  if (target.operation === 'fetch' || target.operation === 'hydrate') return interrupted
  if (target.operation === 'push') return outcomeOfPush(place, target)
  if (target.operation === 'delete') {
    const tip = await readRemoteTip(place, target.to)
    return tip === null ? { state: 'succeeded' } : tip === undefined ? unknownOutcome : interrupted
  }
  if (!completedSteps.includes('fetch')) return interrupted
  const unfinished = findUnfinishedWork(ownData)
  if (unfinished === 'merge' && (await findUnmergedFiles(root)).length > 0) return conflicted(target.from)
  if (unfinished) return failure('INTERRUPTED', `The server was stopped in the middle of a ${unfinished}. Go on with it, or abort it.`).end
  if (!(await holds(root, `refs/heads/${target.branch}`, trackingRef(target.from)))) return interrupted
  if (target.operation === 'pull') return { state: 'succeeded' }
  const commit = await findCommit(root, `refs/heads/${target.branch}`)
  return commit ? outcomeOfPush(place, { ...target, commit }) : interrupted
}

async function outcomeOfPush(place: Place, { branch, commit, to, configureUpstream }: Push): Promise<TransferEnd> {
  const isThere = await hasArrived(place, to, commit)
  if (isThere === undefined) return unknownOutcome
  if (!isThere) return interrupted
  if (configureUpstream) await followRemote(place.checkout.root, branch, to)
  return { state: 'succeeded' }
}
