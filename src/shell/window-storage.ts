import type { PersistStorage, StorageValue } from 'zustand/middleware'
import { isRecord } from '../lib/is-record'
import { registerPageHideFlush } from '../runtime/storage'

type Entries = Record<string, unknown>

/** Joins what is stored in a field with what this window changed in it: `known` is its value before, `own` after. */
export type Join = (stored: unknown, known: unknown, own: unknown) => unknown

export type WindowStorage<State> = PersistStorage<State> & {
  /** These values are in the record already; only what differs from them counts as changed by this window. */
  markSaved(state: Partial<State>): void
  /** Writes what is waiting. Also happens by itself, soon after a change and before the page goes away. */
  flush(): void
}

/** A record holds a whole store, so a value that changes with every frame must not write it as often. */
const writeDelay = 100

/**
 * Keeps a store's state in the browser, where all windows share one record. Each window has a state of its own that goes
 * its own way, so a window writes only the fields it changed, onto the record as it then is.
 */
export function createWindowStorage<State extends object>(joins: { [Field in keyof State]?: Join } = {}): WindowStorage<State> {
  let saved: Partial<State> = {}
  /** Of the record as last seen; none yet: -1. */
  let storedVersion = -1
  let waiting: { name: string; value: StorageValue<State> } | null = null
  let timer: ReturnType<typeof setTimeout> | undefined

  const flush = () => {
    clearTimeout(timer)
    timer = undefined
    if (!waiting) return
    const { name, value } = waiting
    const changed = (Object.keys(value.state) as (keyof State)[]).filter((field) => value.state[field] !== saved[field])
    try {
      if (changed.length > 0 || storedVersion < versionOf(value)) {
        const record = putTogether(readRecord<State>(name), value, changed)
        browserStorage()?.setItem(name, JSON.stringify(record))
        storedVersion = versionOf(record)
      }
      saved = value.state
      waiting = null
    } catch (error) {
      // The state goes out with the next change.
      console.warn(`Failed to save "${name}":`, error)
    }
  }

  const putTogether = (stored: StorageValue<State> | null, value: StorageValue<State>, changed: (keyof State)[]) => {
    // An older record is replaced whole. A newer one comes from a window that was loaded after an update.
    if (!stored || versionOf(stored) < versionOf(value)) return value
    const changes = changed.map((field) => {
      const own = value.state[field]
      return [field, joins[field]?.(stored.state[field], saved[field], own) ?? own]
    })
    return { ...stored, state: { ...stored.state, ...Object.fromEntries(changes) } }
  }

  registerPageHideFlush(flush)
  return {
    getItem(name) {
      flush()
      const record = readRecord<State>(name)
      storedVersion = record ? versionOf(record) : -1
      return record
    },
    setItem(name, value) {
      waiting = { name, value }
      timer ??= setTimeout(flush, writeDelay)
    },
    removeItem(name) {
      waiting = null
      storedVersion = -1
      browserStorage()?.removeItem(name)
    },
    markSaved(state) {
      saved = { ...saved, ...state }
    },
    flush,
  }
}

/** For fields that are tables: entries that only other windows changed stay as they are. */
export const joinEntries: Join = (stored, known, own) => {
  const [before, after] = [isRecord(known) ? known : {}, isRecord(own) ? own : {}]
  const kept = Object.entries(isRecord(stored) ? stored : {}).filter(([key]) => key in after || !(key in before))
  return { ...Object.fromEntries(kept), ...changedEntries(before, after) }
}

export function changedEntries(before: Entries, after: Entries): Entries {
  return Object.fromEntries(Object.entries(after).filter(([key, value]) => value !== before[key]))
}

function versionOf(record: StorageValue<unknown>): number {
  return record.version ?? 0
}

function browserStorage(): Storage | null {
  try {
    return globalThis.window?.localStorage ?? null
  } catch {
    return null
  }
}

/** A record that can't be read counts as none: the store starts with its defaults, and its next write replaces it. */
function readRecord<State>(name: string): StorageValue<State> | null {
  const text = browserStorage()?.getItem(name)
  if (text == null) return null
  try {
    const record: unknown = JSON.parse(text)
    if (isRecord(record) && isRecord(record.state)) return record as StorageValue<State>
    console.warn(`The stored record "${name}" has no state and is not used.`)
  } catch (error) {
    console.warn(`The stored record "${name}" can't be read and is not used:`, error)
  }
  return null
}
