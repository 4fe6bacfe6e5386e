import type { SessionActive, SessionInfo, SessionsResponse } from '@opencode/client'
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { spaceDirectory, spaceIdOfDirectory } from '../../../src/contract/space-folders'
import { decodeAddress } from '../../../src/lib/decode-address'
import { HttpFailure } from '../../http/failure'
import type { Log } from '../../log'
import { stoppedSpace, unknownSpace } from '../../spaces/refusals'
import { toSettledPath } from '../experimental-calls'
import type { OpenCodeConnection } from './link'
import { Listeners } from './listeners'
import type { OpenCodeEvent, OpenCodeLink, OpenCodeState } from './open-code-link'

type Init = RequestInit & { directory?: string }

type Space = {
  /** Null while it stands still. */
  link: OpenCodeLink | null
  /** As it was listed last. */
  sessions: ReadonlyMap<string, SessionInfo>
  /** No session of it is missing there. */
  isListed: boolean
  /** Sessions at work there, with their places. */
  running: Map<string, OpenCodeEvent['location']>
  /** What takes back its open questions to the user, by their ids. */
  withdrawals: Map<string, Pick<OpenCodeEvent, 'type' | 'location' | 'data'>>
  leave: () => void
}

/** In milliseconds. A space that hangs keeps nobody's list waiting for longer. */
const longestListing = 5_000
/** In milliseconds. Later its first word counts as a gap. */
const longestStart = 60_000
const sessionsPerPage = '500'

/** These words stand where other addresses have a session's id. */
const noSessions = new Set(['active', 'import', 'stats'])

/** The server's own OpenCode and those of the isolated spaces, as one. Each call goes to the one that its session or folder belongs to. */
export class JoinedLink implements OpenCodeLink {
  readonly #spaces = new Map<string, Space>()
  /** By session. Null: the server's own OpenCode has it. Those of which it has not spoken yet are missing. */
  readonly #owners = new Map<string, string | null>()
  readonly #eventListeners: Listeners<[event: OpenCodeEvent, json?: string]>
  readonly #gapListeners: Listeners<[space: string | null]>

  /** Answers in place of a space that stands still, or refuses. Null: there is nothing more to say than that. */
  answerForStill: (spaceId: string, path: string, method: string) => Promise<Response | null> = async () => null

