/*
 * Settles whether an agent may act. `ask` lets the asker's rules and the saved approvals decide
 * through `effect`; where they leave the matter open, it enters a request in an in-memory map,
 * announces it on the hub and waits. `reply` or the abort signal ends that wait, and either way
 * `#close` removes the entry and announces the reply. An 'always' reply adds approvals to the JSON
 * file, which later calls of `effect` read, so one answer can settle other open requests too.
 */
import type { LocationRef, PermissionReply, PermissionRequest, PermissionRule, PermissionSavedInfo } from '@opencode/client'
import { z } from 'zod'
import { JsonFile } from '../../storage/json-file'
import type { EventHub } from '../events/event-hub'
import { ApiError } from '../http/errors'
import { ascendingId } from '../ids'
import type { PermissionAsk, PermissionOutcome } from '../kernel'
import { effectOf } from './rules'

/** Who asks, and by which rules. */
export type Asker = { sessionID: string; projectID: string; location: LocationRef; rules: PermissionRule[] }
/**
 * `settle` hands the outcome to whoever waits; a request opened without a callback gets one that
 * does nothing.
 */
type Pending = { asker: Asker; request: PermissionRequest & { message?: string }; settle(outcome: PermissionOutcome): void }

const savedList = z.array(
  z.object({
    id: z.string(),
    projectID: z.string(),
    action: z.string(),
    resource: z.string(),
    // Permissions from before 2.3.0 don't tell when they were given.
    time: z.object({ created: z.number(), updated: z.number() }).default({ created: 0, updated: 0 }),
  }),
)

/** Decides what an agent may do: by its rules, by what the user has approved for good, or by asking. */
export class PermissionDesk {
  /**
   * Open requests by id, in the order they were opened, which is also the order of the lists given
   * out. Entries leave only through `#close`.
   */
  #pending = new Map<string, Pending>()

  private constructor(
    private readonly file: JsonFile<PermissionSavedInfo[]>,
    private readonly hub: EventHub,
  ) {}

  static async open(path: string, hub: EventHub): Promise<PermissionDesk> {
    return new PermissionDesk(await JsonFile.open(path, [], (raw) => savedList.parse(raw)), hub)
  }

  effect(asker: Asker, action: string, resources: string[]) {
    const effect = effectOf(asker.rules, action, resources)
    if (effect !== 'ask') return effect
    // What the user approved stands in for a question, never for a refusal of the rules.
    const approved = this.file.value
      .filter((saved) => saved.projectID === asker.projectID)
      .map((saved): PermissionRule => ({ action: saved.action, resource: saved.resource, effect: 'allow' }))
    // Approvals have to cover only what the rules left open. If the rules allow 'ls' and ask about
    // 'rm x', an approval of 'rm *' is enough; tested against both, 'ls' would fit no approval and
    // bring back 'ask'. Without resources this list is empty, and `effectOf` then tests '*'
    // against the approvals.
    const open = resources.filter((resource) => effectOf(asker.rules, action, [resource]) === 'ask')
    return approved.length > 0 && effectOf(approved, action, open) === 'allow' ? 'allow' : 'ask'
  }

  /** Rejects with the signal's reason when the run ends before the user has answered. */
  async ask(asker: Asker, ask: PermissionAsk, signal: AbortSignal): Promise<PermissionOutcome> {
    // A signal that has already aborted fires no further event, so the listener below would never
    // run and the request would stay open.
    signal.throwIfAborted()
    const effect = this.effect(asker, ask.action, ask.resources)
    if (effect === 'allow') return { allowed: true, reply: 'rule' }
    if (effect === 'deny') return { allowed: false, reply: 'rule' }
    const { source, ...rest } = ask
    return new Promise((resolve, reject) => {
      const request = { ...rest, ...(source && { source: { type: 'tool' as const, messageID: source.messageID, id: source.callID } }) }
      const id = this.open(asker, request, (outcome) => {
        // One signal can serve many requests; without this each answered one would leave its
        // listener behind.
        signal.removeEventListener('abort', giveUp)
        resolve(outcome)
      })
      const giveUp = () => {
        reject(signal.reason)
        // `#close` does not call `settle`, so this only takes the request off the list and tells
        // listeners that it is over.
        this.#close(id, 'reject')
      }
      signal.addEventListener('abort', giveUp, { once: true })
    })
  }

