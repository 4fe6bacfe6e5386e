/*
 * Holds what views and single requests demand, turns it into one queue entry per folder and starts
 * runs through the handler given to configure. A demand passes #enqueue, which drops, merges or
 * defers it; #pump takes entries while slots are free, #run carries one out, and #afterRun decides
 * whether the folder goes back into the queue. Nothing starts before configure, nor after clear
 * until configure is called again. A generation counter and the identity of run and store tell
 * late answers from current ones.
 */
import { normalizePath } from '../../lib/paths'
import { FileSystemError } from '../../runtime/files/files-api'
import { type BootstrapDemand, compareUrgency, isMoreUrgent, mergeDemands } from './bootstrap-demand'
import { startSessionLoadTrace } from '../messages/session-load-trace'

export type BootstrapState = 'queued' | 'running' | 'complete' | 'failed'
export type BootstrapFailure = 'os-permission' | 'generic'
export type InitializationState = 'running' | 'complete' | 'failed'

/** What reads a folder is handed. */
export type BootstrapRun = BootstrapDemand & {
  /** False once a newer run, another server or the end of the window made this one's answers worthless. */
  isCurrent(): boolean
  /** Makes the state of the folder's environment known, which may be ready later than its sessions. */
  trackInitialization(initialization: Promise<void>): void
}

export type BootstrapSettings = {
  onBootstrap(run: BootstrapRun): Promise<void>
  /** False while the window moves to another server. */
  isCurrentScope(): boolean
  concurrency: number
}

/** The stores whose folders are read. */
type Stores = {
  ensure(directory: string): object
  get(directory: string): object | undefined
  isComplete(directory: string): boolean
}

type QueueEntry = BootstrapDemand & { sequence: number; enqueuedAt: number }
/**
 * `manualRevision` is the revision of the single request known when the run began, 0 if there was
 * none; #afterRun compares it to find a newer one.
 */
type Running = QueueEntry & { manualRevision: number; rerunRequested: boolean }
type Initialization = { state: InitializationState; failure?: BootstrapFailure }

/**
 * Decides which folder is read next. Views declare what they need and how urgently; a few runs go at a time, and at
 * most one of those that nobody looks at directly.
 */
export class BootstrapQueue {
  readonly #stores: Stores
  #settings: BootstrapSettings | null = null
  /** Raised when everything that runs becomes worthless. */
  #generation = 0
  #isDisposed = false
  #sequence = 0
  #manualRevision = 0

  readonly #demandsByOwner = new Map<string, Map<string, BootstrapDemand>>()
  readonly #manualDemands = new Map<string, { demand: BootstrapDemand; revision: number }>()
  readonly #queue = new Map<string, QueueEntry>()
  readonly #running = new Map<string, Running>()
  /**
   * Stays after a run has ended, because its environment may settle later and still has to prove
   * that it belongs to the latest run.
   */
  readonly #latestRuns = new Map<string, Running>()
  readonly #states = new Map<string, BootstrapState>()
  readonly #failures = new Map<string, BootstrapFailure>()
  readonly #initializations = new Map<string, Initialization>()
  /** Folders whose data may be outdated: the next demand of a view reads them again. */
  readonly #stale = new Set<string>()
  readonly #listeners = new Set<() => void>()

  constructor(stores: Stores) {
    this.#stores = stores
  }

  // ---- lifetime

