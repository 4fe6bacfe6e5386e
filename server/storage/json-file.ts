import { randomUUID } from 'node:crypto'
import { link, mkdir, open, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import type { DamagedFile } from '../../src/contract/damaged-files'
import { oneAtATime } from '../../src/lib/in-turn'
import { pause } from '../../src/lib/pause'
import { terminalLog } from '../log'

const draftName = /\.[0-9a-f]{8}\.new$/

/** A name for what is not finished. */
export function draftOf(path: string): string {
  return `${path}.${randomUUID().slice(0, 8)}.new`
}

/** These folders hold many files, and none of ours. */
const foldersOfOthers = new Set(['chats', 'worktrees', 'snapshots'])

/** Removes what is left of writes that were cut off by the end of their program. Nothing may write below this folder yet. */
export async function removeDrafts(folder: string, depth = 2): Promise<void> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => [])
  await Promise.all(
    entries.map(async (entry) => {
      const path = join(folder, entry.name)
      if (entry.isFile() && draftName.test(entry.name)) await rm(path, { force: true }).catch(() => {})
      if (entry.isDirectory() && depth > 0 && !foldersOfOthers.has(entry.name)) await removeDrafts(path, depth - 1)
    }),
  )
}

const mostTries = 10

/** Windows replaces no file that somebody has open, as virus scanners have each one for a moment after it was changed. */
export async function renameOver(from: string, to: string): Promise<void> {
  for (let tries = 1; ; tries += 1) {
    const error = await rename(from, to).then(
      () => null,
      (failure: NodeJS.ErrnoException) => failure,
    )
    if (!error) return
    const mayPass = process.platform === 'win32' && /^(EPERM|EACCES|EBUSY)$/.test(error.code ?? '')
    if (!mayPass || tries === mostTries) throw error
    await pause(20 * tries)
  }
}

/** Writes a new file beside the old one and renames it, so that a reader or a crash never meets half a file. */
export async function writeFileSafely(path: string, content: string | Uint8Array, mode = 0o600): Promise<void> {
  await mkdir(dirname(path), { recursive: true })
  const draft = draftOf(path)
  try {
    const file = await open(draft, 'w', mode)
    try {
      await file.writeFile(content)
      await file.sync()
    } finally {
      await file.close()
    }
    await renameOver(draft, path)
  } catch (error) {
    await rm(draft, { force: true })
    throw error
  }
}

/** What could not be read since this program was started. */
export const damagedFiles: DamagedFile[] = []
/** Called with each further one. */
export const damageListeners = new Set<(damage: DamagedFile) => void>()

/**
 * One JSON value on disk. Writes run one after another; those that wait are written together. A copy beside the file takes
 * its place when that is damaged, most often by somebody who has edited it by hand.
 */
export class JsonFile<Value> {
  #waiting: Promise<void> | null = null
  #running: Promise<void> = Promise.resolve()
  readonly #inTurn = oneAtATime()

  private constructor(
    readonly path: string,
    public value: Value,
  ) {}

  /** Reads the file. A missing one gives `initial`. A damaged one is kept under another name, and its copy is taken. */
  static async open<Value>(path: string, initial: Value, parse: (raw: unknown) => Value): Promise<JsonFile<Value>> {
    let text: string | null
    try {
      text = await readIfThere(path)
    } catch (error) {
      // A busy disk is no reason to begin anew. A file of another user, as after a start with sudo, stays unreadable.
      if (!['EACCES', 'EPERM', 'EISDIR'].includes((error as NodeJS.ErrnoException).code ?? '')) throw error
      return JsonFile.#restore(path, initial, parse, error)
    }
    if (text === null) return new JsonFile(path, initial)
    try {
      const value = parse(JSON.parse(text))
      if ((await readIfThere(copyOf(path)).catch(() => null)) !== text) await writeCopy(path, text)
      return new JsonFile(path, value)
    } catch {
      return JsonFile.#restore(path, initial, parse)
    }
  }

  /** `unread`: why nobody knows what the file holds. It then must not be lost. */
  static async #restore<Value>(path: string, initial: Value, parse: (raw: unknown) => Value, unread?: unknown): Promise<JsonFile<Value>> {
    const aside = `${path}.damaged-${Date.now()}`
    // A second name takes no room on a full disk, and leaves the first one there until something takes its place.
    const isKept = await link(path, aside)
      .catch(() => rename(path, aside))
      .then(
        () => true,
        () => false,
      )
    if (unread && !isKept) throw unread
    const readCopy = async () => parse(JSON.parse((await readIfThere(copyOf(path))) ?? ''))
    const copy = await readCopy().then(
      (value) => ({ value }),
      () => null,
    )
    const file = new JsonFile(path, copy ? copy.value : initial)
    if (copy) await file.save().catch(() => {})
    else if (isKept) await rm(path, { force: true })
    const damage: DamagedFile = { file: basename(path), keptAs: isKept ? basename(aside) : null, restoredFrom: copy ? 'copy' : null }
    damagedFiles.push(damage)
    for (const listener of damageListeners) listener(damage)
    const remedy = copy ? 'Its last good copy is used' : 'It is begun anew'
    terminalLog.warn('storage', `${path} cannot be read. ${remedy}.${isKept ? ` What it held is kept in ${basename(aside)}.` : ''}`)
    return file
  }

  /** Replaces the value and saves it, one change after the other. A change that can't be saved is taken back. */
  change(update: (value: Value) => Value): Promise<void> {
    return this.#inTurn(async () => {
      const before = this.value
      this.value = update(before)
      if (this.value === before) return
      await this.save().catch((error: unknown) => {
        this.value = before
        throw error
      })
    })
  }

  /** Resolves when the value as it is now (or newer) is on disk. */
  save(): Promise<void> {
    this.#waiting ??= this.#running.then(() => {
      this.#waiting = null
      const text = JSON.stringify(this.value, null, 2) + '\n'
      const written = writeFileSafely(this.path, text).then(() => writeCopy(this.path, text))
      this.#running = written.catch(() => {})
      return written
    })
    return this.#waiting
  }
}

/** Opens a file when it is first asked for. What fails once, as on a busy machine, is tried again the next time. */
export function openWhenAsked<File>(open: () => Promise<File>): () => Promise<File> {
  let opening: Promise<File> | null = null
  return () =>
    (opening ??= open().catch((error: unknown) => {
      opening = null
      throw error
    }))
}

function copyOf(path: string): string {
  return `${path}.copy`
}

/** The file itself is safe by now, so nobody waits for the disk. A copy that can't be written stays as it was. */
async function writeCopy(path: string, text: string): Promise<void> {
  const draft = draftOf(path)
  const written = writeFile(draft, text, { mode: 0o600 }).then(() => rename(draft, copyOf(path)))
  await written.catch(() => rm(draft, { force: true }))
}

async function readIfThere(path: string): Promise<string | null> {
  return readFile(path, 'utf8').catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return null
    throw error
  })
}
