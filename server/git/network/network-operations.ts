/*
 * Plans, runs, cancels and remembers clones and transfers, in a list that is written to disk and
 * outlives the server. A plan is checked and stored as "planned", `execute` makes it "running" and
 * hands the work to `#follow`, and `#end` writes the outcome into the same operation object. The
 * list says what is known of an operation, while `#runs` holds what this process has at work, by
 * the same id. Entries that are still "running" when the list is opened come from an earlier
 * process, and `#recover` finds out what became of them.
 */
import { randomUUID } from 'node:crypto'
import { uptime } from 'node:os'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { z } from 'zod'
import {
  hasOperationEnded,
  isValidGitRemoteUrl,
  networkOperationSchema,
  plannedTargetOf,
  transferSchema,
  type NetworkOperation,
  type NetworkOperationTarget,
  type Transfer,
  type TransferRequest,
  type TransferTarget,
} from '../../../src/contract/git-network'
import { pause } from '../../../src/lib/pause'
import { readPath } from '../../files/paths'
import { HttpFailure } from '../../http/failure'
import type { Services } from '../../services'
import { JsonFile } from '../../storage/json-file'
import { requireBranchName } from '../branches/branches'
import { findCheckout, type Checkout } from '../checkout'
import { requireFitting } from '../identities/choose-identity'
import { clone, refuseUsedDestination, takeBackHalf } from './clone'
import { describeRemotes, type Credentials } from './remote-credentials'
import { hostOf, requireRemote } from './remotes'
import { cancelled, findOutcome, isMended, transfer, unknownOutcome, type TransferEnd } from './transfer'

/**
 * How long a clone can wait between its plan and its execution: ten minutes, after which `#find`
 * no longer knows it.
 */
const planLifetime = 10 * 60_000
/** A transfer is executed right after its plan. A window that comes back much later must not push what nobody thinks of any more. */
const transferPlanLifetime = 30_000
const keptFor = 30 * 24 * 60 * 60_000
const mostKept = 300

const cloneEntrySchema = z.object({
  plannedAt: z.number(),
  plan: z.object({
    remoteUrl: z.string(),
    destination: z.string(),
    isAnonymous: z.boolean(),
    identityId: z.string().optional(),
    process: z.number().optional(),
  }),
  operation: networkOperationSchema,
})
const transferEntrySchema = z.object({
  plannedAt: z.number(),
  plan: z.object({
    /** The top of the checkout. */
    root: z.string(),
    /** The git command that runs, or ran last. */
    process: z.number().optional(),
    /** Somebody has read how it ended. */
    isClosed: z.boolean().optional(),
  }),
  operation: transferSchema,
})
/**
 * The clone is tried first. A transfer has no `remoteUrl` or `destination` in its plan, so it
 * falls through to the second schema.
 */
const entrySchema = z.union([cloneEntrySchema, transferEntrySchema])
type CloneEntry = z.output<typeof cloneEntrySchema>
type TransferEntry = z.output<typeof transferEntrySchema>
type Entry = CloneEntry | TransferEntry
type Operation = Entry['operation']

/**
 * A clone's plan has no `root`, and zod drops keys that a schema doesn't name, so this also holds
 * for entries read from disk.
 */
const isTransfer = (entry: Entry): entry is TransferEntry => 'root' in entry.plan

type OperationServices = Pick<Services, 'serverId' | 'log' | 'identities'> & Credentials

/** What talks to remotes. An operation goes on when its caller is gone, and its end can be asked for later. */
export class NetworkOperations {
  /**
   * An id is in here from `#follow` until its end has been dealt with. `ended` doesn't reject when
   * the work fails, because the failure becomes the outcome, so it can be awaited without a catch.
   */
  readonly #runs = new Map<string, { stop: AbortController; ended: Promise<void> }>()

  private constructor(
    private readonly services: OperationServices,
    private readonly file: JsonFile<Entry[]>,
  ) {}

