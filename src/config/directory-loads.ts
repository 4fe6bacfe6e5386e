import { pause } from '../lib/pause'
import { captureRuntime } from '../runtime/runtime-guard'

type LoadOptions<Value> = {
  /** `isForced`: whoever asked knows of a change. */
  read(directory: string | null, signal: AbortSignal, isForced: boolean): Promise<Value>
  /** Takes what was read. Answers false when it does not hold for long: the next load then asks again. */
  take(directory: string | null, value: Value): boolean
  /** What was known before stays. */
  fail(error: unknown, directory: string | null): void
  showLoading(isLoading: boolean): void
  /** Drops what is kept elsewhere and outdated as well. */
  forget?(directory: string | null): void
  /** How often it is tried before it counts as failed, and how much longer the pause gets after each attempt. */
  attempts?: number
  pauseStep?: number
}

/** Long enough for everything that mounts at once, short enough that nobody sees an old value. */
const freshTime = 5_000

/** The key of a folder in the catalogues; without a folder it is the user's own configuration. */
export function catalogueKey(directory: string | null): string {
  return directory ?? '__default__'
}

/**
 * Reads something that every folder has of its own. What was just read is not asked for again, and whoever asks meanwhile
 * shares the answer. Nobody gets one from before a change: `invalidate` stops a reading under way, and it begins anew.
 */
export class DirectoryLoads<Value> {
  readonly #options: LoadOptions<Value>
  readonly #running = new Map<string, { result: Promise<boolean>; controller: AbortController }>()
  readonly #loadedAt = new Map<string, number>()
  readonly #failures = new Map<string, unknown>()

  constructor(options: LoadOptions<Value>) {
    this.#options = options
  }

  /** Answers whether what the store holds is current. Never fails. */
  load(directory: string | null, { force = false } = {}): Promise<boolean> {
    const key = catalogueKey(directory)
    if (force) this.invalidate(directory)
    if (this.isFresh(directory)) return Promise.resolve(true)
    const shared = this.#running.get(key)
    if (shared) return shared.result
    const controller = new AbortController()
    const result = this.#run(directory, controller.signal, force)
    this.#running.set(key, { result, controller })
    this.#options.showLoading(true)
    return result
  }

  async #run(directory: string | null, signal: AbortSignal, isForced: boolean): Promise<boolean> {
    const runtime = captureRuntime()
    const reading = await this.#read(directory, signal, isForced).then(
      (value) => ({ value }),
      (error: unknown) => ({ error }),
    )
    if (!runtime.isCurrent()) return false
    if (signal.aborted) return this.load(directory)
    const key = catalogueKey(directory)
    this.#running.delete(key)
    const isTaken = 'value' in reading
    if (isTaken) this.#failures.delete(key)
    else this.#failures.set(key, reading.error)
    if (!isTaken) this.#options.fail(reading.error, directory)
    else if (this.#options.take(directory, reading.value)) this.#loadedAt.set(key, Date.now())
    this.#options.showLoading(this.#running.size > 0)
    return isTaken
  }

  async #read(directory: string | null, signal: AbortSignal, isForced: boolean): Promise<Value> {
    const { read, attempts = 1, pauseStep = 0 } = this.#options
    for (let attempt = 1; ; attempt += 1) {
      try {
        return await read(directory, signal, isForced)
      } catch (error) {
        if (signal.aborted || attempt === attempts) throw error
        await pause(pauseStep * attempt)
        signal.throwIfAborted()
      }
    }
  }

  isFresh(directory: string | null): boolean {
    return Date.now() - (this.#loadedAt.get(catalogueKey(directory)) ?? -Infinity) < freshTime
  }

  /** The error of the last reading; undefined: it went well. */
  whyFailed(directory: string | null): unknown {
    return this.#failures.get(catalogueKey(directory))
  }

  /** Something changed: what was read, or is being read, says nothing any more. */
  invalidate(directory: string | null): void {
    const key = catalogueKey(directory)
    this.#loadedAt.delete(key)
    this.#running.get(key)?.controller.abort()
    this.#running.delete(key)
    this.#options.forget?.(directory)
  }

  /** For a change of server. */
  reset(): void {
    for (const { controller } of this.#running.values()) controller.abort()
    this.#running.clear()
    this.#loadedAt.clear()
    this.#failures.clear()
    this.#options.showLoading(false)
  }
}
