const keptFor = 30_000
const mostKept = 200

/** Answers of the hosts for a moment: several views of a window, and several windows, ask the same. */
export class ReadCache {
  readonly #answers = new Map<string, { answer: Promise<unknown>; at: number }>()

  read<Answer>(key: string, isFresh: boolean, ask: () => Promise<Answer>): Promise<Answer> {
    const known = this.#answers.get(key)
    if (known && !isFresh && Date.now() - known.at < keptFor) return known.answer as Promise<Answer>
    const answer = ask()
    const entry = { answer, at: Date.now() }
    this.#answers.delete(key)
    this.#answers.set(key, entry)
    answer.catch(() => this.#answers.get(key) === entry && this.#answers.delete(key))
    for (const [old, { at }] of this.#answers) {
      if (this.#answers.size <= mostKept && Date.now() - at < keptFor) break
      this.#answers.delete(old)
    }
    return answer
  }

  clear(): void {
    this.#answers.clear()
  }
}
