import type { SessionInfo } from '@opencode-ai/client'
import { readdirSync, statSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { writeFileSafely } from '../../storage/json-file'
import type { EventHub, WireEvent } from '../events/event-hub'
import { ascendingId } from '../ids'
import type { EventData } from '../kernel'
import { LogFile, readLogFile } from './log-file'
import { projectEvent } from './project-event'
import { hasOpenWork, type SessionState } from './session-state'
import { applyOwnLine, type OwnLine, replayLog, type SessionCopy, StoredSession } from './stored-session'

/** What is always in memory of a session. The rest is read from its log when somebody asks for it. */
type Entry = { info: SessionInfo; session: StoredSession | null; loading: Promise<StoredSession | null> | null; usedAt: number }
/** A line of the index: the record as it stood when the log had this size. */
type IndexLine = { info: SessionInfo; size: number; open: boolean }

const indexDelayMilliseconds = 1_000
const keptMilliseconds = 5 * 60_000
const validId = /^ses[A-Za-z0-9_-]{1,120}$/

/**
 * All sessions of the agent, one log file each. An index beside them spares reading thousands of logs at start; it may
 * lag behind, so a log that has grown past its line is read anyway.
 */
export class SessionBook {
  #entries = new Map<string, Entry>()
  #index: LogFile
  #unindexed = new Set<StoredSession>()
  #indexTimer: NodeJS.Timeout | null = null
  #sweepTimer: NodeJS.Timeout

  private constructor(
    private readonly directory: string,
    private readonly hub: EventHub,
    index: LogFile,
  ) {
    this.#index = index
    this.#sweepTimer = setInterval(() => this.#forgetUnused(), 60_000).unref()
  }

  /** Answers the book and the sessions that something was at work in when the agent ended. */
  static async open(directory: string, hub: EventHub): Promise<{ book: SessionBook; interrupted: StoredSession[] }> {
    await mkdir(directory, { recursive: true, mode: 0o700 })
    const indexPath = join(directory, 'index.jsonl')
    const { known, lines, size } = await readIndex(indexPath)
    const book = new SessionBook(directory, hub, new LogFile(indexPath, size))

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
      const session = await book.#read(id)
      if (!session) continue
      book.#add(session.info, session)
      book.#noteChange(session)
      if (hasOpenWork(session.state)) interrupted.push(session)
    }
    if (lines > 2 * book.#entries.size + 100) await book.#rewriteIndex(known)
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
    entry.loading ??= this.#read(id).finally(() => (entry.loading = null))
    const session = await entry.loading
    // Whoever asked first has put it in its place already.
    if (this.#entries.get(id) !== entry) return null
    return (entry.session ??= session)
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
    const replayed = await replayLog(this.#path(id))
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
        // Its log cannot be written just now, so there is nothing to point to yet.
        this.#unindexed.add(session)
        continue
      }
      this.#index.append({ info: session.info, size: session.log.size, open: hasOpenWork(session.state) } satisfies IndexLine)
    }
    await this.#index.flushed()
  }

  async #rewriteIndex(known: Map<string, IndexLine>): Promise<void> {
    const lines = [...known.values()].filter((line) => this.#entries.has(line.info.id))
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
    }
  }
}

async function readIndex(path: string): Promise<{ known: Map<string, IndexLine>; lines: number; size: number }> {
  const known = new Map<string, IndexLine>()
  try {
    const { values, size } = await readLogFile(path)
    for (const value of values as IndexLine[]) known.set(value.info.id, value)
    return { known, lines: values.length, size }
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    return { known, lines: 0, size: 0 }
  }
}
