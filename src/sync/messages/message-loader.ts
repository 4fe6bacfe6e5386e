import { normalizePath } from '../../lib/paths'
import type { MessageRecord } from '../../runtime/opencode/records'
import { endStartStep } from '../../runtime/start-order'
import type { ChildStore } from '../directories/child-store'
import type { ChildStoreRegistry } from '../directories/child-store-registry'
import { dropSessionData } from '../events/event-reducer'
import { type CommitOptions, commitWindow } from './history-commit'
import { emptySnapshot, HistoryEntries, type HistoryEntry, markSnapshot, normalizeTarget, supersedeLoads } from './history-entries'
import { HistoryLeases, type LeaseMode } from './history-leases'
import { HistoryRetention, type RetentionOptions } from './history-retention'
import type { HistoryTarget, MessageLoaderSnapshot, OptimisticMessage } from './message-history'
import {
  firstPageSize,
  isSmallHost,
  type MessageClient,
  type MessageWindow,
  readNewest,
  type Reading,
  readOlder,
  readTail,
} from './message-window'
import { removeMessages } from './page-merge'
import { withoutKeys } from '../same-content'
import { startSessionLoadTrace } from './session-load-trace'
import { getSessionRenderability } from './session-protection'
import { loosenTexts } from '../events/streamed-text'

export type { HistoryTarget, MessageLoaderSnapshot, OptimisticMessage } from './message-history'

/** Tells whether OpenCode has yet to answer for the first time, and waits for it. */
export type StartGate = { isStarting(): boolean; waitForConnection(): Promise<unknown> }

type LoadingKind = NonNullable<MessageLoaderSnapshot['loadingKind']>

/** One load of one history. */
type Load = { entry: HistoryEntry; store: ChildStore; isCurrent(): boolean }

type Retention = Pick<RetentionOptions, 'isCurrent' | 'isViewed' | 'idleTtlMs'> & {
  /** The session is at work. */
  isActive(target: HistoryTarget): boolean
}

/** The tail that is read to see what happened while no events came. */
const revalidationSize = 30
const noProgress = 'Session history pagination made no progress'
const settled = Promise.resolve()

/** Loads the messages of sessions into the stores: the newest first, older ones on demand. */
export class MessageLoader {
  readonly #registry: ChildStoreRegistry
  readonly #client: MessageClient
  readonly #gate: StartGate | undefined
  #runtimeKey: string
  /** Raised when all loads become worthless. */
  #loadEpoch = 0
  /** Raised when events were missed. */
  #historyEpoch = 0
  #isDisposed = false
  readonly #entries = new HistoryEntries()
  readonly #leases = new HistoryLeases()
  #retention: HistoryRetention | null = null
  #deliverEvents: () => void = () => {}

  constructor(registry: ChildStoreRegistry, { client, runtimeKey }: { client: MessageClient; runtimeKey: string }, gate?: StartGate) {
    this.#registry = registry
    this.#client = client
    this.#runtimeKey = runtimeKey
    this.#gate = gate
  }

  // ---- lifetime

  /** How to bring the stores up to date with all events that have arrived. */
  onBeforeCommit(deliverEvents: () => void): void {
    this.#deliverEvents = deliverEvents
  }

  /** The window talks to another server: nothing that was loaded counts there. */
  configure({ runtimeKey }: { runtimeKey: string }): void {
    if (runtimeKey === this.#runtimeKey) return
    this.#runtimeKey = runtimeKey
    this.#forgetAll()
  }

  activate(): void {
    this.#isDisposed = false
  }

  dispose(): void {
    this.#isDisposed = true
    this.#retention?.dispose()
    this.#retention = null
    this.#forgetAll()
  }

  #forgetAll(): void {
    this.#loadEpoch += 1
    this.#entries.clear(this.#entries.all())
  }

  // ---- snapshots

  getSnapshot(target: HistoryTarget): MessageLoaderSnapshot {
    return this.#entries.open(target)?.snapshot ?? noSnapshot
  }

  subscribe(target: HistoryTarget, listener: () => void): () => void {
    const entry = this.#entries.open(target)
    entry?.listeners.add(listener)
    return () => void entry?.listeners.delete(listener)
  }

  // ---- loading

