import type { SessionInfo } from '@opencode/client'
import { readdirSync, statSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { writeFileSafely } from '../../storage/json-file'
import type { EventHub, WireEvent } from '../events/event-hub'
import { ascendingId } from '../ids'
import type { EventData } from '../kernel'
import { cutTornLine, LogFile, readLogFile } from './log-file'
import { projectEvent } from './project-event'
import { hasOpenWork, type SessionState } from './session-state'
import { applyOwnLine, type OwnLine, replayLog, type SessionCopy, StoredSession } from './stored-session'

/** What is always in memory of a session. The rest is read from its log when somebody asks for it. */
type Entry = { info: SessionInfo; session: StoredSession | null; loading: Promise<StoredSession | null> | null; usedAt: number }
/** A line of the index: the record as it stood when the log had this size. */
type IndexLine = { info: SessionInfo; size: number; open: boolean }

const indexDelayMilliseconds = 1_000
const keptMilliseconds = 5 * 60_000
/** This many sessions that somebody only reads stay in memory. A search reads all of them, one after the other. */
const keptForReading = 8
const validId = /^ses[A-Za-z0-9_-]{1,120}$/

/**
 * All sessions of the agent, one log file each. An index beside them spares reading thousands of logs at start; it may
 * lag behind, so a log that has grown past its line is read anyway.
 */
export class SessionBook {
  #entries = new Map<string, Entry>()
  #index: LogFile
  /** The newest line of each session, and how many lines there are in all. */
  #indexed: Map<string, IndexLine>
  #indexLines: number
  #forReading = new Map<string, Promise<StoredSession | null>>()
  #unindexed = new Set<StoredSession>()
  #indexTimer: NodeJS.Timeout | null = null
  #sweepTimer: NodeJS.Timeout

  private constructor(
    private readonly directory: string,
    private readonly hub: EventHub,
    index: { file: LogFile; known: Map<string, IndexLine>; lines: number },
  ) {
    this.#index = index.file
    this.#indexed = index.known
    this.#indexLines = index.lines
    this.#sweepTimer = setInterval(() => this.#forgetUnused(), 60_000).unref()
  }

  /** Answers the book and the sessions that something was at work in when the agent ended. */
  static async open(directory: string, hub: EventHub): Promise<{ book: SessionBook; interrupted: StoredSession[] }> {
    await mkdir(directory, { recursive: true, mode: 0o700 })
    const indexPath = join(directory, 'index.jsonl')
    const { known, lines, size } = await readIndex(indexPath)
    const book = new SessionBook(directory, hub, { file: new LogFile(indexPath, size), known, lines })

    const unsure: string[] = []
    for (const name of readdirSync(directory)) {
      const id = name.slice(0, -'.jsonl'.length)
      if (!name.startsWith('ses') || !name.endsWith('.jsonl')) continue
      const line = known.get(id)
      if (line && !line.open && line.size === statSync(join(directory, name)).size) book.#add(line.info)
      else unsure.push(id)
    }
    const interrupted: StoredSession[] = []
    for (const id of unsure) {
      const session = await book.#read(id).catch((error: unknown) => console.error(`The session ${id} cannot be read`, error))
      if (!session) continue
      book.#add(session.info, session)
      book.#noteChange(session)
      if (hasOpenWork(session.state)) interrupted.push(session)
    }
    await book.#shortenIndex().catch(() => {})
    return { book, interrupted }
  }

  records(): SessionInfo[] {
    return Array.from(this.#entries.values(), (entry) => entry.session?.info ?? entry.info)
  }

  record(id: string): SessionInfo | null {
    const entry = this.#entries.get(id)
    return entry ? (entry.session?.info ?? entry.info) : null
  }

  /** The session with its messages; null when there is none of this id. */
  async load(id: string): Promise<StoredSession | null> {
    const entry = this.#entries.get(id)
    if (!entry) return null
    entry.usedAt = Date.now()
    if (entry.session) return entry.session
    entry.loading ??= (this.#forReading.get(id) ?? this.#read(id)).finally(() => (entry.loading = null))
    const session = await entry.loading
    this.#forReading.delete(id)
    // Whoever asked first has put it in its place already.
    if (this.#entries.get(id) !== entry) return null
    return (entry.session ??= session)
  }

  /** Loads a session for whoever changes nothing in it. It does not stay in memory for long. */
  async loadForReading(id: string): Promise<StoredSession | null> {
    const entry = this.#entries.get(id)
    if (!entry || entry.session || entry.loading) return this.load(id)
    const reading = this.#forReading.get(id) ?? this.#read(id)
    this.#forReading.delete(id)
    this.#forReading.set(id, reading)
    for (const oldest of this.#forReading.keys()) {
      if (this.#forReading.size <= keptForReading) break
      this.#forReading.delete(oldest)
    }
    reading.catch(() => this.#forReading.delete(id))
    return reading
  }

  /** Begins a log. `copy` is what the session starts out with besides its first event. */
  create<Type extends 'session.created' | 'session.forked'>(type: Type, data: EventData<Type>, copy?: SessionCopy): StoredSession {
    const id = data.sessionID
    const event: WireEvent = { id: ascendingId('evt'), created: Date.now(), type, data }
    event.durable = { aggregateID: id, seq: 0, version: type === 'session.created' ? 1 : 2 }
    const line = copy && ({ own: 'copy', ...copy } satisfies OwnLine)
    const state = line ? applyOwnLine(null, line) : projectEvent(null, event)
    if (!state) throw new Error(`The event ${type} begins no session`)
    event.location = state.info.location

    const session = this.#stored(id, state, new LogFile(this.#path(id)), 1)
    this.#add(state.info, session)
    if (line) session.log.append(line)
    session.log.append(event)
    this.#noteChange(session)
    this.hub.publish(event)
    return session
  }

  async remove(session: StoredSession): Promise<void> {
    this.#entries.delete(session.id)
    this.#indexed.delete(session.id)
    this.#unindexed.delete(session)
    session.emit('session.deleted', {})
    await session.log.remove()
  }

  static isValidId(id: string): boolean {
    return validId.test(id)
  }

  async close(): Promise<void> {
    clearInterval(this.#sweepTimer)
    const sessions = Array.from(this.#entries.values(), (entry) => entry.session).filter((session) => session !== null)
    await Promise.allSettled(sessions.map((session) => session.flushed()))
    await this.#writeIndex().catch(() => {})
  }

  #path(id: string): string {
    return join(this.directory, `${id}.jsonl`)
  }

  #add(info: SessionInfo, session: StoredSession | null = null): void {
    this.#entries.set(info.id, { info, session, loading: null, usedAt: Date.now() })
  }

  #stored(id: string, state: SessionState, log: LogFile, nextSeq: number): StoredSession {
    return new StoredSession(id, state, log, nextSeq, this.hub, (session) => this.#noteChange(session))
  }

  async #read(id: string): Promise<StoredSession | null> {
    const replayed = await replayLog(this.#path(id), this.#indexed.get(id)?.info)
    return replayed && this.#stored(id, replayed.state, new LogFile(this.#path(id), replayed.size), replayed.nextSeq)
  }

  #noteChange(session: StoredSession): void {
    if (!this.#entries.has(session.id)) return
    this.#unindexed.add(session)
    this.#indexTimer ??= setTimeout(() => void this.#writeIndex().catch(() => {}), indexDelayMilliseconds).unref()
  }

  async #writeIndex(): Promise<void> {
    if (this.#indexTimer) clearTimeout(this.#indexTimer)
    this.#indexTimer = null
    const sessions = [...this.#unindexed]
    this.#unindexed.clear()
    for (const session of sessions) {
      try {
        await session.flushed()
      } catch {
        // The log of the session cannot be written just now, so there is nothing to point to yet.
        this.#unindexed.add(session)
        continue
      }
      const open = hasOpenWork(session.state)
      // The index says already that this session is at work, and such a session is read anew in any case.
      if (open && this.#indexed.get(session.id)?.open) continue
      const line: IndexLine = { info: session.info, size: session.log.size, open }
      this.#indexed.set(session.id, line)
      this.#indexLines += 1
      this.#index.append(line)
    }
    await this.#index.flushed()
    await this.#shortenIndex()
  }

  async #shortenIndex(): Promise<void> {
    if (this.#indexLines <= 2 * this.#entries.size + 100) return
    const lines = [...this.#indexed.values()].filter((line) => this.#entries.has(line.info.id))
    this.#indexLines = lines.length
    const text = lines.map((line) => JSON.stringify(line) + '\n').join('')
    await writeFileSafely(this.#index.path, text)
    this.#index = new LogFile(this.#index.path, Buffer.byteLength(text))
  }

  #forgetUnused(): void {
    const before = Date.now() - keptMilliseconds
    for (const entry of this.#entries.values()) {
      const { session } = entry
      if (!session || entry.usedAt > before || hasOpenWork(session.state) || this.#unindexed.has(session)) continue
      entry.info = session.info
      entry.session = null
      this.#forReading.delete(session.id)
    }
  }
}

async function readIndex(path: string): Promise<{ known: Map<string, IndexLine>; lines: number; size: number }> {
  const known = new Map<string, IndexLine>()
  let lines = 0
  try {
    const size = await readLogFile(path, (value) => {
      const line = value as IndexLine
      if (line.info?.id) known.set(line.info.id, line)
      lines += 1
    })
    await cutTornLine(path, size)
    return { known, lines, size }
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    return { known, lines, size: 0 }
  }
}