  static async open(services: OperationServices & Pick<Services, 'environment'>): Promise<NetworkOperations> {
    const path = join(services.environment.dataDirectory, 'network-operations.json')
    const file = await JsonFile.open<Entry[]>(path, [], z.array(entrySchema).parse)
    const operations = new NetworkOperations(services, file)
    // Not awaited, because a git command that is still running can take minutes to go. Plans that
    // were never executed are left alone and expire by their age.
    for (const entry of file.value) if (entry.operation.state === 'running') operations.#recover(entry)
    return operations
  }

  async plan(target: NetworkOperationTarget): Promise<NetworkOperation> {
    const remoteUrl = target.remoteUrl.trim()
    if (!isValidGitRemoteUrl(remoteUrl))
      throw new HttpFailure(400, 'Use an https or ssh address without credentials, or user@host:path.', {
        code: 'remote-unusable',
      })
    const isAnonymous = target.transportMode === 'anonymous'
    if (!isAnonymous && !target.unverifiedConfirmed) {
      throw new HttpFailure(400, 'Using the credentials of this machine has to be confirmed.')
    }
    if (target.identityId) requireFitting(this.services, this.services.identities.require(target.identityId), [remoteUrl])
    const destination = readPath(target.destinationPath.trim())
    await refuseUsedDestination(destination)
    const operation: NetworkOperation = { ...this.#begin(target.transportMode), target: plannedTargetOf(target) }
    // The trimmed address and the resolved folder are kept beside the operation, because `clone`
    // later works from the plan and not from the target that is shown.
    await this.#add({ plannedAt: Date.now(), plan: { remoteUrl, destination, isAnonymous, identityId: target.identityId }, operation })
    return operation
  }

  /** The same click in two windows is one operation. */
  async planTransfer(checkout: Checkout, { target, transportMode, isHostConfirmed }: TransferRequest): Promise<Transfer> {
    const { root } = checkout
    await this.#refuseChanged(root, target)
    if ('to' in target) await this.#refuseReadOnly(checkout, target.to.remote)
    if ('to' in target && !isHostConfirmed) this.#refuseOtherHost(root, target.to)
    // A second click five seconds later gets the first operation, one after 30 seconds a new one,
    // and a running one matches at any age. Nothing is awaited between this search and the moment
    // `#add` changes the list, so two requests at once can't both find nothing.
    const known = this.#transfersOf(root).find(({ plannedAt, operation }) => {
      const isFresh = operation.state === 'planned' && Date.now() - plannedAt < transferPlanLifetime
      return (isFresh || operation.state === 'running') && isDeepStrictEqual(operation.target, target)
    })
    if (known) return known.operation
    const operation: Transfer = { ...this.#begin(transportMode), target }
    await this.#add({ plannedAt: Date.now(), plan: { root }, operation })
    return operation
  }

  /** What runs in a checkout, or how the last one failed, until that is closed or mended. */
  async currentTransfer(checkout: Checkout): Promise<Transfer | null> {
    // Entries are appended, so the last one found is the one planned latest. Mere plans are passed
    // over, or an unused one would hide a failure before it.
    const last = this.#transfersOf(checkout.root).findLast(({ operation }) => operation.state !== 'planned')
    const isOver = !last || last.plan.isClosed || ['succeeded', 'cancelled'].includes(last.operation.state)
    if (isOver) return null
    const { operation } = last
    // One that still runs is answered without asking whether it is mended, since that question
    // only makes sense for an end that went wrong.
    if (!hasOperationEnded(operation) || !(await isMended(checkout, operation))) return operation
    await this.close(operation.operationId)
    return null
  }

  async close(id: string): Promise<void> {
    const entry = this.#find(id)
    // Clones and transfers that haven't ended are ignored without an error. Closing a running one
    // would hide it from `currentTransfer`.
    if (!isTransfer(entry) || !hasOperationEnded(entry.operation)) return
    entry.plan.isClosed = true
    await this.#save()
  }

