export type Held<Value> = { value: Value; readAt: number }

type Options<Value> = {
  load: (keys: string[]) => Promise<Map<string, Value>>
  /** How long a value counts as new, in milliseconds. */
  lifeOf: (value: Value) => number
  /** What is known, or being read already, is too old. */
  isFresh: boolean
}

const mostHeld = 2_000

/** Reads many values in few questions, once for all who ask. What can't be read now stays as it was. */
export class CollectedReads<Value> {
  readonly #held = new Map<string, Held<Value>>()
  readonly #running = new Map<string, Promise<unknown>>()

  /** Rejects only where something was never read. */
  async read(
    keys: readonly string[],
    { load, lifeOf, isFresh }: Options<Value>,
  ): Promise<{ held: Map<string, Held<Value>>; problem?: string }> {
    const isNew = (held: Held<Value> | undefined) => held !== undefined && Date.now() - held.readAt < lifeOf(held.value)
    const wanted = [...new Set(keys)].filter((key) => isFresh || !isNew(this.#held.get(key)))
    const awaited = isFresh ? [] : wanted.flatMap((key) => this.#running.get(key) ?? [])
    const missing = wanted.filter((key) => isFresh || !this.#running.has(key))
    if (missing.length > 0) awaited.push(this.#load(missing, load))
    const failure = (await Promise.allSettled(awaited)).find((result) => result.status === 'rejected')
    const held = new Map(
      keys.flatMap((key) => {
        const found = this.#held.get(key)
        return found ? [[key, found] as const] : []
      }),
    )
    if (!failure) return { held }
    if (held.size < new Set(keys).size) throw failure.reason
    return { held, problem: (failure.reason as Error).message }
  }

  async #load(keys: string[], load: Options<Value>['load']): Promise<void> {
    const readAt = Date.now()
    const loading = load(keys)
    for (const key of keys) this.#running.set(key, loading)
    try {
      for (const [key, value] of await loading) {
        // A newer question may have been answered first.
        if ((this.#held.get(key)?.readAt ?? 0) > readAt) continue
        this.#held.delete(key)
        this.#held.set(key, { value, readAt })
      }
      for (const key of this.#held.keys()) {
        if (this.#held.size <= mostHeld) break
        this.#held.delete(key)
      }
    } finally {
      for (const key of keys) if (this.#running.get(key) === loading) this.#running.delete(key)
    }
  }
}
