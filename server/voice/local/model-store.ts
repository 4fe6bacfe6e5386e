import { createHash } from 'node:crypto'
import { createReadStream, existsSync, rmSync } from 'node:fs'
import { type FileHandle, mkdir, open, rename, rm, stat, statfs, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { setTimeout as pause } from 'node:timers/promises'
import { z } from 'zod'
import type { SpeechModelState } from '../../../src/contract/speech-models'
import { readAtMost } from '../../http/read-at-most'
import type { Log } from '../../log'
import { SpeechFailure } from '../speech-service'

type Model = { id: string; repository: string; files: Record<string, string> }
type Download = { end: AbortController; percent: number; finished: Promise<void> }

/** The hub's word for a file: its size, and the SHA-256 of a large one or git's own hash of a small one. */
const hubFile = z.object({ path: z.string(), size: z.int().min(0), oid: z.string(), lfs: z.object({ oid: z.string() }).optional() })
type HubFile = z.output<typeof hubFile>

const largestList = 1024 * 1024
/** A connection that says nothing for so long is dead. */
const longestSilence = 30_000
/** So often in a row a file may bring nothing before it is given up. */
const mostFailures = 5
/** What the rest of the machine needs of the disk. */
const spareRoom = 200 * 1024 * 1024

/**
 * The speech models on this machine. Each has a folder, which appears whole once every file has arrived and was checked. What has
 * arrived of a broken download stays beside it for the next try.
 */
export class ModelStore {
  readonly #downloads = new Map<string, Download>()
  readonly #failures = new Map<string, SpeechFailure>()

  constructor(
    private readonly folder: string,
    private readonly hub: string,
    private readonly log: Log,
  ) {}

  stateOf({ id }: Model): SpeechModelState {
    const download = this.#downloads.get(id)
    const failure = this.#failures.get(id)
    return {
      id,
      installed: existsSync(join(this.folder, id)),
      downloading: download !== undefined,
      ...(download ? { downloadProgress: download.percent } : existsSync(this.#partsOf(id)) && { isBegun: true }),
      ...(failure && { downloadError: failure.message, trouble: failure.trouble }),
    }
  }

  /** Where the files of an installed model lie, by what they are to the engine. */
  pathsOf({ id, files }: Model): Record<string, string> {
    return Object.fromEntries(Object.entries(files).map(([part, name]) => [part, join(this.folder, id, name)]))
  }

  startDownload(model: Model): void {
    const { id } = model
    if (this.#downloads.has(id) || this.stateOf(model).installed) return
    this.#failures.delete(id)
    rmSync(this.#stopMarkOf(id), { force: true })
    const download: Download = { end: new AbortController(), percent: 0, finished: Promise.resolve() }
    this.#downloads.set(id, download)
    download.finished = this.#fetchModel(model, download)
      .catch(async (error: unknown) => {
        if (download.end.signal.aborted) return
        // Nothing else could be saved any more.
        if (isDiskFull(error)) await rm(this.#partsOf(id), { recursive: true, force: true }).catch(() => {})
        // A dictation tries again every few seconds: one line each time is enough.
        this.log.warn('voice', `The speech model ${id} could not be downloaded: ${String((error as Error).cause ?? error)}`)
        this.#failures.set(id, describeFailure(error))
      })
      .finally(() => this.#downloads.delete(id))
  }

  /** Resolves when the model can be used. Rejects with a SpeechFailure when its download fails, and when `signal` ends the wait. */
  async waitFor(model: Model, onProgress: (percent: number) => void, signal: AbortSignal): Promise<void> {
    // A dictation asks for it every few seconds, and again when its window comes back to a server that was started anew.
    if (!existsSync(this.#stopMarkOf(model.id))) this.startDownload(model)
    for (let download; (download = this.#downloads.get(model.id));) {
      onProgress(download.percent)
      await Promise.race([download.finished, pause(500, undefined, { signal })])
    }
    const failure = this.#failures.get(model.id)
    if (failure) throw failure
    if (!this.stateOf(model).installed)
      throw new SpeechFailure(
        'The download of the speech model was stopped. Start it again in the settings, under Voice.',
        { code: 'speech-model-missing' },
        true,
      )
  }

  /** Until the user starts it again, which goes on where this one ends. Answers whether there was any. */
  async stopDownload({ id }: Pick<Model, 'id'>): Promise<boolean> {
    const download = this.#downloads.get(id)
    if (!download) return false
    await mkdir(this.folder, { recursive: true })
      .then(() => writeFile(this.#stopMarkOf(id), ''))
      .catch(() => {})
    download.end.abort()
    await download.finished
    return true
  }

  /** What has arrived of it, too. */
  async remove({ id }: Pick<Model, 'id'>): Promise<void> {
    await this.stopDownload({ id })
    this.#failures.delete(id)
    await rm(join(this.folder, id), { recursive: true, force: true })
    await rm(this.#partsOf(id), { recursive: true, force: true })
  }

  #partsOf(id: string): string {
    return join(this.folder, `${id}.part`)
  }

  #stopMarkOf(id: string): string {
    return join(this.folder, `${id}.stopped`)
  }

  async #fetchModel({ id, repository, files }: Model, download: Download): Promise<void> {
    const { signal } = download.end
    const listed = await this.#listFiles(repository, signal)
    const wanted = Object.values(files).map((name) => {
      const file = listed.find(({ path }) => path === name)
      if (!file) throw notOffered()
      return file
    })
    const parts = this.#partsOf(id)
    await mkdir(parts, { recursive: true })
    const sizes = await Promise.all(wanted.map(({ path }) => sizeOf(join(parts, path))))
    const total = wanted.reduce((sum, { size }) => sum + size, 0)
    let arrived = sizes.reduce((sum, size) => sum + size, 0)
    const { bavail, bsize } = await statfs(parts)
    if (total - arrived + spareRoom > bavail * bsize) throw noRoom(total)
    const onBytes = (count: number) => {
      arrived += count
      download.percent = Math.max(0, Math.min(99, Math.floor((arrived / total) * 100)))
    }
    onBytes(0)
    for (const file of wanted)
      await fetchFile(`${this.hub}/${repository}/resolve/main/${file.path}`, join(parts, file.path), file, onBytes, signal)
    signal.throwIfAborted()
    await rename(parts, join(this.folder, id))
  }

  async #listFiles(repository: string, signal: AbortSignal): Promise<HubFile[]> {
    const end = AbortSignal.any([signal, AbortSignal.timeout(longestSilence)])
    const response = await fetch(`${this.hub}/api/models/${repository}/tree/main`, { signal: end })
    const list = await readAtMost(response, largestList)
    if (response.status === 401 || response.status === 404) throw notOffered()
    if (!response.ok) throw refused(response.status)
    return z.array(hubFile).parse(JSON.parse(list.toString()))
  }
}

/** Goes on where an earlier try has ended. If the file has changed since, that comes out wrong, and it is fetched once more. */
async function fetchFile(
  address: string,
  path: string,
  file: HubFile,
  onBytes: (count: number) => void,
  signal: AbortSignal,
): Promise<void> {
  let isFromOneTry = false
  for (let failures = 0; ;) {
    const start = await sizeOf(path)
    if (start < file.size) {
      isFromOneTry = start === 0
      try {
        await appendRest(address, path, start, file.size, onBytes, signal)
      } catch (error) {
        signal.throwIfAborted()
        failures = (await sizeOf(path)) > start ? 1 : failures + 1
        if (error instanceof SpeechFailure || isFileError(error) || failures === mostFailures) throw error
        await pause(250 * 2 ** failures, undefined, { signal })
      }
      continue
    }
    if (await isUndamaged(path, file)) return
    onBytes(-start)
    await rm(path)
    if (isFromOneTry) throw damaged()
  }
}

async function appendRest(
  address: string,
  path: string,
  start: number,
  size: number,
  onBytes: (count: number) => void,
  signal: AbortSignal,
) {
  const silence = new AbortController()
  const timer = setTimeout(() => silence.abort(), longestSilence)
  // Packed answers could not be continued.
  const headers = { 'accept-encoding': 'identity', ...(start > 0 && { range: `bytes=${start}-` }) }
  let file: FileHandle | undefined
  try {
    const response = await fetch(address, { headers, signal: AbortSignal.any([signal, silence.signal]) })
    if (response.status >= 400 && response.status < 500 && response.status !== 429) throw refused(response.status)
    if (!response.ok) throw new Error(`The hub answers ${response.status}.`)
    const isRest = start > 0 && response.status === 206
    if (start > 0 && !isRest) onBytes(-start)
    file = await open(path, isRest ? 'a' : 'w')
    let length = isRest ? start : 0
    for await (const chunk of response.body ?? []) {
      timer.refresh()
      length += chunk.byteLength
      if (length > size) throw damaged()
      await file.writeFile(chunk)
      onBytes(chunk.byteLength)
    }
    if (length < size) throw new Error('The connection broke off.')
  } finally {
    clearTimeout(timer)
    await file?.close()
  }
}

async function isUndamaged(path: string, { size, oid, lfs }: HubFile): Promise<boolean> {
  const hash = lfs ? createHash('sha256') : createHash('sha1').update(`blob ${size}\0`)
  await pipeline(createReadStream(path), hash)
  return hash.digest('hex') === (lfs?.oid ?? oid)
}

async function sizeOf(path: string): Promise<number> {
  return stat(path).then(
    ({ size }) => size,
    () => 0,
  )
}

function isFileError(error: unknown): boolean {
  return ['ENOSPC', 'EDQUOT', 'EACCES', 'EPERM', 'EROFS', 'EIO'].includes(codeOf(error))
}

function isDiskFull(error: unknown): boolean {
  return ['ENOSPC', 'EDQUOT'].includes(codeOf(error))
}

function codeOf(error: unknown): string {
  return String((error as { code?: unknown }).code)
}

function refused(status: number): SpeechFailure {
  return new SpeechFailure(`The hub for speech models refuses the download (${status}).`, { code: 'speech-download' }, true)
}

function notOffered(): SpeechFailure {
  return new SpeechFailure('This model is no longer offered. Choose another one.', { code: 'speech-download' }, true)
}

function damaged(): SpeechFailure {
  return new SpeechFailure('The speech model arrived damaged. Try the download again.', { code: 'speech-download' }, true)
}

function noRoom(size: number): SpeechFailure {
  const megabytes = Math.ceil(size / 1024 ** 2)
  return new SpeechFailure(
    `The disk of the machine that Morvalen runs on is too full: the model needs ${megabytes} MB.`,
    { code: 'speech-room', megabytes },
    true,
  )
}

function describeFailure(error: unknown): SpeechFailure {
  if (error instanceof SpeechFailure) return error
  if (isDiskFull(error)) return new SpeechFailure('The disk of the machine that Morvalen runs on is full.', { code: 'disk-full' }, true)
  if (isFileError(error)) return new SpeechFailure('The folder for speech models cannot be written.', { code: 'file-os-permission' }, true)
  return new SpeechFailure(
    'The hub for speech models cannot be reached. The next download goes on where this one ended.',
    { code: 'speech-download' },
    true,
  )
}
