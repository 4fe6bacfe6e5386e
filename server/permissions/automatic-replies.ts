import type { PermissionRequest } from '@opencode/client'
import type { PermissionMode } from '../../src/contract/permissions'
import { toOneLine } from '../notifications/notice-texts'
import { sessionPath } from '../opencode/ask-opencode'
import type { OpenCodeEvent } from '../opencode/link/open-code-link'
import type { Services } from '../services'
import type { ModeBook } from './mode-book'

const answerTime = 10_000

type Needs = Pick<Services, 'openCode' | 'stream' | 'notices' | 'notifier' | 'routing' | 'activity' | 'log'>

/** Answers the agent's permission requests in the place of users who chose so. */
export class AutomaticReplies {
  readonly #services: Needs
  readonly #book: ModeBook
  /** By request: one decision after the other, since the mode may change meanwhile. */
  readonly #decisions = new Map<string, Promise<void>>()
  /** Open requests that went to the safety check: it would say the same again. */
  readonly #checked = new Set<string>()
  /** Requests that the user was notified of; open ones are considered again at every change of a mode. */
  readonly #told = new Set<string>()

  constructor(services: Needs, book: ModeBook) {
    this.#services = services
    this.#book = book
    services.openCode.onEvent((event) => this.#hear(event))
    void this.considerOpenRequests()
  }

  #hear({ type, data, location }: OpenCodeEvent): void {
    if (type === 'permission.asked') void this.#consider(data as PermissionRequest, location?.directory)
    // OpenCode's first word after every start of it: what it asked before may still wait.
    else if (type === 'server.connected') void this.considerOpenRequests()
    else if (type === 'permission.replied') for (const requests of [this.#checked, this.#told]) requests.delete(String(data.requestID))
  }

  /** Takes up the requests that wait already. Never rejects. */
  async considerOpenRequests(): Promise<void> {
    try {
      if (!this.#book.isAnythingAutomatic) return
      const { pending } = await this.#services.activity.statuses()
      await Promise.all(Object.values(pending).flatMap(({ permissions }) => permissions.map((request) => this.#consider(request))))
    } catch (error) {
      this.#services.log.warn('permissions', 'The open permission requests could not be read', error)
    }
  }

  #consider(request: PermissionRequest, directory?: string): Promise<void> {
    const { id } = request
    const decision = (this.#decisions.get(id) ?? Promise.resolve())
      .then(() => this.#decide(request, directory))
      .catch((error) => this.#services.log.warn('permissions', 'A permission request could not be answered for the user', error))
      .finally(() => {
        if (this.#decisions.get(id) === decision) this.#decisions.delete(id)
      })
    this.#decisions.set(id, decision)
    return decision
  }

  async #decide(request: PermissionRequest, directory?: string): Promise<void> {
    const { id: requestID, sessionID } = request
    const mode = await this.#findMode(sessionID)
    if (mode === 'ask' || (mode === 'safety' && this.#checked.has(requestID))) return this.#tellUser(request)
    if (await (mode === 'auto' ? this.#allow(request) : this.#allowIfHarmless(request))) return
    this.#tellUser(request)
    const left = { sessionID, requestID, ...(directory && { directory }) }
    this.#services.stream.publish({ type: 'morvalen:permission-auto-accept.left-for-user', properties: left }, directory)
  }

  /** Answers false when the request still waits. What can't be judged is the user's. */
  async #allowIfHarmless(request: PermissionRequest): Promise<boolean> {
    const { routing, notices } = this.#services
    this.#checked.add(request.id)
    const verdict = await routing.checkSafety(request).catch((error: Error) => error)
    // The check takes its time, in which the user may have answered or chosen another mode.
    const mode = await this.#findMode(request.sessionID)
    if (!this.#checked.has(request.id)) return true
    if (mode !== 'safety') {
      this.#checked.delete(request.id)
      return mode === 'auto' && this.#allow(request)
    }
    if (verdict instanceof Error) notices.publish('morvalen:routing.safety-skipped', { error: verdict.message })
    else if (verdict.isHarmless) return this.#allow(request)
    else notices.publish('morvalen:routing.permission-held', { permissionId: request.id, score: verdict.score, kind: verdict.kind })
    return false
  }

  #tellUser({ id, sessionID, action, resources }: PermissionRequest): void {
    if (this.#told.has(id)) return
    this.#told.add(id)
    this.#services.notifier.tell('question', sessionID, {
      key: 'server.notice.permission',
      values: { action, resources: toOneLine(resources.join(', ')) },
    })
  }

  /** Answers false when the request still waits. */
  async #allow({ id, sessionID }: PermissionRequest): Promise<boolean> {
    const path = `${sessionPath(sessionID)}/permission/${encodeURIComponent(id)}/reply`
    const reply = { method: 'POST', headers: { 'content-type': 'application/json' }, body: JSON.stringify({ decision: 'once' }) }
    const response = await this.#services.openCode
      .request(path, { ...reply, signal: AbortSignal.timeout(answerTime) })
      .catch((error) => this.#services.log.warn('permissions', 'A permission request could not be allowed', error))
    // 404: a window was faster.
    return response?.ok === true || response?.status === 404
  }

  /** The session's own mode, else that of the nearest session that it works for. */
  async #findMode(sessionID: string): Promise<PermissionMode> {
    const visited = new Set<string>()
    for (let id: string | null = sessionID; id && !visited.has(id); id = await this.#services.activity.parentOf(id)) {
      const mode = this.#book.modeOf(this.#services.openCode.spaceOf(id) ?? '', id)
      if (mode || !this.#book.isAnythingAutomatic) return mode ?? 'ask'
      visited.add(id)
    }
    return 'ask'
  }
}
