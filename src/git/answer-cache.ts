import { normalizePath } from '../lib/paths'
import { getRuntimeKey } from '../runtime/endpoint'

type Entry<Answer> = { answer: Promise<Answer>; expiresAt: number }

/** Answers about folders, shared while they are on their way and for a while after. Each server has its own. */
export class AnswerCache<Answer> {
  readonly #folders = new Map<string, Map<string, Entry<Answer>>>()

  constructor(readonly lifetime: number) {}

  /** `form` tells apart answers of different detail. */
  read(directory: string, form: string, ask: () => Promise<Answer>): Promise<Answer> {
    const key = keyOf(directory)
    const forms = this.#folders.get(key) ?? new Map<string, Entry<Answer>>()
    const known = forms.get(form)
    if (known && known.expiresAt > Date.now()) return known.answer
    const entry = { answer: ask(), expiresAt: Infinity }
    this.#folders.set(key, forms.set(form, entry))
    entry.answer.then(
      () => (entry.expiresAt = Date.now() + this.lifetime),
      () => (entry.expiresAt = 0),
    )
    return entry.answer
  }

  /** An answer that is on its way still reaches those who asked, and nobody after them. */
  forget(directory: string): void {
    this.#folders.delete(keyOf(directory))
  }
}

function keyOf(directory: string): string {
  return `${getRuntimeKey()}\n${normalizePath(directory)}`
}
