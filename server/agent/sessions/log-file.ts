import { appendFile, open, rm, stat, truncate } from 'node:fs/promises'
import { setImmediate as letOthersWork } from 'node:timers/promises'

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

const chunkSize = 1024 * 1024
/** Everybody else waits while a log is read, however long it is. */
const longestStretch = 10

/**
 * Hands over the values of a log one by one. A line that holds none is passed over: it was left by a write that failed half
 * way, and its lines follow once more. Answers how many bytes whole lines take.
 */
export async function readLogFile(path: string, take: (value: object) => void): Promise<number> {
  const file = await open(path)
  let size = 0
  let rest: Buffer[] = []
  let since = performance.now()
  try {
    for (;;) {
      const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(chunkSize))
      if (bytesRead === 0) return size
      const chunk = buffer.subarray(0, bytesRead)
      let start = 0
      for (let end = chunk.indexOf(0x0a); end >= 0; end = chunk.indexOf(0x0a, start)) {
        const line = Buffer.concat([...rest, chunk.subarray(start, end)])
        rest = []
        start = end + 1
        size += line.length + 1
        const value = parseLine(line)
        if (value) take(value)
        if (performance.now() - since < longestStretch) continue
        await letOthersWork()
        since = performance.now()
      }
      rest.push(chunk.subarray(start))
    }
  } finally {
    await file.close()
  }
}

function parseLine(line: Buffer): object | null {
  if (line.length === 0) return null
  try {
    const value: unknown = JSON.parse(line.toString())
    return typeof value === 'object' ? value : null
  } catch {
    return null
  }
}

/** Cuts off what a crash left half written, so that the next line begins on its own. */
export async function cutTornLine(path: string, size: number): Promise<void> {
  if ((await stat(path)).size > size) await truncate(path, size)
}