  /** Puts a request before the user. Answers its id. */
  open(
    asker: Asker,
    request: Omit<PermissionRequest, 'id' | 'sessionID'> & { id?: string; message?: string },
    settle: Pending['settle'] = () => {},
  ): string {
    const id = this.newId(request.id)
    const complete = { ...request, id, sessionID: asker.sessionID }
    // Entered before the event goes out, so that whoever reacts to the event already finds the
    // request.
    this.#pending.set(id, { asker, request: complete, settle })
    this.hub.send('permission.asked', complete, asker.location)
    return id
  }

  newId(wished?: string): string {
    return wished ?? ascendingId('per')
  }

  async reply(sessionID: string, requestID: string, reply: PermissionReply, message?: string): Promise<void> {
    const { asker, request, settle } = this.#find(sessionID, requestID)
    // Closed before the first await: a second reply to the same request finds nothing and fails
    // instead of settling it twice.
    this.#close(requestID, reply)
    if (reply === 'reject') return settle({ allowed: false, reply, ...(message && { message }) })
    // The asker goes on only after the approval has been saved.
    if (reply === 'always') await this.#save(asker.projectID, request)
    settle({ allowed: true, reply })
    // Runs after the save, because `effect` reads the approvals from the file's value.
    if (reply === 'always') this.#settleApproved()
  }

  ofSession(sessionID: string): PermissionRequest[] {
    return this.#requests((pending) => pending.asker.sessionID === sessionID)
  }

  ofDirectory(directory: string): PermissionRequest[] {
    return this.#requests((pending) => pending.asker.location.directory === directory)
  }

  saved(projectID?: string): PermissionSavedInfo[] {
    return this.file.value.filter((saved) => projectID === undefined || saved.projectID === projectID)
  }

  /**
   * Affects later decisions only; an unknown id leaves the list as it was.
   */
  async removeSaved(id: string): Promise<void> {
    this.file.value = this.file.value.filter((saved) => saved.id !== id)
    await this.file.save()
  }

  #requests(wanted: (pending: Pending) => boolean): PermissionRequest[] {
    return [...this.#pending.values()].filter(wanted).map((pending) => pending.request)
  }

  /**
   * A request of another session gets the same error as one that does not exist.
   */
  #find(sessionID: string, requestID: string): Pending {
    const pending = this.#pending.get(requestID)
    if (pending?.asker.sessionID === sessionID) return pending
    throw new ApiError('PermissionNotFoundError', `There is no open permission request ${requestID}`, { requestID })
  }

  /**
   * Leaves `settle` to the caller. An id that is no longer open is passed over without an event.
   */
  #close(requestID: string, reply: PermissionReply): void {
    const pending = this.#pending.get(requestID)
    if (!pending) return
    this.#pending.delete(requestID)
    this.hub.send('permission.replied', { sessionID: pending.asker.sessionID, requestID, reply }, pending.asker.location)
  }

  async #save(projectID: string, request: PermissionRequest): Promise<void> {
    const isKnown = (resource: string) =>
      this.file.value.some((saved) => saved.projectID === projectID && saved.action === request.action && saved.resource === resource)
    const now = Date.now()
    // With `save` of ['git *', 'ls'] and 'ls' already stored for this project and action, only
    // 'git *' is added. Without `save` nothing is stored.
    const added = (request.save ?? [])
      .filter((resource) => !isKnown(resource))
      .map((resource) => ({ id: ascendingId('psv'), projectID, action: request.action, resource, time: { created: now, updated: now } }))
    if (added.length === 0) return
    this.file.value = [...this.file.value, ...added]
    await this.file.save()
  }

  /** A lasting approval also answers the open requests that it covers. */
  #settleApproved(): void {
    // A Map may lose entries while it is walked through. Each request is judged by its own asker's
    // rules and project, so those of other sessions in the project are answered as well.
    for (const [id, { asker, request, settle }] of this.#pending) {
      if (this.effect(asker, request.action, request.resources) !== 'allow') continue
      this.#close(id, 'always')
      settle({ allowed: true, reply: 'always' })
    }
  }
}
