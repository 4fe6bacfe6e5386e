/*
 * For each folder in the registry this tracks which sessions hold messages, in order of use, and
 * evicts those that are idle for too long or exceed the limit. Store changes, touches and a timer
 * all lead to schedule, which queues one cleanup per folder as a microtask. The cleanup works out
 * afresh which sessions are busy, viewed or protected, hands the rest that must go to the evict
 * callback, and sets the timer for the next expiry.
 */
import type { ChildStore, ChildStoreState } from '../directories/child-store'
import type { ChildStoreRegistry } from '../directories/child-store-registry'
import type { HistoryTarget } from './message-history'

export type RetentionOptions = {
  /** Sessions a folder. */
  limit: number
  idleTtlMs?: number
  /** False once the window talks to another server. */
  isCurrent(): boolean
  isViewed(target: HistoryTarget): boolean
  /** The history is being read, loaded or written to. */
  isProtected(target: HistoryTarget): boolean
  evict(target: HistoryTarget): void
}

type Tracked = {
  store: ChildStore
  /** The least recently used first. */
  seen: Set<string>
  /**
   * When a cleanup first found the session idle, in milliseconds. Sessions in use have no entry.
   */
  idleSince: Map<string, number>
  timer?: ReturnType<typeof setTimeout>
  unsubscribe(): void
}

/**
 * Five minutes, used when the options give no idleTtlMs.
 */
const defaultIdleTime = 300_000

/** Keeps only those histories in memory that are in use or were used lately. */
export class HistoryRetention {
  readonly #registry: ChildStoreRegistry
  readonly #options: RetentionOptions
  readonly #directories = new Map<string, Tracked>()
  readonly #pending = new Set<string>()
  readonly #unsubscribe: () => void
  #isDisposed = false

  constructor(registry: ChildStoreRegistry, options: RetentionOptions) {
    this.#registry = registry
    this.#options = options
    this.#unsubscribe = registry.subscribeRegistry(() => this.#followStores())
    this.#followStores()
  }

  /** The session was used now. */
  touch({ directory, sessionID }: HistoryTarget): void {
    const tracked = this.#directories.get(directory)
    if (!tracked) return
    // A Set keeps the order of insertion, so the id must be removed before it is added to move to
    // the end, the place of the most recently used.
    tracked.seen.delete(sessionID)
    tracked.seen.add(sessionID)
    this.schedule(directory)
  }

  /** Whether the folder has room for a history that nobody has asked for yet. It will be the first to go. */
  admitPrefetch({ directory, sessionID }: HistoryTarget): boolean {
    const tracked = this.#directories.get(directory)
    if (!tracked) return false
    const held = new Set([...tracked.seen, ...Object.keys(tracked.store.getState().message)])
    if (held.has(sessionID)) return true
    if (held.size >= this.#options.limit) return false
    // Placed in front, where surplus is taken from first. With a limit of 5 and 4 sessions held, a
    // new one is admitted; with 5 held it is refused.
    tracked.seen = new Set([sessionID, ...tracked.seen])
    return true
  }

  /** Cleans the folder up in a moment. */
  schedule(directory: string): void {
    if (this.#isDisposed || this.#pending.has(directory)) return
    this.#pending.add(directory)
    queueMicrotask(() => {
      this.#pending.delete(directory)
      const tracked = this.#directories.get(directory)
      // The folder is looked up again because its store may have been replaced or the object
      // disposed since the microtask was queued.
      if (tracked && !this.#isDisposed && this.#options.isCurrent()) this.#cleanUp(directory, tracked)
    })
  }

  dispose(): void {
    this.#isDisposed = true
    this.#unsubscribe()
    for (const tracked of this.#directories.values()) detach(tracked)
    this.#directories.clear()
  }

  #followStores(): void {
    for (const [directory, tracked] of this.#directories) {
      // A folder can come back with a new store. The old tracking is dropped here, and the loop
      // below starts anew with the sessions the new store holds.
      if (this.#registry.children.get(directory) === tracked.store) continue
      detach(tracked)
      this.#directories.delete(directory)
    }
    for (const [directory, store] of this.#registry.children) {
      if (this.#directories.has(directory)) continue
      const unsubscribe = store.subscribe((state, previous) => {
        if (mayFreeHistories(state, previous)) this.schedule(directory)
      })
      this.#directories.set(directory, { store, seen: new Set(Object.keys(store.getState().message)), idleSince: new Map(), unsubscribe })
      this.schedule(directory)
    }
  }

  #cleanUp(directory: string, tracked: Tracked): void {
    const { limit, idleTtlMs = defaultIdleTime, isViewed, isProtected, evict } = this.#options
    const { seen, idleSince, store } = tracked
    const state = store.getState()
    for (const sessionID of seen) {
      if (!(sessionID in state.message) && !isProtected({ directory, sessionID })) seen.delete(sessionID)
    }
    // Ids already present keep their place in the order; new ones join at the end as the latest
    // used.
    for (const sessionID of Object.keys(state.message)) seen.add(sessionID)

    const busy = collectBusySessionIds(state)
    const now = Date.now()
    const idle = [...seen].filter((sessionID) => {
      const target = { directory, sessionID }
      return !busy.has(sessionID) && !isViewed(target) && !isProtected(target)
    })
    // Rebuilt from the idle sessions alone, so one that was busy or viewed in between loses its
    // old time and its wait starts over.
    const idleTimes = new Map(idle.map((sessionID) => [sessionID, idleSince.get(sessionID) ?? now]))
    const expired = idle.filter((sessionID) => now - idleTimes.get(sessionID)! >= idleTtlMs)
    const kept = idle.filter((sessionID) => !expired.includes(sessionID))
    // Sessions in use count towards the size but are never taken. With a limit of 10, 14 seen and
    // 2 expired, the 2 least recently used idle ones go too; if just 1 is left to take, the folder
    // stays above its limit.
    const surplus = kept.slice(0, Math.max(0, seen.size - expired.length - limit))

    for (const sessionID of [...expired, ...surplus]) {
      seen.delete(sessionID)
      idleTimes.delete(sessionID)
      evict({ directory, sessionID })
    }
    tracked.idleSince = idleTimes
    clearTimeout(tracked.timer)
    tracked.timer = undefined
    if (idleTimes.size === 0) return
    // The timer aims at the session that expires first: idle for 100,000 ms with a limit of
    // 300,000 ms, it waits another 200,000 ms.
    const wait = Math.max(0, Math.min(...idleTimes.values()) + idleTtlMs - now)
    tracked.timer = setTimeout(() => this.schedule(directory), wait)
  }
}

function detach({ unsubscribe, timer }: Tracked): void {
  unsubscribe()
  clearTimeout(timer)
}

/**
 * These are the parts of the state that the cleanup reads. A new slice that counts as busy must be
 * added here as well, or its end would not schedule a cleanup.
 */
function mayFreeHistories(state: ChildStoreState, previous: ChildStoreState): boolean {
  return (
    state.message !== previous.message ||
    state.session_status !== previous.session_status ||
    state.permission !== previous.permission ||
    state.form !== previous.form
  )
}

/** Sessions at work or waiting for the user. */
function collectBusySessionIds(state: ChildStoreState): Set<string> {
  // An empty list of requests does not make a session busy, so an id may stay in these records
  // after its last request was answered.
  const requests = [...Object.entries(state.permission), ...Object.entries(state.form)]
  return new Set([
    ...Object.entries(state.session_status).flatMap(([id, { type }]) => (type === 'idle' ? [] : id)),
    ...requests.flatMap(([id, list]) => (list.length > 0 ? id : [])),
  ])
}
