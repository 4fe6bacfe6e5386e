import { normalizePath } from '../../lib/paths'
import type { BootstrapDemand, BootstrapPriority } from './bootstrap-demand'
import {
  type BootstrapFailure,
  BootstrapQueue,
  type BootstrapSettings,
  type BootstrapState,
  type InitializationState,
} from './bootstrap-queue'
import { type ChildStore, type ChildStoreState, createChildStore } from './child-store'
import { chooseStoresToEvict } from './store-eviction'

type RegistrySettings = BootstrapSettings & { onDispose(directory: string): void }
type EnsureChildOptions = { bootstrap?: boolean; priority?: BootstrapPriority; reason?: string }

/** The stores of all folders: made on demand, read in order of urgency, dropped when nobody has used them for long. */
export class ChildStoreRegistry {
  /** By normalised folder, in the order in which they were made. */
  readonly children: ReadonlyMap<string, ChildStore>
  readonly #children = new Map<string, ChildStore>()
  readonly #seedsSessions: (directory: string) => boolean
  readonly #queue: BootstrapQueue
  readonly #lastAccess = new Map<string, number>()
  readonly #pins = new Map<string, number>()
  readonly #listeners = new Set<() => void>()
  #onDispose: (directory: string) => void = () => {}
  #isEvictionScheduled = false

