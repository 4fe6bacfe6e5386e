type Target = { id: string; directory: string }
type Wish = { id: string; directory?: string | null }
type Reason = 'hover' | 'neighbor'

type Loader = {
  /** Asked when a session is scheduled, and again when its turn comes. */
  isNeeded(target: Target): boolean
  load(target: Target): Promise<unknown>
}

/** A pointer that only passes over a row asks for nothing. */
const delay = 150
const capacity = 6
const maxInFlight = 2

const keyOf = ({ id, directory }: Wish) => `${id}\n${directory}`

export class PrefetchQueue {
  readonly #loader: Loader
  readonly #timers = new Map<string, { timer: ReturnType<typeof setTimeout>; reason: Reason }>()
  readonly #inFlight = new Set<string>()
  #queue: Target[] = []

  constructor(loader: Loader) {
    this.#loader = loader
  }

  schedule({ id, directory }: Wish, reason: Reason = 'hover'): void {
    if (!id || !directory) return
    const target = { id, directory }
    const key = keyOf(target)
    if (this.#inFlight.has(key) || this.#queue.some((queued) => keyOf(queued) === key) || !this.#loader.isNeeded(target)) return
    const pending = this.#timers.get(key)
    if (pending?.reason === 'neighbor' && reason === 'hover') return
    clearTimeout(pending?.timer)
    const timer = setTimeout(() => {
      this.#timers.delete(key)
      this.#queue = [...this.#queue, target].slice(-capacity)
      this.#pump()
    }, delay)
    this.#timers.set(key, { timer, reason })
  }

  /** The pointer or the focus left the row. What is wanted for another reason goes on. */
  cancel(session: Wish): void {
    const pending = this.#timers.get(keyOf(session))
    if (pending?.reason !== 'hover') return
    clearTimeout(pending.timer)
    this.#timers.delete(keyOf(session))
  }

  /** Drops all that has not begun. */
  reset(): void {
    for (const { timer } of this.#timers.values()) clearTimeout(timer)
    this.#timers.clear()
    this.#queue = []
  }

  #pump(): void {
    while (this.#inFlight.size < maxInFlight && this.#queue.length > 0) {
      const target = this.#queue.shift()!
      if (!this.#loader.isNeeded(target)) continue
      this.#inFlight.add(keyOf(target))
      // Whoever opens the session will hear of a failure.
      void this.#loader
        .load(target)
        .catch(() => {})
        .then(() => {
          this.#inFlight.delete(keyOf(target))
          this.#pump()
        })
    }
  }
}