  read(id: string): Operation {
    return this.#find(id).operation
  }

  /** Answers when it has ended. */
  async execute(id: string): Promise<Operation> {
    const entry = this.#find(id)
    if (entry.operation.state === 'planned') {
      // This throws before the state changes, so a refused plan stays "planned" and can be
      // executed again until it expires.
      if (isTransfer(entry)) this.#refuseSecond(entry)
      // Set before anything is awaited. A second call for the same id skips this block and waits
      // for the same run below.
      entry.operation.state = 'running'
      this.#follow(entry, (signal) => (isTransfer(entry) ? this.#transfer(entry, signal) : this.#clone(entry, signal)))
    }
    await this.#runs.get(id)?.ended
    return entry.operation
  }

  async cancel(id: string): Promise<Operation> {
    const entry = this.#find(id)
    const run = this.#runs.get(id)
    run?.stop.abort()
    await run?.ended
    // A run that was aborted has written its own end by now, and that is kept, even if it
    // succeeded just before. This is for plans that were never started.
    if (!hasOperationEnded(entry.operation)) await this.#end(entry, cancelled)
    return entry.operation
  }

  #begin(mode: NetworkOperation['transport']['mode']) {
    return {
      operationId: randomUUID(),
      runtimeIdentity: { id: this.services.serverId, platform: process.platform },
      state: 'planned' as const,
      transport: { mode },
      completedSteps: [],
    }
  }

  async #add(entry: Entry): Promise<void> {
    const kept = this.file.value.filter(({ plannedAt }) => Date.now() - plannedAt < keptFor)
    // With 400 recent entries the last 300 stay and the new one joins them, which makes 301. Age
    // counts from the plan, not from the end.
    this.file.value = [...kept.slice(-mostKept), entry]
    // Unlike in `#save`, a failed write reaches the caller here, so no plan is answered that isn't
    // on disk.
    await this.file.save()
  }

  #follow(entry: Entry, work: (signal: AbortSignal) => Promise<TransferEnd | Pick<NetworkOperation, 'state' | 'error'>>): void {
    const { operationId } = entry.operation
    const stop = new AbortController()
    // Whatever the work throws ends as this one code. Of the error itself only the message is
    // kept.
    const failed = (error: unknown) => ({ state: 'failed', error: { code: 'FAILED', message: (error as Error).message } }) as const
    const ended = work(stop.signal)
      .catch(failed)
      .then((end) => this.#end(entry, end))
      .finally(() => this.#runs.delete(operationId))
    this.#runs.set(operationId, { stop, ended })
  }

  // ---- clones

  async #clone({ plan, operation }: CloneEntry, signal: AbortSignal): Promise<Pick<NetworkOperation, 'state' | 'error'>> {
    // Two clones into one folder would clear up each other's files.
    const isTaken = this.file.value.some((other) => {
      // Runs count, not states. A clone taken up again after a restart is among them, so its
      // folder stays taken until it is settled.
      const isRunning = other.operation !== operation && this.#runs.has(other.operation.operationId)
      return isRunning && !isTransfer(other) && other.plan.destination === plan.destination
    })
    if (isTaken) throw new Error(`Something else is being cloned into ${plan.destination}.`)
    // The state "running" has to be on disk before git starts, since `#recover` looks for nothing
    // else after a restart. If it can't be written, the clone fails here.
    await this.file.save()
    return clone(this.services, plan, {
      id: operation.operationId,
      signal,
      onStart: (process) => this.#noteProcess(plan, process),
      onProgress: (progress) => (operation.progress = progress),
      onCheckedOut: () => {
        // Saved at once because `#recover` decides by it: with this step the folder stays and the
        // clone is "partial", without it the half-made folder is taken back.
        operation.completedSteps.push('checked-out')
        return this.#save()
      },
    })
  }

  // ---- transfers

  #transfersOf(root: string): TransferEntry[] {
    return this.file.value.filter((entry) => isTransfer(entry)).filter(({ plan }) => plan.root === root)
  }

  /** Names that git would read in another way, and addresses that are others by now. */
  async #refuseChanged(root: string, target: TransferTarget): Promise<void> {
    // A target without one of these sides puts `false` in the list, which the loop skips. The
    // target itself is included because it can name a local branch of its own.
    const places = ['from' in target && target.from, 'to' in target && target.to, target]
    for (const place of places) if (place && 'branch' in place) await requireBranchName(root, place.branch)
    if ('from' in target) await requireRemote(root, 'fetch', target.from)
    if ('to' in target) await requireRemote(root, 'push', target.to)
  }

  /** A sync would have merged, and a worktree be gone, before the remote said so. */
  async #refuseReadOnly(checkout: Checkout, name: string): Promise<void> {
    const remote = (await describeRemotes(this.services, checkout)).find((other) => other.name === name)
    if (remote?.isReadOnly)
      throw new HttpFailure(409, `"${name}" can only be read, because nobody signs in there.`, { code: 'read-only', remote: name })
  }

  #refuseOtherHost(root: string, { remote, endpoint }: { remote: string; endpoint: { displayUrl: string } }): void {
    // The latest transfer to this remote that succeeded sets the host to compare with. Once a push
    // to a new host has been confirmed and succeeds, that host is the known one.
    const pushed = this.#transfersOf(root).findLast(({ operation: { state, target } }) => {
      return state === 'succeeded' && 'to' in target && target.to.remote === remote
    })
    const last = pushed && 'to' in pushed.operation.target && hostOf(pushed.operation.target.to.endpoint.displayUrl)
    // Without an earlier push there is nothing to compare. Only hosts count, so another path on
    // the same host passes.
    if (!last || last === hostOf(endpoint.displayUrl)) return
    throw new HttpFailure(409, `"${remote}" leads to ${endpoint.displayUrl} now. The last push went to ${last}.`, {
      code: 'other-host',
      remote,
      address: endpoint.displayUrl,
      last,
    })
  }

  #refuseSecond({ plan, operation }: TransferEntry): void {
    // A transfer that is being recovered is in `#runs` too, so nothing new starts beside a git
    // command that may have outlived the last server.
    const other = this.#transfersOf(plan.root).find((entry) => entry.operation !== operation && this.#runs.has(entry.operation.operationId))
    if (other)
      throw new HttpFailure(409, `Wait for the other ${other.operation.target.operation} in this folder, or cancel it.`, { code: 'busy' })
  }

  async #transfer({ plan, operation }: TransferEntry, signal: AbortSignal): Promise<TransferEnd> {
    await this.file.save()
    // Checked again because branches and addresses may have changed since the plan was made.
    await this.#refuseChanged(plan.root, operation.target)
    return transfer(this.services, await requireSame(plan.root), operation.target, {
      signal,
      onProgress: (progress) => (operation.progress = progress),
      onStep: (step) => {
        // Steps are saved as they happen, since `findOutcome` is given them after a restart to
        // tell how far the transfer came.
        operation.completedSteps.push(step)
        return this.#save()
      },
      onStart: (process) => this.#noteProcess(plan, process),
    })
  }

  #noteProcess(plan: Entry['plan'], process: number): void {
    // A transfer can start several git commands, and each takes the place of the one before. The
    // save isn't awaited, as git already runs.
    plan.process = process
    void this.#save()
  }

  // ---- after a restart

  #recover(entry: Entry): void {
    if (isTransfer(entry)) {
      // Going through `#follow` makes it an ordinary run again: `cancel` can stop the waiting, and
      // `execute` waits for its end.
      this.#follow(entry, async (signal) => {
        if (!(await hasGone(entry, signal))) return unknownOutcome
        const { target, completedSteps } = entry.operation
        const end = await findOutcome({ credentials: this.services, checkout: await requireSame(entry.plan.root) }, target, completedSteps)
        // Git may have finished a step that nobody was left to note. A sync that had noted "pull"
        // and turns out to have succeeded gets "push" added.
        if (end.state === 'succeeded') completedSteps.push(...stepsOf[target.operation].filter((step) => !completedSteps.includes(step)))
        return end
      })
      return
    }
    const {
      plan,
      operation: { operationId, completedSteps },
    } = entry
    const error = { code: 'INTERRUPTED', message: 'The server was stopped before it had finished.' }
    this.#follow(entry, async (signal) => {
      if (completedSteps.includes('checked-out')) return { state: 'partial', error }
      // Only once git is gone, because one still at work would go on writing into the folder while
      // it is cleared. Otherwise the folder is left as it is.
      if (await hasGone(entry, signal)) await takeBackHalf(plan.destination, operationId)
      return { state: 'failed', error }
    })
  }

  #end({ operation }: Entry, end: Pick<Operation, 'state' | 'error'>): Promise<void> {
    // Changed in place, because the list and those who were handed the operation share this
    // object. Progress is cleared, as it means nothing after the end.
    Object.assign(operation, end, { progress: undefined })
    return this.#save()
  }

  /** What has happened has happened, also when it can't be written down. */
  #save(): Promise<void> {
    return this.file.save().catch((error: unknown) => this.services.log.warn('git', 'A network operation could not be saved', error))
  }

  #find(id: string): Entry {
    const entry = this.file.value.find(({ operation }) => operation.operationId === id)
    const lifetime = entry && isTransfer(entry) ? transferPlanLifetime : planLifetime
    // Only plans expire. After 31 seconds a planned transfer is answered with 404, while a planned
    // clone can still be executed. Running and ended operations can be found as long as they are
    // in the list.
    const hasExpired = entry?.operation.state === 'planned' && Date.now() - entry.plannedAt > lifetime
    if (!entry || hasExpired) throw new HttpFailure(404, 'There is no such operation.')
    return entry
  }
}