  /** Starts to work. Whatever ran before under other settings is worthless and runs again. */
  configure(settings: BootstrapSettings): () => void {
    this.#isDisposed = false
    this.#renounceRuns()
    const generation = this.#generation
    this.#settings = settings
    // An environment that was still being prepared reports to a run that no longer counts, so its
    // folder is read again from the start.
    for (const [directory, { state }] of [...this.#initializations]) {
      if (state !== 'running') continue
      this.#initializations.delete(directory)
      const demand = this.aggregateDemand(directory) ?? { directory, priority: 'background', reason: 'action-demand' }
      this.request({ ...demand, force: true })
    }
    this.#reconcile()
    return () => {
      // After a newer configure the generation differs, and this cleanup must leave the newer runs
      // alone.
      if (generation === this.#generation) this.#renounceRuns()
    }
  }

  /** What they bring will be ignored, so that their folders wait in the queue again. */
  #renounceRuns(): void {
    this.#generation += 1
    this.#settings = null
    const renounced = [...this.#running.values()]
    // The map has to be empty before the folders are queued, or #enqueue would find them running
    // and merely note a rerun on a run whose end is ignored.
    this.#running.clear()
    for (const run of renounced) this.#enqueueAgain(run)
  }

  /** Forgets all folders. What views demand stays, and is read anew once they are served again. */
  clear(): void {
    // This puts running folders into the queue, so it comes before the queue is emptied.
    this.#renounceRuns()
    for (const map of [this.#manualDemands, this.#queue, this.#latestRuns]) map.clear()
    for (const map of [this.#states, this.#failures, this.#initializations]) map.clear()
    this.#stale.clear()
    this.#notify()
  }

  dispose(): void {
    this.#isDisposed = true
    this.#demandsByOwner.clear()
    this.clear()
  }

  /**
   * A run under way keeps its slot until it settles, but without an entry in #latestRuns its
   * answer no longer counts.
   */
  forget(directory: string): void {
    this.#manualDemands.delete(directory)
    this.#queue.delete(directory)
    this.#latestRuns.delete(directory)
    this.#states.delete(directory)
    this.#failures.delete(directory)
    this.#initializations.delete(directory)
    this.#stale.delete(directory)
    for (const demands of this.#demandsByOwner.values()) demands.delete(directory)
  }

  subscribe(listener: () => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  #notify(): void {
    for (const listener of [...this.#listeners]) listener()
  }

  // ---- state

  state(directory: string): BootstrapState | undefined {
    // Keys are normalized paths, so callers have to pass the folder in that form; this holds for
    // the other lookups, too.
    return this.#states.get(directory)
  }

  failure(directory: string): BootstrapFailure | undefined {
    return this.#failures.get(directory)
  }

  initialization(directory: string): Initialization | undefined {
    return this.#initializations.get(directory)
  }

  isAtWork(directory: string): boolean {
    return this.#queue.has(directory) || this.#running.has(directory)
  }

  // ---- demands

  request(demand: BootstrapDemand): void {
    const directory = normalizePath(demand.directory)
    if (!directory || this.#isDisposed) return
    // An earlier request that no run has met yet lends its urgency and its force to this one.
    const merged = mergeDemands(this.#manualDemands.get(directory)?.demand, { ...demand, directory })
    this.#manualDemands.set(directory, { demand: merged, revision: ++this.#manualRevision })
    this.#stores.ensure(directory)
    this.#enqueue(merged)
  }

  /** The most urgent demand of an owner for each folder counts. */
  setDemands(owner: string, demands: readonly BootstrapDemand[]): void {
    if (!owner || this.#isDisposed) return
    const own = new Map<string, BootstrapDemand>()
    for (const demand of demands) {
      const directory = normalizePath(demand.directory)
      const held = own.get(directory)
      if (directory && (!held || isMoreUrgent(demand.priority, held.priority))) own.set(directory, { ...demand, directory })
    }
    // Replaces the owner's earlier list as a whole: a folder missing from the new one is no longer
    // demanded by it.
    this.#demandsByOwner.set(owner, own)
    this.#reconcile()
  }

  clearDemands(owner: string): void {
    if (this.#demandsByOwner.delete(owner)) this.#reconcile()
  }

  /** The most urgent of all demands for the folder. */
  aggregateDemand(directory: string): BootstrapDemand | undefined {
    // The request is looked at first and gives way only to greater urgency. Reason and force come
    // from the chosen demand alone; nothing is merged.
    let urgent = this.#manualDemands.get(directory)?.demand
    for (const demands of this.#demandsByOwner.values()) {
      const demand = demands.get(directory)
      if (demand && (!urgent || isMoreUrgent(demand.priority, urgent.priority))) urgent = demand
    }
    return urgent
  }

  /** Somebody looks at the folder. */
  hasForegroundDemand(directory: string): boolean {
    const demand = this.aggregateDemand(directory)
    return demand !== undefined && demand.priority !== 'background'
  }

  /** Brings the queue in line with what is demanded. */
  #reconcile(): void {
    const demanded = new Set(this.#manualDemands.keys())
    for (const demands of this.#demandsByOwner.values()) for (const directory of demands.keys()) demanded.add(directory)

    let changed = false
    for (const directory of [...this.#queue.keys()]) {
      if (demanded.has(directory)) continue
      this.#queue.delete(directory)
      if (this.#states.get(directory) === 'queued') this.#states.delete(directory)
      changed = true
    }
    for (const directory of demanded) {
      this.#stores.ensure(directory)
      // Entries are queued without starting any, so that #pump below sees them together. With /a
      // in the background and /b visible, starting at once would read /a first and make /b wait.
      changed = this.#enqueue(this.aggregateDemand(directory)!, false) || changed
    }
    if (changed) this.#notify()
    this.#pump()
  }

  // ---- queue

  /** Answers whether the queue changed. */
  #enqueue(demand: BootstrapDemand, notify = true): boolean {
    const { directory } = demand
    // The mark of an outdated folder forces a read when the demand is more urgent than
    // "background"; a background demand isn't forced by it.
    const force = Boolean(demand.force) || (demand.priority !== 'background' && this.#stale.has(directory))
    const state = this.#states.get(directory)
    // What was read or has failed isn't repeated unless forced, so views may state the same
    // demands again without causing new reads.
    if (!force && (state === 'complete' || state === 'failed' || this.#stores.isComplete(directory))) return false
    const running = this.#running.get(directory)
    if (running) {
      // The new entry is left to #afterRun, so that the folder doesn't take a second slot beside
      // this run.
      if (force) running.rerunRequested = true
      return false
    }

    this.#failures.delete(directory)
    const queued = this.#queue.get(directory)
    const merged = mergeDemands(queued, { ...demand, force })
    // A folder that is already queued keeps its place and its waiting time, however often it is
    // demanded again.
    const place = queued ?? { sequence: ++this.#sequence, enqueuedAt: Date.now() }
    this.#queue.set(directory, { ...merged, sequence: place.sequence, enqueuedAt: place.enqueuedAt })
    this.#states.set(directory, 'queued')
    const changed = !queued || queued.priority !== merged.priority || queued.reason !== merged.reason || queued.force !== merged.force
    if (notify) {
      if (changed) this.#notify()
      this.#pump()
    }
    return changed
  }

  #next(): QueueEntry | undefined {
    const entries = [...this.#queue.values()].sort((one, other) => {
      return compareUrgency(one.priority, other.priority) || one.sequence - other.sequence
    })
    const first = entries[0]
    // "visible" isn't more urgent than itself, so everything but "selected" counts as unhurried.
    // While one such run goes, a visible folder waits even with a free slot, and a selected one
    // may start.
    const isUnhurriedRunning = [...this.#running.values()].some(({ priority }) => !isMoreUrgent(priority, 'visible'))
    return first && (isMoreUrgent(first.priority, 'visible') || !isUnhurriedRunning) ? first : undefined
  }

  #pump(): void {
    const settings = this.#settings
    while (settings && !this.#isDisposed && settings.isCurrentScope() && this.#running.size < settings.concurrency) {
      const next = this.#next()
      if (!next) return
      // #run goes synchronously up to its await, so the entry has left the queue and holds a slot
      // before the loop's condition is read again; an await before that would start it again and
      // again.
      void this.#run(next, settings)
    }
  }

  async #run(entry: QueueEntry, settings: BootstrapSettings): Promise<void> {
    const { directory, priority, reason, force } = entry
    this.#queue.delete(directory)
    // Taken at the start and not at the end, so that an outage during the run can mark the folder
    // anew.
    this.#stale.delete(directory)
    const run: Running = { ...entry, manualRevision: this.#manualDemands.get(directory)?.revision ?? 0, rerunRequested: false }
    this.#running.set(directory, run)
    this.#latestRuns.set(directory, run)
    this.#states.set(directory, 'running')
    this.#notify()

    const generation = this.#generation
    const store = this.#stores.get(directory)
    const isScopeCurrent = () => generation === this.#generation && settings.isCurrentScope()
    const isCurrent = () => {
      return isScopeCurrent() && this.#latestRuns.get(directory) === run && this.#stores.get(directory) === store
    }
    const endTrace = startSessionLoadTrace({
      operation: 'bootstrap.directory',
      caller: reason,
      queuedMs: Math.max(0, Date.now() - entry.enqueuedAt),
    })
    const trackInitialization = (initialization: Promise<void>) => {
      void this.#trackInitialization({ directory, reason, isCurrent }, initialization)
    }
    try {
      await settings.onBootstrap({ directory, priority, reason, force, isCurrent, trackInitialization })
      endTrace(isCurrent() ? 'complete' : 'stale')
      if (isCurrent()) this.#settle(directory, 'complete')
    } catch (error) {
      endTrace(isCurrent() ? 'error' : 'stale')
      if (isCurrent()) this.#settle(directory, 'failed', classifyFailure(error))
    }
    // #renounceRuns has already cleared the slots and queued the folder; a newer run may hold the
    // entry that would be deleted here.
    if (generation !== this.#generation) return
    this.#running.delete(directory)
    this.#afterRun(run, !isScopeCurrent())
    this.#notify()
    this.#pump()
  }

  #settle(directory: string, state: BootstrapState, failure?: BootstrapFailure): void {
    this.#states.set(directory, state)
    if (failure) this.#failures.set(directory, failure)
    else this.#failures.delete(directory)
  }

  #afterRun(run: Running, isSuperseded: boolean): void {
    const manual = this.#manualDemands.get(run.directory)
    // If a run began at revision 1 and a forced request raised it to 2, that request stays and
    // causes a second run, which begins at 2 and then clears it. A newer request without force is
    // met by the run that just ended.
    const hasNewerDemand = manual !== undefined && manual.revision !== run.manualRevision && Boolean(manual.demand.force)
    if (!isSuperseded && !hasNewerDemand) this.#manualDemands.delete(run.directory)
    if (isSuperseded || hasNewerDemand || run.rerunRequested) this.#enqueueAgain(run)
  }

  #enqueueAgain({ directory, priority, reason }: Running): void {
    // Forced, since a folder that was just settled as complete would otherwise be turned away by
    // #enqueue.
    this.#enqueue({ ...(this.aggregateDemand(directory) ?? { directory, priority, reason }), force: true }, false)
  }

  async #trackInitialization(
    { directory, reason, isCurrent }: { directory: string; reason: string; isCurrent: () => boolean },
    promise: Promise<void>,
  ): Promise<void> {
    // This very object serves as a token: if the folder's environment is tracked again, the
    // comparison below fails and the older result is dropped.
    const running: Initialization = { state: 'running' }
    this.#initializations.set(directory, running)
    this.#notify()
    const endTrace = startSessionLoadTrace({ operation: 'bootstrap.environment', caller: reason })
    // A rejection becomes a state here, so the caller can let the promise go unawaited.
    const settled: Initialization = await promise.then(
      () => ({ state: 'complete' }),
      (error: unknown) => ({ state: 'failed', failure: classifyFailure(error) }),
    )
    if (!isCurrent() || this.#initializations.get(directory) !== running) return endTrace('stale')
    endTrace(settled.state === 'complete' ? 'complete' : 'error')
    this.#initializations.set(directory, settled)
    this.#notify()
  }

  // ---- after an outage

  /** Marks folders as outdated and queues those that somebody looks at or that are at work. Answers what it queued. */
  refresh(directories: Iterable<string>, currentDirectory: string, isAtWork: (directory: string) => boolean): Set<string> {
    for (const directory of directories) this.#stale.add(directory)
    const queued = new Set<string>()
    if (this.#stale.has(currentDirectory)) {
      // A request, and not a mere queue entry, because #reconcile removes entries that nobody
      // demands.
      this.request({ directory: currentDirectory, priority: 'selected', reason: 'server-connected', force: true })
      queued.add(currentDirectory)
    }
    // #enqueue may start a run, which takes its folder out of #stale, hence the copy.
    for (const directory of [...this.#stale]) {
      if (queued.has(directory)) continue
      if (this.hasForegroundDemand(directory)) this.#enqueue({ ...this.aggregateDemand(directory)!, force: true })
      else if (isAtWork(directory)) this.#enqueue({ directory, priority: 'background', reason: 'server-connected', force: true })
      else continue
      queued.add(directory)
    }
    return queued
  }

  /**
   * Catches up on outdated folders at which work has begun since, or whose entry #reconcile
   * removed before the read began.
   */
  refreshStale(isAtWork: (directory: string) => boolean): Set<string> {
    const directories = [...this.#stale].filter((directory) => !this.#queue.has(directory) && isAtWork(directory))
    for (const directory of directories) {
      this.#enqueue({ directory, priority: 'background', reason: 'server-connected', force: true })
    }
    return new Set(directories)
  }

  /** Also where only the environment could not be read. */
  retryFailed(): Set<string> {
    const queued = new Set<string>()
    for (const [directory, state] of [...this.#states]) {
      // A folder can be complete while its environment failed; that, too, is retried by reading
      // the whole folder.
      if (state !== 'failed' && this.#initializations.get(directory)?.state !== 'failed') continue
      if (this.hasForegroundDemand(directory)) {
        this.#enqueue({ ...this.aggregateDemand(directory)!, force: true })
        queued.add(directory)
      } else this.#stale.add(directory)
    }
    return queued
  }
}

function classifyFailure(error: unknown): BootstrapFailure {
  return error instanceof FileSystemError && error.reason === 'os-permission' ? 'os-permission' : 'generic'
}