  constructor({ seedsSessions = () => true }: { seedsSessions?: (directory: string) => boolean } = {}) {
    this.children = this.#children
    this.#seedsSessions = seedsSessions
    this.#queue = new BootstrapQueue({
      ensure: (directory) => this.ensureChild(directory, { bootstrap: false }),
      get: (directory) => this.#children.get(directory),
      isComplete: (directory) => this.#children.get(directory)?.getState().status === 'complete',
    })
  }

  /** Begins to read folders. Answers how to stop. */
  configure({ onDispose, ...settings }: RegistrySettings): () => void {
    this.#onDispose = onDispose
    return this.#queue.configure(settings)
  }

  // ---- stores

  /** Makes the store when there is none. Throws without a folder. */
  ensureChild(
    directory: string,
    { bootstrap = true, priority = 'selected', reason = 'action-demand' }: EnsureChildOptions = {},
  ): ChildStore {
    const key = normalizePath(directory)
    if (!key) throw new Error('No directory provided to ensureChild')
    const held = this.#children.get(key)
    const store = held ?? createChildStore(key, this.#seedsSessions(key))
    if (!held) {
      this.#children.set(key, store)
      this.#notify()
    }
    this.mark(key)
    if (bootstrap && store.getState().status === 'loading') this.requestBootstrap({ directory: key, priority, reason })
    return store
  }

  getChild(directory: string): ChildStore | undefined {
    return this.#children.get(directory) ?? this.#children.get(normalizePath(directory))
  }

  getState(directory: string): ChildStoreState | undefined {
    return this.getChild(directory)?.getState()
  }

  update(directory: string, change: (state: ChildStoreState) => Partial<ChildStoreState>): void {
    this.getChild(directory)?.setState(change)
  }

  // ---- use

  /** Notes that the store was used now. */
  mark(directory: string): void {
    const key = normalizePath(directory)
    if (!this.#children.has(key)) return
    this.#lastAccess.set(key, Date.now())
    if (this.#isEvictionScheduled) return
    this.#isEvictionScheduled = true
    queueMicrotask(() => {
      this.#isEvictionScheduled = false
      this.runEviction()
    })
  }

  /** Keeps the store until it is unpinned as often. */
  pin(directory: string): void {
    const key = normalizePath(directory)
    if (!key) return
    this.#pins.set(key, (this.#pins.get(key) ?? 0) + 1)
    this.mark(key)
  }

  unpin(directory: string): void {
    const key = normalizePath(directory)
    const count = this.#pins.get(key) ?? 0
    if (count > 1) this.#pins.set(key, count - 1)
    else if (this.#pins.delete(key)) this.runEviction()
  }

  pinned(directory: string): boolean {
    return this.#pins.has(normalizePath(directory))
  }

  // ---- reading folders

  requestBootstrap(demand: BootstrapDemand): void {
    this.#queue.request(demand)
  }

  /** A view tells which folders it needs; the list replaces its former one. */
  setBootstrapDemand(owner: string, demands: readonly BootstrapDemand[]): void {
    this.#queue.setDemands(owner, demands)
  }

  clearBootstrapDemand(owner: string): void {
    this.#queue.clearDemands(owner)
  }

  getBootstrapState(directory: string): BootstrapState | undefined {
    return this.#queue.state(normalizePath(directory))
  }

  getBootstrapFailure(directory: string): BootstrapFailure | undefined {
    return this.#queue.failure(normalizePath(directory))
  }

  /** Of the folder's configuration, statuses and requests, which are read beside its sessions. */
  getInitializationState(directory: string): InitializationState | undefined {
    return this.#queue.initialization(normalizePath(directory))?.state
  }

  getInitializationFailure(directory: string): BootstrapFailure | undefined {
    return this.#queue.initialization(normalizePath(directory))?.failure
  }

  subscribeBootstrap(listener: () => void): () => void {
    return this.#queue.subscribe(listener)
  }

  /**
   * Events may have been missed: every folder is read again, at once where somebody looks or the agent works, else when
   * it is next needed. Answers the folders that will be read now.
   */
  refreshAfterStreamRestart(currentDirectory?: string | null): Set<string> {
    const read = [...this.#children].flatMap(([directory, store]) => (store.getState().status === 'loading' ? [] : directory))
    return this.#queue.refresh(read, normalizePath(currentDirectory), (directory) => {
      const state = this.getState(directory)
      return state !== undefined && (hasPendingRequests(state) || isAnySessionAtWork(state))
    })
  }

  /** Reads those of the outdated folders that hold one of these sessions. */
  refreshStaleDirectoriesWithActiveSessions(activeSessionIds: Iterable<string>): Set<string> {
    const active = new Set(activeSessionIds)
    return this.#queue.refreshStale((directory) => {
      return this.getState(directory)?.session.some(({ id }) => active.has(id)) ?? false
    })
  }

  retryFailedBootstraps(): Set<string> {
    return this.#queue.retryFailed()
  }

  // ---- dropping stores

  /** Somebody must answer a permission request or a form of this folder. */
  hasPendingBlockingRequestsForDirectory(directory: string): boolean {
    const state = this.getState(directory)
    return state !== undefined && hasPendingRequests(state)
  }

  #isKept(directory: string): boolean {
    return this.#pins.has(directory) || this.#queue.hasForegroundDemand(directory) || this.hasPendingBlockingRequestsForDirectory(directory)
  }

  runEviction(except?: string): void {
    const stores = [...this.#children.keys()].map((directory) => ({ directory, lastAccessAt: this.#lastAccess.get(directory) ?? 0 }))
    for (const directory of chooseStoresToEvict(stores, Date.now(), (one) => this.#isKept(one))) {
      if (directory !== normalizePath(except)) this.disposeDirectory(directory)
    }
  }

  /** Answers whether the store is gone: one that is in use or being read stays. */
  disposeDirectory(directory: string): boolean {
    const key = normalizePath(directory)
    if (!this.#children.has(key) || this.#isKept(key) || this.#queue.isAtWork(key)) return false
    this.#queue.forget(key)
    this.#lastAccess.delete(key)
    this.#children.delete(key)
    this.#notify()
    this.#onDispose(key)
    return true
  }

  /** Drops everything that came from a server the window has left. What views demand is read anew from the next one. */
  reset(): void {
    this.#queue.clear()
    this.#dropStores()
  }

  disposeAll(): void {
    this.#queue.dispose()
    this.#dropStores()
    this.#pins.clear()
  }

  #dropStores(): void {
    this.#children.clear()
    this.#lastAccess.clear()
    this.#notify()
  }

  // ---- subscriptions

  #notify(): void {
    for (const listener of [...this.#listeners]) listener()
  }

  /** Told when a store comes or goes. */
  subscribeRegistry(listener: () => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  /** Told when a store comes or goes, and of each store's changes to what the selector answers. */
  subscribeAllSelected(selector: (state: ChildStoreState) => unknown, listener: () => void): () => void {
    const subscriptions = new Map<ChildStore, () => void>()
    const follow = () => {
      const stores = new Set(this.#children.values())
      for (const [store, unsubscribe] of subscriptions) {
        if (stores.has(store)) continue
        unsubscribe()
        subscriptions.delete(store)
      }
      for (const store of stores) {
        if (subscriptions.has(store)) continue
        subscriptions.set(
          store,
          store.subscribe((state, previous) => {
            if (!Object.is(selector(state), selector(previous))) listener()
          }),
        )
      }
    }
    follow()
    const unsubscribeRegistry = this.subscribeRegistry(() => {
      follow()
      listener()
    })
    return () => {
      unsubscribeRegistry()
      for (const unsubscribe of subscriptions.values()) unsubscribe()
      subscriptions.clear()
    }
  }
}

function hasPendingRequests({ permission, form }: ChildStoreState): boolean {
  return [...Object.values(permission), ...Object.values(form)].some((requests) => requests.length > 0)
}

function isAnySessionAtWork({ session_status: statuses }: ChildStoreState): boolean {
  return Object.values(statuses).some(({ type }) => type !== 'idle')
}

// ---- the window's own

let mounted: ChildStoreRegistry | null = null

/** Null while no sync provider is mounted. */
export function getChildStoreRegistry(): ChildStoreRegistry | null {
  return mounted
}

export function setChildStoreRegistry(registry: ChildStoreRegistry | null): void {
  mounted = registry
}
