// The browser's storage, written a moment later: any number of changes in one task costs one write a key.

// ---- saving before the page goes away

const pageHideFlushes = new Set<() => void>()
let isWatchingPage = false

/** Runs `flush` when the page is hidden, frozen or closed: the last moment to write what was put off. Answers how to stop. */
export function registerPageHideFlush(flush: () => void): () => void {
  pageHideFlushes.add(flush)
  watchPage()
  return () => void pageHideFlushes.delete(flush)
}

function watchPage(): void {
  if (isWatchingPage || typeof window === 'undefined') return
  isWatchingPage = true
  const flushAll = () => {
    for (const registered of pageHideFlushes) registered()
  }
  try {
    window.addEventListener('pagehide', flushAll, { capture: true })
    window.addEventListener('beforeunload', flushAll, { capture: true })
    document.addEventListener('freeze', flushAll)
    document.addEventListener('visibilitychange', () => {
      if (document.visibilityState === 'hidden') flushAll()
    })
  } catch {
    // A host without these events: writes still happen after each task.
  }
}

// ---- putting writes off

type PendingWork<Value> = {
  writes: Map<string, Value>
  removals: Set<string>
  set(key: string, value: Value): void
  remove(key: string): void
  drop(): void
}

/** A key is never both to be written and to be removed. What fails waits for the next flush. */
function createPendingWork<Value>(write: (key: string, value: Value) => void, remove: (key: string) => void): PendingWork<Value> {
  let writes = new Map<string, Value>()
  let removals = new Set<string>()
  let scheduled: ReturnType<typeof setTimeout> | null = null

  const flush = () => {
    if (scheduled !== null) clearTimeout(scheduled)
    scheduled = null
    const [dueWrites, dueRemovals] = [writes, removals]
    writes = new Map()
    removals = new Set()
    for (const [key, value] of dueWrites) {
      try {
        write(key, value)
      } catch (error) {
        console.warn('Failed to persist deferred storage value', error)
        if (!writes.has(key) && !removals.has(key)) writes.set(key, value)
      }
    }
    for (const key of dueRemovals) {
      try {
        remove(key)
      } catch (error) {
        console.warn('Failed to remove deferred storage value', error)
        if (!writes.has(key)) removals.add(key)
      }
    }
  }
  const schedule = () => {
    scheduled ??= setTimeout(flush, 0)
  }
  registerPageHideFlush(flush)

  return {
    get writes() {
      return writes
    },
    get removals() {
      return removals
    },
    set(key, value) {
      removals.delete(key)
      writes.set(key, value)
      schedule()
    },
    remove(key) {
      writes.delete(key)
      removals.add(key)
      schedule()
    },
    drop() {
      writes.clear()
      removals.clear()
      if (scheduled !== null) clearTimeout(scheduled)
      scheduled = null
    },
  }
}

/** What a store's storage must offer; it may answer later, like that of a phone. */
export type TextStorage = {
  getItem(key: string): string | null | Promise<string | null>
  setItem(key: string, value: string): unknown
  removeItem(key: string): unknown
}

export type JsonStorage = {
  getItem<Value>(key: string): Value | null | Promise<Value | null>
  setItem<Value>(key: string, value: Value): void
  removeItem(key: string): void
}

type JsonOptions = {
  replacer?: (key: string, value: unknown) => unknown
  reviver?: (key: string, value: unknown) => unknown
}

/** Keeps structured values as JSON. Answers nothing when the storage can't be had. */
export function createDeferredJsonStorage(getStorage: () => TextStorage, options: JsonOptions = {}): JsonStorage | undefined {
  let storage: TextStorage
  try {
    storage = getStorage()
  } catch {
    return undefined
  }
  const pending = createPendingWork<unknown>(
    (key, value) => void storage.setItem(key, JSON.stringify(value, options.replacer)),
    (key) => void storage.removeItem(key),
  )
  const parse = <Value>(key: string, text: string | null): Value | null => {
    if (text === null) return null
    try {
      return JSON.parse(text, options.reviver) as Value
    } catch {
      try {
        storage.removeItem(key)
      } catch {
        // The entry reads as nothing either way.
      }
      return null
    }
  }
  return {
    getItem<Value>(key: string) {
      if (pending.writes.has(key)) return (pending.writes.get(key) ?? null) as Value | null
      if (pending.removals.has(key)) return null
      const text = storage.getItem(key)
      return text instanceof Promise ? text.then((stored) => parse<Value>(key, stored)) : parse<Value>(key, text)
    },
    setItem: (key, value) => pending.set(key, value),
    removeItem: (key) => pending.remove(key),
  }
}

