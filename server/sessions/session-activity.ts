import type { FormInfo, PermissionRequest, SessionInfo } from '@opencode/client'
import type { PendingRequests, SessionActivity, SessionStatuses } from '../../src/contract/sessions'
import type { WaitingPages } from '../agent-tools/waiting-pages'
import { sessionPath } from '../opencode/ask-opencode'
import type { OpenCodeEvent, OpenCodeLink } from '../opencode/link/open-code-link'
import { readSessionsAtWork } from '../opencode/sessions/sessions-at-work'
import type { Log } from '../log'

const answerTime = 5_000

/** Forms that belong to no session carry this id in place of one. */
const noSession = 'global'

/** What these events tell about the session they name. */
const activityByEvent: Record<string, SessionActivity> = {
  'session.execution.started': 'busy',
  'session.step.started': 'busy',
  'session.retry.scheduled': 'retry',
  'session.execution.succeeded': 'idle',
  'session.execution.failed': 'idle',
  'session.execution.interrupted': 'idle',
  'session.idle': 'idle',
}

/** "waiting": for the user. A session works as long as any of its sub-agents does. */
export type SessionState = 'working' | 'waiting' | 'resting'

export type ActivityView = {
  /** Asks OpenCode anew. Rejects when that has trouble telling. */
  stateOf(sessionId: string): Promise<SessionState>
  /** The session that this one works for. */
  parentOf(sessionId: string): Promise<string | null>
  /** What is known by now of the session alone. */
  activityOf(sessionId: string): SessionActivity
  statuses(): Promise<SessionStatuses>
}

/**
 * Which sessions are at work and what they wait for, in all folders at once, as OpenCode's events tell it. Whatever
 * may have been missed (before the start, in a gap) is asked for.
 */
export class SessionActivityView implements ActivityView {
  readonly #openCode: OpenCodeLink
  readonly #log: Log
  readonly #sessions = new Map<string, { status: SessionActivity; lastUpdateAt: number }>()
  readonly #permissions = new Map<string, PermissionRequest>()
  readonly #forms = new Map<string, FormInfo>()
  /** A session keeps its parent for good. */
  readonly #parents = new Map<string, string | null>()
  /** Counts what was asked and answered, to tell whether a list is older than an event. */
  #requestEvents = 0
  #isComplete = false
  #reading: Promise<void> | null = null
  /** The sessions heard of while a reading is under way: events are newer than its answer. */
  #heard = new Set<string>()

