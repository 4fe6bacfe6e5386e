import { withPlainLineEnds } from '../../lib/line-ends'
import { captureRuntime } from '../../runtime/runtime-guard'

/** What was to be saved would have replaced what somebody else wrote. Saved again, it does. */
export class ChangedElsewhere extends Error {
  override name = 'ChangedElsewhere'

  constructor(what = 'this file') {
    super(`Somebody else has changed ${what} meanwhile. Save again to replace it.`)
  }
}

/**
 * A text is saved whole, so it would silently replace what somebody else wrote since this window read it. Whoever reads a
 * text notes it here, and asks before saving. Each change of another is reported once: the user then knows of it, and what
 * they save afterwards counts.
 */
export class EditedTexts {
  readonly #known = new Map<string, string>()

  note(key: string, text: string): void {
    this.#known.set(key, withPlainLineEnds(text))
  }

  /** Fails when the text is neither the one that was read here nor the one to be saved. Null: there is none any more. */
  async assertUnchanged(key: string, next: string, read: () => Promise<string | null>): Promise<void> {
    const known = this.#known.get(key)
    if (known === undefined) return
    const runtime = captureRuntime()
    const present = await read().then((text) => text && withPlainLineEnds(text))
    // What follows would be written to the other server.
    runtime.assertCurrent()
    if (present === null || present === known || present === withPlainLineEnds(next)) return
    this.note(key, present)
    throw new ChangedElsewhere()
  }

  /** Asks, writes, and reads back what the server made of the text: it trims those of definitions. No `next`: the text stays. */
  async save<Result>(key: string, next: string | undefined, read: () => Promise<string | null>, write: () => Promise<Result>) {
    if (next === undefined || !this.#known.has(key)) return write()
    const runtime = captureRuntime()
    await this.assertUnchanged(key, next, read)
    const result = await write()
    const saved = runtime.isCurrent() ? await read() : null
    if (saved === null) this.#known.delete(key)
    else this.note(key, saved)
    return result
  }

  forget(): void {
    this.#known.clear()
  }
}