  constructor(
    private readonly own: OpenCodeConnection,
    private readonly log: Log,
  ) {
    this.#eventListeners = new Listeners(log, "An event of OpenCode's")
    this.#gapListeners = new Listeners(log, 'A gap in the events')
    own.onEvent((event, json) => {
      if (typeof event.data.sessionID === 'string') this.#owners.set(event.data.sessionID, null)
      this.#eventListeners.tell(event, json)
    })
    own.onGap(() => this.#gapListeners.tell(null))
  }

  // ---- the spaces

  /** From now on this space is known, with the sessions that it had when it last ran. It stands still. */
  addSpace(id: string, sessions: readonly SessionInfo[] = []): void {
    this.#spaces.set(id, { link: null, sessions: new Map(), isListed: true, running: new Map(), withdrawals: new Map(), leave: () => {} })
    this.#keepSessions(id, sessions)
  }

  /** The space runs, and this is its OpenCode. */
  connectSpace(id: string, link: OpenCodeLink): void {
    const space = this.#requireSpace(id)
    space.leave()
    const stops = [link.onEvent((event, json) => this.#hearSpace(id, event, json)), link.onGap(() => void this.#meetAgain(id, link))]
    Object.assign(space, { link, isListed: false, leave: () => stops.forEach((stop) => stop()) })
    void link.waitUntilReady(longestStart).then((isReady) => (isReady ? this.#meetAgain(id, link) : undefined))
  }

  /** The space stands still. Its sessions stay in the lists. */
  disconnectSpace(id: string): void {
    const space = this.#spaces.get(id)
    if (!space?.link) return
    space.leave()
    space.link = null
    space.sessions = new Map(
      [...space.sessions].map(([session, info]) => [session, space.running.has(session) ? { ...info, outcome: 'interrupted' } : info]),
    )
    // An agent that ends with its space can't say that its questions and its work have ended, too.
    const ends = [...space.running].map(([sessionID, location]) => ({
      type: 'session.execution.interrupted',
      location,
      data: { sessionID, reason: 'shutdown' },
    }))
    for (const end of [...space.withdrawals.values(), ...ends]) this.#eventListeners.tell({ id: randomUUID(), created: Date.now(), ...end })
    space.withdrawals.clear()
    space.running.clear()
    this.#gapListeners.tell(id)
  }

  removeSpace(id: string): void {
    this.disconnectSpace(id)
    this.#spaces.delete(id)
    for (const [session, owner] of this.#owners) if (owner === id) this.#owners.delete(session)
  }

  /** A chat of a space that stands still has been deleted. */
  dropSession(id: string, sessionId: string): void {
    const space = this.#requireSpace(id)
    const session = space.sessions.get(sessionId)
    if (!session) return
    space.sessions = new Map([...space.sessions].filter(([other]) => other !== sessionId))
    this.#owners.delete(sessionId)
    const event = {
      id: randomUUID(),
      created: Date.now(),
      type: 'session.deleted',
      location: session.location,
      data: { sessionID: sessionId },
    }
    this.#eventListeners.tell(event)
  }

  /** What the space's OpenCode has; what it had last when it can't tell. */
  async listSpaceSessions(id: string): Promise<SessionInfo[]> {
    const space = this.#requireSpace(id)
    if (space.link) {
      await this.#list(id, space.link).catch((error: unknown) => {
        space.isListed = false
        this.log.warn('opencode', 'The chats of an isolated space could not be listed', error)
      })
    }
    return [...space.sessions.values()]
  }

  #requireSpace(id: string): Space {
    const space = this.#spaces.get(id)
    if (!space) throw unknownSpace()
    return space
  }

  async #list(id: string, link: OpenCodeLink): Promise<void> {
    const sessions: SessionInfo[] = []
    const signal = AbortSignal.timeout(longestListing)
    for (let query: Record<string, string> | null = { limit: sessionsPerPage }; query;) {
      const answer = await link.request(`/api/session?${new URLSearchParams(query)}`, { signal })
      if (!answer.ok) throw new Error(`OpenCode answered ${answer.status}`)
      const { data, cursor } = (await answer.json()) as SessionsResponse
      sessions.push(...data)
      query = cursor.next && data.length > 0 ? { limit: sessionsPerPage, cursor: cursor.next } : null
    }
    if (this.#spaces.get(id)?.link === link) this.#keepSessions(id, sessions)
  }

  /** What runs in a space may say what it likes: it gets no session that belongs to another one, and none outside its folder. */
  #keepSessions(id: string, sessions: readonly SessionInfo[]): void {
    const space = this.#requireSpace(id)
    const own = sessions.filter(
      (session) =>
        sessionRecord.safeParse(session).success && spaceIdOfDirectory(session.location.directory) === id && this.#claim(id, session.id),
    )
    Object.assign(space, { sessions: new Map(own.map((session) => [session.id, session])), isListed: true })
  }

  #claim(id: string, sessionId: string): boolean {
    if (!this.#owners.has(sessionId)) this.#owners.set(sessionId, id)
    return this.#owners.get(sessionId) === id
  }

  async #meetAgain(id: string, link: OpenCodeLink): Promise<void> {
    if (this.#spaces.get(id)?.link !== link) return
    await this.listSpaceSessions(id)
    if (this.#spaces.get(id)?.link === link) this.#gapListeners.tell(id)
  }

  #hearSpace(id: string, event: OpenCodeEvent, json?: string): void {
    const { type, location, data } = event
    const { sessionID } = data
    const places = [location, data.location as typeof location].filter((place) => place != null)
    const isNobodys = places.length === 0 && typeof sessionID !== 'string'
    // The server's own events have such names.
    if (isNobodys || type.startsWith('morvalen:') || places.some(({ directory }) => spaceIdOfDirectory(directory) !== id)) return
    if (typeof sessionID === 'string' && sessionID !== 'global' && !this.#claim(id, sessionID)) return
    const { running, withdrawals } = this.#requireSpace(id)
    if (type === 'session.execution.started') running.set(String(sessionID), location)
    else if (type.startsWith('session.execution.') || type === 'session.deleted') running.delete(String(sessionID))
    noteQuestion(withdrawals, event)
    this.#eventListeners.tell(event, json)
    if (type === 'session.deleted') this.#owners.delete(String(sessionID))
  }

  // ---- calls

  async request(path: string, init: Init = {}): Promise<Response> {
    const { pathname, searchParams } = readAddress(path)
    const directory =
      (await directoryInBody(pathname, init.body)) ??
      init.directory ??
      searchParams.get('location[directory]') ??
      searchParams.get('directory')
    const sessionId = sessionOf(pathname)
    const space = (sessionId && this.spaceOf(sessionId)) ?? spaceIdOfDirectory(directory)
    if (pathname.endsWith('/move') && sessionId && spaceIdOfDirectory(directory) !== this.spaceOf(sessionId)) {
      throw new HttpFailure(409, 'A chat can move neither into an isolated space nor out of one.')
    }
    if (space !== null) return this.#askSpace(space, path, init)
    const answer = await this.own.request(path, init)
    const isForAll = !directory && !searchParams.has('cursor') && (init.method ?? 'GET') === 'GET'
    if (!isForAll || !answer.ok || this.#spaces.size === 0) return answer
    if (pathname === '/api/session') return this.#addSessions(answer, searchParams)
    return pathname === '/api/session/active' ? this.#addActive(answer) : answer
  }

  async #askSpace(id: string, path: string, init: Init): Promise<Response> {
    const { pathname, searchParams } = readAddress(path)
    const method = init.method ?? 'GET'
    // Its chats have gone with it, and windows that still list them learn that so.
    if (!this.#spaces.has(id) && method === 'GET' && pathname === '/api/session') return Response.json({ data: [], cursor: {} })
    const { link, sessions } = this.#requireSpace(id)
    if (!link) {
      const listed = method === 'GET' && /^\/api\/session\/[^/]+$/.test(pathname) && sessions.get(sessionOf(pathname) ?? '')
      if (listed) return Response.json({ data: listed })
      if (method === 'GET' && pathname === '/api/session') {
        return Response.json({ data: [...sessions.values()].filter((session) => isWanted(session, searchParams)), cursor: {} })
      }
      const answer = await this.answerForStill(id, path, method)
      if (answer) return answer
      throw stoppedSpace()
    }
    const answer = await link.request(path, init)
    const isRecord = method === 'GET' ? /^\/api\/session\/[^/]+$/ : /^\/api\/session(\/import|\/[^/]+\/fork)?$/
    if (!answer.ok || method === 'DELETE' || !isRecord.test(pathname) || pathname.endsWith('/active')) return answer
    const { data } = (await answer.clone().json()) as { data: SessionInfo }
    // A window that made a session may use it before the event has come.
    if (spaceIdOfDirectory(data.location.directory) === id && this.#claim(id, data.id)) return answer
    throw new HttpFailure(502, 'The isolated space answered with a chat that is not its own.')
  }

  async #addSessions(answer: Response, query: URLSearchParams): Promise<Response> {
    const page = (await answer.json()) as SessionsResponse
    for (const { id } of page.data) this.#owners.set(id, null)
    const lists = await Promise.all([...this.#spaces.keys()].map((id) => this.listSpaceSessions(id)))
    const wanted = lists.flat().filter((session) => isWanted(session, query))
    const spaces = [...this.#spaces].map(([id, { isListed }]) => ({
      id,
      directory: spaceDirectory(id),
      state: isListed ? 'complete' : 'stale',
    }))
    return Response.json({ ...page, data: [...page.data, ...wanted], spaces })
  }

  async #addActive(answer: Response): Promise<Response> {
    const own = (await answer.json()) as { data: Record<string, SessionActive> }
    const added = await Promise.all(
      [...this.#spaces].map(async ([id, { link }]) => {
        const signal = AbortSignal.timeout(longestListing)
        const active = (await link
          ?.request('/api/session/active', { signal })
          .then((response) => response.json())
          .catch(() => null)) as typeof own | null
        return Object.entries(active?.data ?? {}).filter(([sessionId]) => this.spaceOf(sessionId) === id)
      }),
    )
    return Response.json({ data: { ...own.data, ...Object.fromEntries(added.flat()) } })
  }

  spaceOf(sessionId: string): string | null {
    return this.#owners.get(sessionId) ?? null
  }

  state(directory?: string | null): OpenCodeState {
    const id = spaceIdOfDirectory(directory)
    if (id === null) return this.own.state()
    return this.#spaces.get(id)?.link?.state() ?? { running: false, ready: false, version: null, lastError: null, port: null }
  }

  endAgent(): void {
    this.own.endAgent()
  }

  waitUntilReady(milliseconds: number): Promise<boolean> {
    return this.own.waitUntilReady(milliseconds)
  }

  onEvent(listener: (event: OpenCodeEvent, json?: string) => void): () => void {
    return this.#eventListeners.add(listener)
  }

  onGap(listener: (space: string | null) => void): () => void {
    return this.#gapListeners.add(listener)
  }
}

function noteQuestion(withdrawals: Space['withdrawals'], { type, location, data }: OpenCodeEvent): void {
  const { id, sessionID, requestID } = data
  const form = data.form as { id: string; sessionID: string } | undefined
  if (type === 'permission.asked')
    withdrawals.set(String(id), { type: 'permission.replied', location, data: { sessionID, requestID: id, reply: 'reject' } })
  else if (type === 'form.created' && form)
    withdrawals.set(form.id, { type: 'form.cancelled', location, data: { id: form.id, sessionID: form.sessionID } })
  else if (type === 'permission.replied') withdrawals.delete(String(requestID))
  else if (type === 'form.replied' || type === 'form.cancelled') withdrawals.delete(String(id))
}

function readAddress(path: string): Pick<URL, 'pathname' | 'searchParams'> {
  const { pathname, searchParams } = new URL(path, 'http://opencode')
  return { pathname: toSettledPath(pathname), searchParams }
}

function sessionOf(pathname: string): string | null {
  const id = /^\/api\/session\/([^/]+)/.exec(pathname)?.[1]
  return id === undefined || noSessions.has(id) ? null : decodeAddress(id)
}

/** Some calls name the folder of their session there, and that counts more than all else. */
async function directoryInBody(pathname: string, body: RequestInit['body']): Promise<string | null> {
  if (!/^\/api\/session(\/import|\/[^/]+\/move)?$/.test(pathname) || body == null) return null
  const text = typeof body === 'string' ? body : body instanceof Uint8Array ? Buffer.from(body).toString() : ''
  // What is imported may be large.
  if (!text.includes('spaces')) return null
  const { success, data } = placedBody.safeParse(await new Response(text).json().catch(() => null))
  return success ? (data.directory ?? data.location?.directory ?? data.info?.location?.directory ?? null) : null
}

/** What lists of sessions are sorted, searched and drawn by: one wrong record would take all of them from the user. */
const sessionRecord = z.object({
  id: z.string(),
  title: z.string().max(10_000).nullish(),
  parentID: z.string().nullish(),
  location: z.object({ directory: z.string() }),
  time: z.object({ created: z.number(), updated: z.number() }).optional(),
})

const place = z.object({ directory: z.string() }).nullish()
const placedBody = z.object({ directory: z.string().optional(), location: place, info: z.object({ location: place }).optional() })

function isWanted({ title, parentID }: SessionInfo, query: URLSearchParams): boolean {
  const search = query.get('search')?.toLowerCase() ?? ''
  const parent = query.get('parentID')
  return (title ?? '').toLowerCase().includes(search) && (parent === null || parent === (parentID ?? 'null'))
}