/** The folder may have been removed, and its place taken by a folder of another repository. */
async function requireSame(root: string): Promise<Checkout> {
  const checkout = await findCheckout(root)
  // This refuses a folder without a checkout, and also one that now lies inside another checkout,
  // whose top is elsewhere.
  if (checkout?.root !== root) throw new HttpFailure(409, 'This folder is no repository any more.', { code: 'NOT_A_REPOSITORY' })
  return checkout
}

/**
 * The steps of each operation in the order they happen. Those with an empty list have nothing to
 * add when they turn out to have succeeded.
 */
const stepsOf = { hydrate: [], fetch: ['fetch'], pull: ['pull'], push: ['push'], delete: [], sync: ['pull', 'push'] }

const longestWait = 5 * 60_000

/** A git command may have outlived the server that started it, and is still at work. */
async function hasGone({ plannedAt, plan }: Entry, signal: AbortSignal): Promise<boolean> {
  // The time now less the uptime is when the machine started. If it was planned at 12:00 and the
  // machine started at 12:05, the noted process is gone, and its id may belong to another by now.
  const hasBootedSince = Date.now() - uptime() * 1000 > plannedAt
  if (!plan.process || hasBootedSince) return true
  for (const begin = Date.now(); isRunning(plan.process); await pause(200)) {
    // False means that it isn't known to have gone, after five minutes or a cancel. Callers must
    // then leave the folder alone.
    if (signal.aborted || Date.now() - begin > longestWait) return false
  }
  return true
}

function isRunning(id: number): boolean {
  try {
    // Signal 0 sends nothing and only asks whether the process exists, throwing if it doesn't.
    // Outside Windows the negative id asks for the whole process group, so helpers that git
    // started count as well.
    return process.kill(process.platform === 'win32' ? id : -id, 0)
  } catch {
    return false
  }
}
