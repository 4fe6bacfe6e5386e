import { keyOf } from './history-entries'
import type { HistoryTarget } from './message-history'

/** "read": somebody goes through all of it. "rendered": it is on screen. */
export type LeaseMode = 'read' | 'rendered'

/** Counts who needs which history. */
export class HistoryLeases {
  readonly #counts = new Map<string, Record<LeaseMode, number>>()

  /** `onRelease` runs when the answered function is called for the first time. */
  take(target: HistoryTarget, mode: LeaseMode, onRelease: () => void): () => void {
    const key = keyOf(target)
    const counts = this.#counts.get(key) ?? { read: 0, rendered: 0 }
    this.#counts.set(key, counts)
    counts[mode] += 1
    let isReleased = false
    return () => {
      if (isReleased) return
      isReleased = true
      counts[mode] -= 1
      if (counts.read + counts.rendered === 0) this.#counts.delete(key)
      onRelease()
    }
  }

  isHeld(target: HistoryTarget): boolean {
    return this.#counts.has(keyOf(target))
  }

  isRead(target: HistoryTarget): boolean {
    return (this.#counts.get(keyOf(target))?.read ?? 0) > 0
  }
}
