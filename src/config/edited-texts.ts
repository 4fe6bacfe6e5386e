/**
 * A text is saved whole, so it would silently replace what somebody else wrote since this window read it. Whoever reads a
 * text notes it here, and asks before saving. Each change of another is reported once: the user then knows of it, and what
 * they save afterwards counts.
 */
export class EditedTexts {
  readonly #known = new Map<string, string>()

  note(key: string, text: string): void {
    this.#known.set(key, text)
  }

  /** Fails when the text is neither the one that was read here nor the one to be saved. Null: there is none any more. */
  async assertUnchanged(key: string, next: string, read: () => Promise<string | null>): Promise<void> {
    const known = this.#known.get(key)
    if (known === undefined) return
    const present = await read()
    if (present === null || present === known || present === next) return
    this.note(key, present)
    throw new Error('Somebody else has changed this file meanwhile. Save again to replace it.')
  }

  forget(): void {
    this.#known.clear()
  }
}