  /** Makes the history fit to be shown. Never rejects: the snapshot tells of a failure. */
  ensure(target: HistoryTarget, { force = false, reason = 'reactive' }: { force?: boolean; reason?: string } = {}): Promise<void> {
    const entry = this.#isDisposed ? null : this.#entries.open(target)
    if (!entry) return settled
    const isPrefetch = reason === 'prefetch'
    const store = this.#registry.ensureChild(entry.target.directory, { bootstrap: false })
    if (!isPrefetch) this.#retention?.touch(entry.target)
    if (!force && this.#isLoaded(entry, store)) {
      if (!isPrefetch && this.revalidateIfStale(entry.target)) return settled
      return entry.inflight ?? settled
    }
    if (entry.inflight && !force) {
      if (!isPrefetch && entry.snapshot.loadingKind === 'prefetch') markSnapshot(entry, { loadingKind: 'initial' })
      return entry.inflight
    }
    if (force) supersedeLoads(entry)

    const isStarting = !isPrefetch && this.#gate?.isStarting() === true
    return this.#load(entry, isPrefetch ? 'prefetch' : 'initial', async (load) => {
      try {
        await this.#loadNewest(load)
      } catch (error) {
        // Before OpenCode has answered for the first time a failure only means that it is not there yet.
        if (!isStarting || !load.isCurrent()) throw error
        await this.#gate?.waitForConnection()
        if (load.isCurrent()) await this.#loadNewest(load)
      }
    })
  }

  /** Messages that events or a send brought do not make a history: what came before them may be missing. */
  #isLoaded(entry: HistoryEntry, store: ChildStore): boolean {
    const { renderable } = getSessionRenderability(store.getState(), entry.target.sessionID)
    return renderable && entry.snapshot.resolved && !entry.evicted
  }

  prefetch(target: HistoryTarget): Promise<void> {
    const entry = this.#isDisposed ? null : this.#entries.open(target)
    if (!entry || this.#retention?.admitPrefetch(entry.target) === false) return settled
    return this.ensure(entry.target, { reason: 'prefetch' })
  }

  #reading({ entry, isCurrent }: Load): Reading {
    return { client: this.#client, target: entry.target, isCurrent }
  }

  async #loadNewest(load: Load): Promise<void> {
    const { entry, store } = load
    const { target, snapshot } = entry
    const epoch = this.#historyEpoch
    const heldBefore = heldMessages(store, entry)
    const isColdOpen = (heldBefore.size === 0 || !snapshot.resolved) && !this.#leases.isRead(target)
    const limit = Math.max(snapshot.limit, heldBefore.size, firstPageSize())
    const window = await readNewest(this.#reading(load), limit, isColdOpen)
    if (!window) return
    const isStale = entry.verifiedEpoch < epoch
    const isConnected = snapshot.resolved && (!isStale || window.records.some(({ info }) => info.id === entry.gapAnchorID))
    const messages = this.#commit(load, window, epoch, { heldBefore, dropsMissing: isStale, dropsEarlier: !isConnected })
    if (!messages) return
    entry.evicted = false
    this.#noteRead(entry, epoch, window)
    this.#markLoaded(entry, { limit: messages.length, cursor: window.cursor, complete: window.complete })
  }

  /** `epoch`: the one in which the window was asked for. Events may have been missed since. */
  #noteRead(entry: HistoryEntry, epoch: number, window?: MessageWindow): void {
    entry.verifiedEpoch = Math.max(entry.verifiedEpoch, epoch)
    entry.gapAnchorID = epoch < this.#historyEpoch ? (window?.records.at(-1)?.info.id ?? null) : null
  }

  #markLoaded(entry: HistoryEntry, coverage: Pick<MessageLoaderSnapshot, 'limit' | 'cursor' | 'complete'>): void {
    markSnapshot(entry, { ...coverage, status: 'ready', loadingKind: null, error: null, resolved: true, updatedAt: Date.now() })
  }

  loadOlder(target: HistoryTarget): Promise<void> {
    return this.#loadOlderPage(target, true)
  }

  /** `wholeTurn`: goes on until the window begins with a message of the user, where that is near. */
  async #loadOlderPage(target: HistoryTarget, wholeTurn: boolean): Promise<void> {
    const entry = this.#isDisposed ? null : this.#entries.open(target)
    if (!entry) return
    while (entry.inflight) {
      const isOlder = entry.snapshot.loadingKind === 'older'
      await entry.inflight
      if (isOlder) return
    }
    const { complete, cursor } = entry.snapshot
    if (complete || !cursor || this.#isDisposed) return
    await this.#load(entry, 'older', async (load) => {
      const window = await readOlder(this.#reading(load), cursor, wholeTurn)
      const messages = window && this.#commit(load, window, this.#historyEpoch, { mode: 'prepend' })
      if (!window || !messages) return
      const limit = Math.max(entry.snapshot.limit, messages.length)
      this.#markLoaded(entry, { limit, cursor: window.cursor, complete: window.complete })
    })
  }

  /** Loads all there is. Rejects when that fails. */
  async loadComplete(target: HistoryTarget): Promise<void> {
    const entry = this.#isDisposed ? null : this.#entries.open(target)
    if (!entry) throw new Error('Session message loader is unavailable')
    const release = this.retainSessionHistory(entry.target)
    try {
      await this.ensure(entry.target, { force: !entry.snapshot.resolved })
      // What is held already may be under examination.
      await entry.inflight
      const usedCursors = new Set<string>()
      while (!this.#isDisposed) {
        const { status, error, complete, cursor } = entry.snapshot
        if (status === 'error') throw error ?? new Error('Session history could not be loaded')
        if (complete) return
        if (!cursor) throw new Error('Session history coverage is unresolved')
        if (usedCursors.has(cursor)) throw new Error(noProgress)
        usedCursors.add(cursor)
        await this.#loadOlderPage(entry.target, false)
      }
      throw new Error('Session message loader is unavailable')
    } finally {
      release()
    }
  }

  /** Reads the newest messages again. Never rejects. */
  refreshTail(target: HistoryTarget, limit: number): Promise<void> {
    const entry = this.#isDisposed ? null : this.#entries.open(target)
    if (!entry) return settled
    if (entry.inflight) return this.#queueRefresh(entry, entry.inflight, limit)
    supersedeLoads(entry)
    return this.#load(entry, 'refresh', (load) => this.#refresh(load, limit))
  }

  #queueRefresh(entry: HistoryEntry, inflight: Promise<void>, limit: number): Promise<void> {
    entry.queuedRefreshLimit = Math.max(entry.queuedRefreshLimit, limit)
    if (entry.queuedRefresh) return entry.queuedRefresh
    const loadEpoch = this.#loadEpoch
    const { generation } = entry.snapshot
    const refresh = inflight.then(() => {
      // The load that it waited for was overtaken by one that reads the same.
      if (entry.queuedRefresh !== refresh) return undefined
      const queuedLimit = entry.queuedRefreshLimit
      entry.queuedRefresh = null
      entry.queuedRefreshLimit = 0
      if (this.#isDisposed || loadEpoch !== this.#loadEpoch || generation !== entry.snapshot.generation) return undefined
      return this.refreshTail(entry.target, queuedLimit)
    })
    entry.queuedRefresh = refresh
    return refresh
  }

  async #refresh(load: Load, limit: number): Promise<void> {
    const { entry, store } = load
    const epoch = this.#historyEpoch
    const known = entry.snapshot.resolved ? entry.snapshot : null
    const isStale = entry.verifiedEpoch < epoch
    const heldBefore = heldMessages(store, entry)
    const anchors = new Set(isStale ? [entry.gapAnchorID] : [...heldBefore].map(({ id }) => id))
    const tail = await readTail(this.#reading(load), limit, known && anchors)
    if (!tail) return
    const { window, isConnected } = tail
    // Else there is a stretch between the window and what is held that nobody has read: only the window counts.
    const messages = this.#commit(load, window, epoch, {
      heldBefore,
      dropsMissing: isStale,
      dropsOlder: !isConnected,
      dropsEarlier: !known,
    })
    if (!messages) return
    this.#noteRead(entry, epoch, window)
    const coverage = known && isConnected && !window.complete ? known : window
    const size = isConnected ? Math.max(entry.snapshot.limit, messages.length) : messages.length
    this.#markLoaded(entry, { limit: size, cursor: coverage.cursor, complete: coverage.complete })
  }

  async #runLoad(load: Load, kind: LoadingKind, body: (load: Load) => Promise<void>): Promise<void> {
    const { entry, isCurrent } = load
    const operation = kind === 'prefetch' ? 'session-prefetch' : `session-messages.${kind}`
    const endTrace = startSessionLoadTrace({ operation, caller: kind })
    try {
      await body(load)
      endTrace(isCurrent() ? 'complete' : 'stale')
    } catch (failure) {
      endTrace(isCurrent() ? 'error' : 'stale')
      if (!isCurrent()) return
      const error = failure instanceof Error ? failure : new Error('Session messages could not be loaded')
      markSnapshot(entry, { status: 'error', loadingKind: null, error })
    }
  }

  #load(entry: HistoryEntry, kind: LoadingKind, body: (load: Load) => Promise<void>): Promise<void> {
    const { directory } = entry.target
    const store = this.#registry.ensureChild(directory, { bootstrap: false })
    const loadEpoch = this.#loadEpoch
    const { generation } = entry.snapshot
    const isCurrent = () => {
      const isUnchanged = loadEpoch === this.#loadEpoch && generation === entry.snapshot.generation
      return !this.#isDisposed && isUnchanged && this.#registry.getChild(directory) === store
    }
    markSnapshot(entry, { status: 'loading', loadingKind: kind, error: null })
    const inflight = this.#runLoad({ entry, store, isCurrent }, kind, body).finally(() => {
      if (kind !== 'prefetch') endStartStep('session')
      if (entry.inflight !== inflight) return
      entry.inflight = null
      // A store that was replaced meanwhile left the load without a result.
      if (entry.snapshot.status === 'loading') markSnapshot(entry, { ...emptySnapshot(), generation })
      this.#retention?.schedule(directory)
    })
    entry.inflight = inflight
    return inflight
  }

  /** Answers the session's messages, or null when the load was overtaken. `epoch`: the one in which the window was asked for. */
  #commit({ entry, store, isCurrent }: Load, window: MessageWindow, epoch: number, options: CommitOptions): MessageRecord[] | null {
    // What came before the answer must be in the store before it is joined with the answer.
    this.#deliverEvents()
    return isCurrent() ? commitWindow(store, entry, window, { ...options, isOutdated: epoch < this.#historyEpoch }) : null
  }

  // ---- missed events

  /** Events were missed: every history is checked when it is next used. */
  markHistoryStale(): void {
    for (const entry of this.#entries.all()) {
      if (!entry.snapshot.resolved || entry.verifiedEpoch < this.#historyEpoch) continue
      const messages = this.#registry.getState(entry.target.directory)?.message[entry.target.sessionID] ?? []
      entry.gapAnchorID = messages.findLast(({ id }) => !entry.optimistic.has(id))?.id ?? null
    }
    this.#historyEpoch += 1
    for (const store of this.#registry.children.values()) {
      store.setState(({ part, streamedTexts }) => ({ streamedTexts: loosenTexts(streamedTexts, Object.values(part).flat()) }))
    }
  }

  /** Answers whether a check began. */
  revalidateIfStale(target: HistoryTarget): boolean {
    const entry = this.#isDisposed ? null : this.#entries.open(target)
    if (!entry?.snapshot.resolved || entry.inflight || entry.verifiedEpoch >= this.#historyEpoch) return false
    void this.refreshTail(entry.target, revalidationSize)
    return true
  }

  /** The stream stands only now: what was asked for before may lack what happened meanwhile. */
  checkEarlyHistories(): void {
    this.markHistoryStale()
    for (const entry of this.#entries.all()) {
      if (entry.inflight) void this.#queueRefresh(entry, entry.inflight, revalidationSize)
      else this.revalidateIfStale(entry.target)
    }
  }

  /** The server answers again: histories that are in use and could not be read are read now. */
  retryFailed(): void {
    for (const { snapshot, target } of this.#entries.all()) {
      if (snapshot.status === 'error' && this.#leases.isHeld(target)) void this.ensure(target)
    }
  }

  // ---- messages that this window shows before the server has them

  optimisticAdd({ message, parts, ...target }: HistoryTarget & OptimisticMessage): void {
    const entry = this.#entries.open(target)
    if (!entry) return
    const { directory, sessionID } = entry.target
    entry.optimistic.set(message.id, { message, parts })
    this.#registry.ensureChild(directory, { bootstrap: false }).setState((state) => {
      const held = state.message[sessionID] ?? []
      const messages = held.some(({ id }) => id === message.id) ? held : [...held, message]
      return { message: { ...state.message, [sessionID]: messages }, part: { ...state.part, [message.id]: parts } }
    })
  }

  optimisticRemove({ messageID, ...target }: HistoryTarget & { messageID: string }): void {
    const entry = this.#entries.open(target)
    if (!entry?.optimistic.delete(messageID)) return
    const { directory, sessionID } = entry.target
    this.#registry.update(directory, (state) => {
      const { message, part } = removeMessages(state, sessionID, new Set([messageID]))
      return { message, part: withoutKeys(part, [messageID]) }
    })
  }

  /** Whether a message of the session is still on its way. */
  isSending(target: HistoryTarget): boolean {
    return (this.#entries.open(target)?.optimistic.size ?? 0) > 0
  }

  /** The server has the message: from now on it is one like any other. */
  optimisticConfirm({ messageID, ...target }: HistoryTarget & { messageID: string }): void {
    const normalized = normalizeTarget(target)
    if (normalized) this.#entries.find(normalized)?.optimistic.delete(messageID)
  }

  // ---- changes from elsewhere

  /** A session that was just made here has no history to load. */
  initializeCreatedSession(target: HistoryTarget): void {
    const entry = this.#entries.open(target)
    if (!entry) return
    const { directory, sessionID } = entry.target
    const store = this.#registry.ensureChild(directory, { bootstrap: false })
    if (store.getState().message[sessionID]) return
    supersedeLoads(entry)
    this.#noteRead(entry, this.#historyEpoch)
    store.setState(({ message }) => ({ message: { ...message, [sessionID]: [] } }))
    this.#markLoaded(entry, { limit: firstPageSize(), cursor: undefined, complete: true })
  }

  /**
   * What was known of the history no longer holds. `messages` are those that remain; with them the coverage stays as it
   * was, since only newer ones were taken away.
   */
  invalidateSession(target: HistoryTarget, messages: readonly MessageRecord[] = []): void {
    const normalized = normalizeTarget(target)
    const entry = normalized && this.#entries.find(normalized)
    if (!entry) return
    const remaining = new Set(messages.map(({ id }) => id))
    for (const id of [...entry.optimistic.keys()]) if (!remaining.has(id)) entry.optimistic.delete(id)
    const keepsCoverage = entry.snapshot.resolved && messages.some(({ id }) => !entry.optimistic.has(id))
    supersedeLoads(entry, keepsCoverage ? { status: 'ready' } : emptySnapshot())
  }

  /** The session was deleted. */
  forgetSession(target: HistoryTarget): void {
    const normalized = normalizeTarget(target)
    const entry = normalized && this.#entries.find(normalized)
    if (entry) this.#entries.clear([entry])
  }

  invalidateDirectory(directory: string): void {
    const normalized = normalizePath(directory)
    this.#entries.clear(this.#entries.all().filter(({ target }) => target.directory === normalized))
  }

  // ---- memory

  /** Begins to drop histories that nobody uses. Answers how to stop. */
  startCacheRetention({ isActive, ...options }: Retention): () => void {
    this.#retention?.dispose()
    const retention = new HistoryRetention(this.#registry, {
      ...options,
      limit: isSmallHost() ? 6 : 20,
      isProtected: (target) => {
        const entry = this.#entries.find(target)
        return this.#leases.isHeld(target) || Boolean(entry?.inflight) || (entry?.optimistic.size ?? 0) > 0 || isActive(target)
      },
      evict: (target) => this.evictSessionHistory(target),
    })
    this.#retention = retention
    return () => {
      retention.dispose()
      if (this.#retention === retention) this.#retention = null
    }
  }

  /** Keeps the history in memory until the answered function is called. */
  retainSessionHistory(target: HistoryTarget, mode: LeaseMode = 'read'): () => void {
    const normalized = normalizeTarget(target)
    return normalized ? this.#leases.take(normalized, mode, () => this.#retention?.schedule(normalized.directory)) : () => {}
  }

  /** The next use loads a window as large as the one that is dropped. */
  evictSessionHistory(target: HistoryTarget): void {
    const entry = this.#entries.open(target)
    const store = entry && this.#registry.getChild(entry.target.directory)
    if (!entry || !store) return
    const { limit } = entry.snapshot
    this.invalidateSession(entry.target)
    entry.evicted = true
    markSnapshot(entry, { limit })
    store.setState((state) => dropSessionData(state, [entry.target.sessionID]))
  }
}

const noSnapshot = emptySnapshot()

/** Without those that are still on their way: what is read now says nothing about them. */
function heldMessages(store: ChildStore, { target, optimistic }: HistoryEntry): ReadonlySet<MessageRecord> {
  return new Set(store.getState().message[target.sessionID]?.filter(({ id }) => !optimistic.has(id)))
}

// ---- the window's own

let mounted: MessageLoader | null = null

/** The loader of this window; null while no sync provider is mounted. */
export function getMessageLoader(): MessageLoader | null {
  return mounted
}

export function setMessageLoader(loader: MessageLoader | null): void {
  mounted = loader
}
