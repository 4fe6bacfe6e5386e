import { appendFile, readFile, rm, truncate } from 'node:fs/promises'

/**
 * A file of JSON values, one a line, that only grows. What is appended in one go is written in one go; a line that was
 * cut off by a crash is dropped when the file is read again.
 */
export class LogFile {
  #waiting: string[] = []
  #running: Promise<void> = Promise.resolve()
  #next: Promise<void> | null = null
  #mayEndTorn = false
  #removed = false

  constructor(
    readonly path: string,
    /** Bytes that are surely in the file. */
    public size = 0,
  ) {}

  append(value: object): void {
    if (this.#removed) return
    this.#waiting.push(JSON.stringify(value) + '\n')
    // A failure reaches whoever waits for `flushed`; the lines stay and are tried again with the next ones.
    this.flushed().catch(() => {})
  }

  /** Resolves when everything appended so far is in the file. */
  flushed(): Promise<void> {
    if (this.#waiting.length === 0) return this.#running
    this.#next ??= this.#running
      .catch(() => {})
      .then(() => {
        this.#next = null
        this.#running = this.#write()
        return this.#running
      })
    return this.#next
  }

  async remove(): Promise<void> {
    this.#removed = true
    this.#waiting = []
    await this.#running.catch(() => {})
    await rm(this.path, { force: true })
  }

  async #write(): Promise<void> {
    const lines = this.#waiting
    if (lines.length === 0) return
    this.#waiting = []
    const text = (this.#mayEndTorn ? '\n' : '') + lines.join('')
    try {
      await appendFile(this.path, text, { mode: 0o600 })
      this.size += Buffer.byteLength(text)
      this.#mayEndTorn = false
    } catch (error) {
      this.#waiting = [...lines, ...this.#waiting]
      this.#mayEndTorn = true
      throw error
    }
  }
}

/** Reads a log and cuts off what a crash left half written, so that the next line begins on its own. */
export async function readLogFile(path: string): Promise<{ values: unknown[]; size: number }> {
  const bytes = await readFile(path)
  const size = bytes.lastIndexOf(0x0a) + 1
  if (size < bytes.length) await truncate(path, size)
  const values: unknown[] = []
  for (const line of bytes.toString('utf8', 0, size).split('\n')) {
    if (line === '') continue
    try {
      values.push(JSON.parse(line))
    } catch {
      // The remains of a write that failed half way; its lines follow once more.
    }
  }
  return { values, size }
}