  constructor(
    openCode: OpenCodeLink,
    private readonly pages: Pick<WaitingPages, 'list'>,
    log: Log,
  ) {
    this.#openCode = openCode
    this.#log = log
    openCode.onEvent((event) => this.#hear(event))
    openCode.onGap((space) => {
      // Nobody can be asked any more for what waited in a space that has stopped.
      if (space !== null) for (const id of this.#listWaiting()) if (openCode.spaceOf(id) === space) this.#dropRequests(id)
      this.#isComplete = false
      void this.#completeView()
    })
  }

  async statuses(): Promise<SessionStatuses> {
    await this.#completeView()
    const pending: Record<string, PendingRequests> = {}
    const pendingOf = (sessionID: string) => (pending[sessionID] ??= { permissions: [], forms: [], pages: [] })
    for (const request of this.#permissions.values()) pendingOf(request.sessionID).permissions.push(request)
    for (const form of this.#forms.values()) pendingOf(form.sessionID).forms.push(form)
    for (const page of this.pages.list()) pendingOf(page.sessionID).pages.push(page)
    return { serverTime: Date.now(), sessions: Object.fromEntries(this.#sessions), pending }
  }

  activityOf(sessionID: string): SessionActivity {
    return this.#sessions.get(sessionID)?.status ?? 'idle'
  }

  async stateOf(sessionID: string): Promise<SessionState> {
    const atWork = await readSessionsAtWork(this.#openCode)
    for (const { id, parentID } of atWork) this.#parents.set(id, parentID ?? null)
    const isOfFamily = await Promise.all(atWork.map(({ id }) => this.#worksFor(id, sessionID)))
    const family = atWork.filter((_, index) => isOfFamily[index])
    if (family.length === 0) return 'resting'
    const { pending } = await this.statuses()
    return family.some(({ id }) => pending[id]) ? 'waiting' : 'working'
  }

  async #worksFor(id: string, sessionID: string): Promise<boolean> {
    const visited = new Set<string>()
    for (let member: string | null = id; member && !visited.has(member); member = await this.parentOf(member)) {
      if (member === sessionID) return true
      visited.add(member)
    }
    return false
  }

  async parentOf(sessionID: string): Promise<string | null> {
    const known = this.#parents.get(sessionID)
    if (known !== undefined) return known
    const session = await this.#read<SessionInfo | null>(sessionPath(sessionID), null)
    if (session) this.#parents.set(sessionID, session.parentID ?? null)
    return session?.parentID ?? null
  }

  // ---- events

  #hear({ type, data }: OpenCodeEvent): void {
    this.#hearRequest(type, data)
    const sessionID = data.sessionID
    if (typeof sessionID !== 'string') return
    if (type === 'session.deleted') {
      this.#heard.add(sessionID)
      this.#sessions.delete(sessionID)
      this.#parents.delete(sessionID)
      this.#dropRequests(sessionID)
      return
    }
    const told = type === 'session.status' ? (data.status as { type: SessionActivity }).type : activityByEvent[type]
    if (told) this.#heard.add(sessionID)
    const status = told ?? this.#sessions.get(sessionID)?.status
    if (!status) return
    this.#sessions.set(sessionID, { status, lastUpdateAt: Date.now() })
    // An interrupted run may leave its requests without an answer.
    if (told === 'idle' && this.#listWaiting().has(sessionID)) this.#readRequests(sessionID).catch((error) => this.#reportFailure(error))
  }

  #hearRequest(type: string, data: OpenCodeEvent['data']): void {
    if (type === 'permission.asked') this.#permissions.set(data.id as string, data as PermissionRequest)
    else if (type === 'permission.replied') this.#permissions.delete(data.requestID as string)
    else if (type === 'form.created') this.#forms.set((data.form as FormInfo).id, data.form as FormInfo)
    else if (type === 'form.replied' || type === 'form.cancelled') this.#forms.delete(data.id as string)
    else return
    this.#requestEvents += 1
  }

  #listWaiting(): Set<string> {
    return new Set([...this.#permissions.values(), ...this.#forms.values()].map(({ sessionID }) => sessionID))
  }

  #dropRequests(sessionID: string): void {
    for (const requests of [this.#permissions, this.#forms]) {
      for (const [id, request] of requests) if (request.sessionID === sessionID) requests.delete(id)
    }
  }

  // ---- asking OpenCode

  /** After a failure the next caller tries again; until then the view answers with what it knows. */
  async #completeView(): Promise<void> {
    if (!this.#reading && (this.#isComplete || !this.#openCode.state().ready)) return
    this.#reading ??= this.#readAnew()
      .catch((error) => this.#reportFailure(error))
      .finally(() => (this.#reading = null))
    await this.#reading
  }

  async #readAnew(): Promise<void> {
    // Before the first request: a gap that comes meanwhile makes another reading necessary.
    this.#isComplete = true
    try {
      this.#heard = new Set()
      const active = new Set(Object.keys(await this.#read<Record<string, unknown>>('/api/session/active', {})))
      for (const id of new Set([...active, ...this.#sessions.keys()])) {
        const isAtWork = this.activityOf(id) !== 'idle'
        if (this.#heard.has(id) || isAtWork === active.has(id)) continue
        this.#sessions.set(id, { status: active.has(id) ? 'busy' : 'idle', lastUpdateAt: Date.now() })
      }
      await Promise.all([...new Set([...active, ...this.#listWaiting(), noSession])].map((id) => this.#readRequests(id)))
    } catch (error) {
      this.#isComplete = false
      throw error
    }
  }

  async #readRequests(sessionID: string): Promise<void> {
    const eventsBefore = this.#requestEvents
    const path = sessionPath(sessionID)
    const [permissions, forms] = await Promise.all([
      sessionID === noSession ? [] : this.#read<PermissionRequest[]>(`${path}/permission`, []),
      this.#read<FormInfo[]>(`${path}/form`, []),
    ])
    if (this.#requestEvents !== eventsBefore) return this.#readRequests(sessionID)
    this.#dropRequests(sessionID)
    for (const request of permissions) this.#permissions.set(request.id, request)
    for (const form of forms) this.#forms.set(form.id, form)
  }

  async #read<Data>(path: string, whenUnknown: Data): Promise<Data> {
    const response = await this.#openCode.request(path, { signal: AbortSignal.timeout(answerTime) })
    if (response.status === 404) return whenUnknown
    if (!response.ok) throw new Error(`OpenCode answered ${response.status} to ${path}`)
    return ((await response.json()) as { data: Data }).data
  }

  #reportFailure(error: unknown): void {
    this.#log.warn('sessions', 'OpenCode could not tell which sessions are at work', error)
  }
}
