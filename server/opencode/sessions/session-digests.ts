import type { SessionInfo, SessionMessageInfo } from '@opencode/client'
import { createHash } from 'node:crypto'
import { mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import type { Services } from '../../services'
import { sessionPath } from '../ask-opencode'
import type { OpenCodeEvent } from '../link/open-code-link'

type Making<Stored, Digest> = {
  /** Where they are kept, below the data folder. */
  folder: string
  /** Another one has everything read anew: a digest holds more than it used to. */
  version?: number
  stored: z.ZodType<Stored>
  /** What is kept of a session. */
  digest(info: SessionInfo, messages: SessionMessageInfo[]): Stored
  /** What memory holds of it. */
  open(info: SessionInfo, stored: Stored): Digest
}

const sideBySide = 4
/** Milliseconds. Who asks again sooner finds everything in memory. */
const restTime = 10 * 60_000
/** Milliseconds. A connection that was cut silently never answers, and everybody would wait for it. */
const longestAnswer = 60_000

/**
 * What a room has to know of the messages of all sessions, read from OpenCode when somebody asks and kept on disk. Nothing is
 * done while nobody does: events only note which sessions have changed, and memory lets go of a history that may be years long.
 */
export class SessionDigests<Stored, Digest> {
  readonly sessions = new Map<string, Digest>()
  /** Sessions to read, with their record where it is at hand. */
  readonly #outdated = new Map<string, SessionInfo | null>()
  readonly #readings = new Map<string, Promise<void>>()
  readonly #folder: string
  readonly #storedSchema: z.ZodType<{ stamp: string; content: Stored }>
  #listing: Promise<void> | null = null
  /** By the time since which sessions count. */
  readonly #refreshings = new Map<number, Promise<void>>()
  #restTimer: NodeJS.Timeout | undefined

  constructor(
    private readonly services: Pick<Services, 'openCode' | 'environment' | 'log'>,
    private readonly making: Making<Stored, Digest>,
  ) {
    this.#folder = join(services.environment.dataDirectory, making.folder)
    this.#storedSchema = z.object({ stamp: z.string(), content: making.stored })
    services.openCode.onEvent((event) => this.#hear(event))
    services.openCode.onGap(() => (this.#listing = null))
  }

  #hear({ type, data: { sessionID } }: OpenCodeEvent): void {
    if (typeof sessionID !== 'string' || type.endsWith('.delta')) return
    if (type === 'session.deleted') void this.#forget(sessionID)
    else this.#outdated.set(sessionID, null)
  }

  async refreshSession(id: string): Promise<void> {
    this.#restLater()
    await this.#readings.get(id)?.catch(() => {})
    if (this.#outdated.has(id) || !this.sessions.has(id)) this.#read(id)
    await this.#readings.get(id)
  }

  /**
   * Reads the sessions in which something has happened since then. Many may ask while a long history is read. Who comes later also
   * gets what has changed since that began.
   */
  async refreshAll(since = 0): Promise<void> {
    this.#restLater()
    await this.#refreshings.get(since)?.catch(() => {})
    const refreshing = this.#refreshings.get(since) ?? this.#refreshAll(since).finally(() => this.#refreshings.delete(since))
    this.#refreshings.set(since, refreshing)
    await refreshing
  }

  /** How many of the known sessions are read as they are now, without those that nobody has used since then. */
  progress(since = 0): { done: number; total: number } {
    const waiting = new Set([...this.#listOutdated(since), ...this.#readings.keys()])
    const total = new Set([...this.sessions.keys(), ...waiting]).size
    return { done: total - waiting.size, total }
  }

  /** Sessions of which nothing is known, because they could not be read. */
  countUnread(since = 0): number {
    return this.#listOutdated(since).filter((id) => !this.sessions.has(id)).length
  }

  async readSize(): Promise<number> {
    const names = await readdir(this.#folder).catch(() => [])
    const sizes = await Promise.all(
      names.map((name) =>
        stat(join(this.#folder, name)).then(
          ({ size }) => size,
          () => 0,
        ),
      ),
    )
    return sizes.reduce((sum, size) => sum + size, 0)
  }

  /** Forgets everything, also what is on disk. The next question reads it anew. */
  async clear(): Promise<void> {
    await Promise.allSettled(this.#refreshings.values())
    await Promise.allSettled(this.#readings.values())
    this.sessions.clear()
    this.#outdated.clear()
    this.#listing = null
    await rm(this.#folder, { recursive: true, force: true })
  }

  /** The newest sessions come first. One that can't be read is tried again the next time. */
  async #refreshAll(since: number): Promise<void> {
    await (this.#listing ??= this.#list().catch((error: unknown) => {
      this.#listing = null
      throw error
    }))
    const waiting = this.#listOutdated(since).values()
    await Promise.all(
      Array.from({ length: sideBySide }, async () => {
        for (const id of waiting) await this.refreshSession(id).catch(() => {})
      }),
    )
    await Promise.allSettled(this.#readings.values())
  }

  #listOutdated(since: number): string[] {
    return [...this.#outdated].flatMap(([id, info]) => (info && info.time.updated < since ? [] : id))
  }

  async #list(): Promise<void> {
    const gone = new Set(this.sessions.keys())
    const listed = await this.#readPages<SessionInfo>('/api/session', { limit: '500' })
    // Records of an earlier list may be of sessions that have changed or gone while no event came.
    for (const [id, info] of this.#outdated) if (info) this.#outdated.delete(id)
    for (const info of listed) {
      gone.delete(info.id)
      if (!this.#outdated.has(info.id)) this.#outdated.set(info.id, info)
    }
    await Promise.all([...gone].map((id) => this.#forget(id)))
    await this.#removeFilesExcept(new Set(listed.map(({ id }) => this.#fileOf(id))))
  }

  /** Of sessions that were deleted while nobody listened. */
  async #removeFilesExcept(known: ReadonlySet<string>): Promise<void> {
    const names = await readdir(this.#folder).catch(() => [])
    const files = names.filter((name) => name.endsWith('.json')).map((name) => join(this.#folder, name))
    await Promise.all(files.map((file) => known.has(file) || rm(file, { force: true })))
  }

  #restLater(): void {
    clearTimeout(this.#restTimer)
    this.#restTimer = setTimeout(() => this.#rest(), restTime).unref()
  }

  #rest(): void {
    if (this.#refreshings.size + this.#readings.size > 0) return this.#restLater()
    this.sessions.clear()
    this.#listing = null
  }

  #read(id: string): void {
    if (this.#readings.has(id)) return
    const listed = this.#outdated.get(id)
    this.#outdated.delete(id)
    const reading = this.#readSession(id, listed).catch((error: unknown) => {
      this.#outdated.set(id, null)
      throw error
    })
    this.#readings.set(
      id,
      reading.finally(() => this.#readings.delete(id)),
    )
  }

  /** What is stored counts only for a session that no event has told of. */
  async #readSession(id: string, listed: SessionInfo | null | undefined): Promise<void> {
    const address = sessionPath(id)
    const info = listed ?? (await this.#ask<SessionInfo>(address))?.data
    if (!info) return this.#forget(id)
    const stamp = JSON.stringify([info.time, info.tokens, info.revert?.messageID, this.making.version])
    const readStored = async () => this.#storedSchema.parse(JSON.parse(await readFile(this.#fileOf(id), 'utf8')))
    const stored = listed === null ? null : await readStored().catch(() => null)
    let content = stored?.content
    if (stored?.stamp !== stamp || content === undefined) {
      content = this.making.digest(info, await this.#readPages<SessionMessageInfo>(`${address}/message`, { limit: '200', order: 'asc' }))
      await this.#store(id, { stamp, content }).catch((error: unknown) => {
        this.services.log.warn(this.making.folder, 'What was read of a session could not be kept', error)
      })
    }
    this.sessions.set(id, this.making.open(info, content))
  }

  /** Waiting for the disk each time would take longer than the reading. What a power failure tears is read anew. */
  async #store(id: string, digest: { stamp: string; content: Stored }): Promise<void> {
    await mkdir(this.#folder, { recursive: true })
    await writeFile(this.#fileOf(id), JSON.stringify(digest), { mode: 0o600 })
  }

  async #forget(id: string): Promise<void> {
    this.#outdated.delete(id)
    this.sessions.delete(id)
    // A reading that is under way would bring it back.
    if (this.#readings.has(id)) this.#outdated.set(id, null)
    await rm(this.#fileOf(id), { force: true })
  }

  /** Null: OpenCode has no such thing. */
  async #ask<Data>(address: string): Promise<{ data: Data; cursor?: { next?: string } } | null> {
    const response = await this.services.openCode.request(address, { signal: AbortSignal.timeout(longestAnswer) })
    if (response.ok) return (await response.json()) as { data: Data }
    await response.body?.cancel()
    if (response.status === 404) return null
    throw new Error(`OpenCode answered with ${response.status}`)
  }

  async #readPages<Item>(path: string, first: Record<string, string> & { limit: string }): Promise<Item[]> {
    const items: Item[] = []
    for (let query: Record<string, string> | null = first; query;) {
      const page: { data: Item[]; cursor?: { next?: string } } | null = await this.#ask<Item[]>(`${path}?${new URLSearchParams(query)}`)
      items.push(...(page?.data ?? []))
      query = page?.cursor?.next && page.data.length > 0 ? { limit: first.limit, cursor: page.cursor.next } : null
    }
    return items
  }

  #fileOf(id: string): string {
    return join(this.#folder, `${createHash('sha256').update(id).digest('hex').slice(0, 32)}.json`)
  }
}