/** The same for texts. `key` and `length` don't know of writes still to come. */
export function createDeferredStorage(storage: Storage): Storage {
  const pending = createPendingWork<string>(
    (key, value) => storage.setItem(key, value),
    (key) => storage.removeItem(key),
  )
  return {
    getItem: (key) => pending.writes.get(key) ?? (pending.removals.has(key) ? null : storage.getItem(key)),
    setItem: (key, value) => pending.set(key, String(value)),
    removeItem: (key) => pending.remove(key),
    clear() {
      pending.drop()
      storage.clear()
    },
    key: (index) => storage.key(index),
    get length() {
      return storage.length
    },
  }
}

// ---- a browser that refuses to store

/** Keeps in memory what the browser refuses, so that it lasts at least as long as the page. */
export function createFallbackStorage(primary: Storage): Storage {
  const memory = new Map<string, string>()
  /** Keys that the browser would not remove. */
  const hidden = new Set<string>()

  const primaryKeys = () => {
    const keys: string[] = []
    try {
      for (let index = 0; index < primary.length; index += 1) {
        const key = primary.key(index)
        if (key !== null) keys.push(key)
      }
    } catch {
      // Nothing can be listed.
    }
    return keys
  }
  const remove = (key: string) => {
    try {
      primary.removeItem(key)
      hidden.delete(key)
    } catch {
      hidden.add(key)
    }
  }
  const keys = () => [...primaryKeys().filter((key) => !hidden.has(key) && !memory.has(key)), ...memory.keys()]

  return {
    getItem(key) {
      const held = memory.get(key)
      if (held !== undefined) return held
      if (hidden.has(key)) return null
      try {
        return primary.getItem(key)
      } catch {
        return null
      }
    },
    setItem(key, value) {
      try {
        primary.setItem(key, value)
        memory.delete(key)
        hidden.delete(key)
      } catch {
        remove(key)
        memory.set(key, value)
      }
    },
    removeItem(key) {
      remove(key)
      memory.delete(key)
    },
    clear() {
      const listed = primaryKeys()
      try {
        primary.clear()
        hidden.clear()
      } catch {
        for (const key of listed) hidden.add(key)
      }
      memory.clear()
    },
    key: (index) => keys()[index] ?? null,
    get length() {
      return keys().length
    },
  }
}

function createMemoryStorage(): Storage {
  const values = new Map<string, string>()
  return {
    getItem: (key) => values.get(key) ?? null,
    setItem: (key, value) => void values.set(key, value),
    removeItem: (key) => void values.delete(key),
    clear: () => values.clear(),
    key: (index) => [...values.keys()][index] ?? null,
    get length() {
      return values.size
    },
  }
}

// ---- the two storages the application uses

/** The browser's local storage; one in memory where a browser forbids it. */
function browserStorage(): Storage {
  try {
    if (typeof window !== 'undefined' && window.localStorage) return window.localStorage
  } catch {
    // Private windows and blocked cookies.
  }
  return createMemoryStorage()
}

let localStorageOfWindow: Storage | null = null

/** For single texts. Never throws; what the browser refuses lasts until the page closes. */
export function getLocalStorage(): Storage {
  localStorageOfWindow ??= createDeferredStorage(createFallbackStorage(browserStorage()))
  return localStorageOfWindow
}

/** For stores that keep their state over a reload: `persist(..., { name, storage: persistedStoreStorage })`. */
export const persistedStoreStorage = createDeferredJsonStorage(browserStorage)
