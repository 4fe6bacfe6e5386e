import type { SessionInfo, SessionMessageInfo, SessionMessagesResponse } from '@opencode/client'
import { createHash } from 'node:crypto'
import { access, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { z } from 'zod'
import { decodeAddress } from '../../../src/lib/decode-address'
import { sessionPath } from '../../opencode/ask-opencode'
import type { OpenCodeLink } from '../../opencode/link/open-code-link'
import type { Log } from '../../log'
import { writeFileSafely } from '../../storage/json-file'
import { closeInterrupted } from './close-interrupted'

const messagesPerPage = 200
/** In characters of JSON. */
const largestChat = 100 * 1024 * 1024
/** In milliseconds. */
const longestAnswer = 20_000

/** What an agent in a space has written: only what lists are sorted and read by is certain. */
const keptMessages = z.array(z.looseObject({ id: z.string() }))

/** `tooLarge`: titles. */
export type Keeping = { kept: SessionInfo[]; tooLarge: string[]; failed: number }

/** Copies of what the chats of isolated spaces hold, for when nothing runs there that could tell. */
export class KeptChats {
  /** Chats in which something has happened since they were copied. */
  readonly #outdated = new Set<string>()

  constructor(
    private readonly folder: string,
    private readonly openCode: Pick<OpenCodeLink, 'request'>,
    private readonly log: Log,
  ) {}

  /** The id of a chat is an agent's word, and could lead anywhere as a file's name. */
  #fileOf(spaceId: string, sessionId: string): string {
    return join(this.folder, spaceId, `${createHash('sha256').update(sessionId).digest('hex')}.json`)
  }

  noteChange(sessionId: string): void {
    this.#outdated.add(sessionId)
  }

  /** Copies those that have changed, as long as the space answers. */
  async keep(spaceId: string, sessions: readonly SessionInfo[], { isRunning }: { isRunning: boolean }): Promise<Keeping> {
    const keeping: Keeping = { kept: [], tooLarge: [], failed: 0 }
    for (const session of sessions) {
      const result = await this.#keepOne(spaceId, session.id, isRunning && keeping.failed === 0)
      if (result === 'kept') keeping.kept.push(session)
      else if (result === 'tooLarge') keeping.tooLarge.push(session.title ?? '')
      else keeping.failed += 1
    }
    return keeping
  }

  async #keepOne(spaceId: string, sessionId: string, isRunning: boolean): Promise<'kept' | 'tooLarge' | 'failed'> {
    const file = this.#fileOf(spaceId, sessionId)
    const hasCopy = await access(file).then(
      () => true,
      () => false,
    )
    // The copy of a space that can't be asked any more is as good as it gets.
    if (hasCopy && (!isRunning || !this.#outdated.has(sessionId))) return 'kept'
    if (!isRunning) return 'failed'
    this.#outdated.delete(sessionId)
    try {
      const text = await this.#read(sessionId)
      if (text === null) return 'tooLarge'
      await writeFileSafely(file, text)
      return 'kept'
    } catch (error) {
      this.#outdated.add(sessionId)
      this.log.warn('spaces', 'A chat of an isolated space could not be copied', error)
      return 'failed'
    }
  }

  /** Null: it is too large. */
  async #read(sessionId: string): Promise<string | null> {
    const pieces: string[] = []
    let size = 0
    for (let query: Record<string, string> | null = { limit: String(messagesPerPage), order: 'asc' }; query;) {
      const address = `${sessionPath(sessionId)}/message?${new URLSearchParams(query)}`
      const answer = await this.openCode.request(address, { signal: AbortSignal.timeout(longestAnswer) })
      if (!answer.ok) throw new Error(`OpenCode answered ${answer.status}`)
      const { data, cursor } = (await answer.json()) as SessionMessagesResponse
      const piece = JSON.stringify(keptMessages.parse(data)).slice(1, -1)
      if (piece) pieces.push(piece)
      size += piece.length
      if (size > largestChat) return null
      query = cursor.next && data.length > 0 ? { limit: String(messagesPerPage), cursor: cursor.next } : null
    }
    return `[${pieces.join(',')}]`
  }

  /** Null: nobody has a copy of what this address asks for. */
  async answer(spaceId: string, path: string): Promise<Response | null> {
    const { pathname, searchParams } = new URL(path, 'http://opencode')
    const [, session, message] = /^\/api\/session\/([^/]+)\/message(?:\/([^/]+))?$/.exec(pathname) ?? []
    if (session === undefined) return null
    const text = await readFile(this.#fileOf(spaceId, decodeAddress(session)), 'utf8').catch(() => null)
    if (text === null) return null
    const messages = (JSON.parse(text) as SessionMessageInfo[]).map(closeInterrupted)
    if (message === undefined) return Response.json(listPage(messages, searchParams))
    const found = messages.find(({ id }) => id === decodeAddress(message))
    return found ? Response.json({ data: found }) : null
  }

  async forget(spaceId: string, sessionId?: string): Promise<void> {
    await rm(sessionId === undefined ? join(this.folder, spaceId) : this.#fileOf(spaceId, sessionId), { recursive: true, force: true })
  }
}

/** As OpenCode answers, with a place in the list as its cursor. A cursor keeps the order. */
function listPage(messages: readonly SessionMessageInfo[], query: URLSearchParams): SessionMessagesResponse {
  const [order, start] = (query.get('cursor') ?? `${query.get('order') ?? 'desc'}.0`).split('.')
  const from = Number(start) || 0
  const end = from + (Number(query.get('limit')) || messages.length)
  const ordered = order === 'asc' ? messages : messages.toReversed()
  return {
    data: ordered.slice(from, end),
    cursor: { next: end < messages.length ? `${order}.${end}` : undefined },
  } as SessionMessagesResponse
}
