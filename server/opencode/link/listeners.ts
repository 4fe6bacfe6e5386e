import type { Log } from '../../log'

/** Whom something is told. One listener that fails keeps nothing from the others. */
export class Listeners<Told extends unknown[]> {
  readonly #all = new Set<(...told: Told) => void>()

  constructor(
    private readonly log: Log,
    /** What they are told of, for the log. */
    private readonly subject: string,
  ) {}

  add(listener: (...told: Told) => void): () => void {
    this.#all.add(listener)
    return () => this.#all.delete(listener)
  }

  tell(...told: Told): void {
    for (const listener of this.#all) {
      try {
        listener(...told)
      } catch (error) {
        this.log.warn('opencode', `${this.subject} could not be handled`, error)
      }
    }
  }
}
