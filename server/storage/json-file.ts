import { randomUUID } from 'node:crypto'
import { mkdir, open, readFile, rename, rm } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { terminalLog } from '../log'

/** Writes a new file beside the old one and renames it, so that a reader or a crash never meets half a file. */
export async function writeFileSafely(path: string, content: string | Uint8Array, mode = 0o600): Promise<void> {
  await mkdir(dirname(path), { recursive: true })
  const draft = `${path}.${randomUUID().slice(0, 8)}.new`
  try {
    const file = await open(draft, 'w', mode)
    try {
      await file.writeFile(content)
      await file.sync()
    } finally {
      await file.close()
    }
    await rename(draft, path)
  } catch (error) {
    await rm(draft, { force: true })
    throw error
  }
}

/** One JSON value on disk. Writes run one after another; those that wait are written together. */
export class JsonFile<Value> {
  #waiting: Promise<void> | null = null
  #running: Promise<void> = Promise.resolve()
  #lastChange: Promise<unknown> = Promise.resolve()

  private constructor(
    readonly path: string,
    public value: Value,
  ) {}

  /** Reads the file. A missing one gives `initial`; a damaged one is put aside under another name first. */
  static async open<Value>(path: string, initial: Value, parse: (raw: unknown) => Value): Promise<JsonFile<Value>> {
    let text: string
    try {
      text = await readFile(path, 'utf8')
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return new JsonFile(path, initial)
      throw error
    }
    try {
      return new JsonFile(path, parse(JSON.parse(text)))
    } catch {
      const aside = `${path}.damaged-${Date.now()}`
      await rename(path, aside)
      terminalLog.warn('storage', `${path} cannot be read and is begun anew. What it held is kept in ${basename(aside)}.`)
      return new JsonFile(path, initial)
    }
  }

  /** Replaces the value and saves it, one change after the other. A change that can't be saved is taken back. */
  change(update: (value: Value) => Value): Promise<void> {
    const run = this.#lastChange.then(async () => {
      const before = this.value
      this.value = update(before)
      if (this.value === before) return
      await this.save().catch((error: unknown) => {
        this.value = before
        throw error
      })
    })
    this.#lastChange = run.catch(() => {})
    return run
  }

  /** Resolves when the value as it is now (or newer) is on disk. */
  save(): Promise<void> {
    this.#waiting ??= this.#running.then(() => {
      this.#waiting = null
      const written = writeFileSafely(this.path, JSON.stringify(this.value, null, 2) + '\n')
      this.#running = written.catch(() => {})
      return written
    })
    return this.#waiting
  }
}
