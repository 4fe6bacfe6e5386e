import { normalizePath } from '../../lib/paths'
import type { HistoryTarget, MessageLoaderSnapshot, OptimisticMessage } from './message-history'
import { firstPageSize } from './message-window'

/** What the loader knows of one session's history. */
export type HistoryEntry = {
  target: HistoryTarget
  snapshot: MessageLoaderSnapshot
  listeners: Set<() => void>
  inflight: Promise<void> | null
  queuedRefresh: Promise<void> | null
  queuedRefreshLimit: number
  optimistic: Map<string, OptimisticMessage>
  /** The history was dropped from memory. */
  evicted: boolean
  /** The epoch in which the history was last read. */
  verifiedEpoch: number
  /** The newest message that was held when events were missed. */
  gapAnchorID: string | null
}

export function emptySnapshot(): MessageLoaderSnapshot {
  return {
    status: 'idle',
    loadingKind: null,
    error: null,
    resolved: false,
    limit: firstPageSize(),
    cursor: undefined,
    complete: false,
    generation: 0,
  }
}

/** Null for a target that names no folder or no session. */
export function normalizeTarget({ directory, sessionID }: HistoryTarget): HistoryTarget | null {
  const folder = normalizePath(directory)
  return folder && sessionID ? { directory: folder, sessionID } : null
}

export class HistoryEntries {
  readonly #entries = new Map<string, HistoryEntry>()

  /** The entry of a normalised target, if there is one. */
  find(target: HistoryTarget): HistoryEntry | undefined {
    return this.#entries.get(keyOf(target))
  }

  /** Makes the entry when there is none. */
  open(target: HistoryTarget): HistoryEntry | null {
    const normalized = normalizeTarget(target)
    if (!normalized) return null
    const held = this.find(normalized)
    if (held) return held
    const entry: HistoryEntry = {
      target: normalized,
      snapshot: emptySnapshot(),
      listeners: new Set(),
      inflight: null,
      queuedRefresh: null,
      queuedRefreshLimit: 0,
      optimistic: new Map(),
      evicted: false,
      verifiedEpoch: 0,
      gapAnchorID: null,
    }
    this.#entries.set(keyOf(normalized), entry)
    return entry
  }

  all(): HistoryEntry[] {
    return [...this.#entries.values()]
  }

  /** Forgets what is known. A view that follows an entry sees it empty, and goes on following it. */
  clear(entries: readonly HistoryEntry[]): void {
    for (const entry of entries) {
      if (entry.listeners.size === 0) this.#entries.delete(keyOf(entry.target))
      entry.optimistic.clear()
      entry.evicted = false
      entry.verifiedEpoch = 0
      entry.gapAnchorID = null
      supersedeLoads(entry, emptySnapshot())
    }
  }
}

export function keyOf({ directory, sessionID }: HistoryTarget): string {
  return `${directory}\n${sessionID}`
}

export function markSnapshot(entry: HistoryEntry, change: Partial<MessageLoaderSnapshot>): void {
  entry.snapshot = { ...entry.snapshot, ...change }
  for (const listener of [...entry.listeners]) listener()
}

/** Overtakes whatever is being loaded. */
export function supersedeLoads(entry: HistoryEntry, change: Partial<MessageLoaderSnapshot> = {}): void {
  entry.inflight = null
  entry.queuedRefresh = null
  entry.queuedRefreshLimit = 0
  markSnapshot(entry, { ...change, loadingKind: null, error: null, generation: entry.snapshot.generation + 1 })
}
