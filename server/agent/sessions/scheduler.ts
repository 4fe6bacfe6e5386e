import type { SessionInboxInfo, SessionInboxItem, SessionInboxMovePayload, SessionStructuredError } from '@opencode/client'
import { ascendingId } from '../ids'
import { RunFailure, type RunInput } from '../kernel'
import { commandOf, isCommand, knownItem } from './inbox-items'
import { commitRevert } from './revert'
import type { StoredSession } from './stored-session'
import { titleOf } from './title'

type StopReason = 'user' | 'shutdown'

/** From the moment a session wakes until nothing is left for it to do. */
export class Execution {
  readonly #controller = new AbortController()
  readonly signal = this.#controller.signal
  readonly backgroundListeners = new Set<() => void>()
  done: Promise<void> = Promise.resolve()
  stopReason: StopReason | null = null

  stop(reason: StopReason): void {
    this.stopReason ??= reason
    this.#controller.abort(new DOMException('The run was interrupted', 'AbortError'))
  }
}

/** What the scheduler leaves to others. */
export type Work = {
  /** Plays one turn to its end. */
  turn(session: StoredSession, input: RunInput, execution: Execution): Promise<void>
  compact(session: StoredSession, reason: 'auto' | 'manual', inputID: string | undefined, signal: AbortSignal): Promise<void>
  /** Closes what a stopped or failed run left open. */
  closeOpen(session: StoredSession, error: SessionStructuredError): Promise<void>
}

/**
 * Delivers what lies in the inboxes. A session plays one turn at a time; what is sent meanwhile steers the running turn or
 * waits for the next one. After an interrupt or a failure the rest stays where it is until the session is woken again.
 */
export class Scheduler {
  #executions = new Map<string, Execution>()
  /** Items that begin a turn. All others are only read along with one. */
  #waking = new Set<string>()
  /** What goes on after a move, by its inbox id. */
  #moves = new Map<string, () => void>()

  constructor(private readonly work: Work) {}

  active(): string[] {
    return [...this.#executions.keys()]
  }

  isBusy(sessionID: string): boolean {
    return this.#executions.has(sessionID)
  }

  /** Keeps an item, and only then begins with it: what could not be written must not run, since its sender will send it again. */
  async admit(session: StoredSession, item: SessionInboxItem, options: { id?: string; resume?: boolean } = {}): Promise<SessionInboxInfo> {
    const { id = ascendingId('msg'), resume = true } = options
    const admitted = this.enqueue(session, item, { id, resume: false })
    const failure = await session.flushed().then(
      () => null,
      (error: Error) => error,
    )
    if (failure) this.cancel(session, id)
    // What a running turn has taken meanwhile can no longer be refused.
    if (!knownItem(session, id, item)) throw failure ?? new Error('The same prompt has failed in another request')
    return resume ? this.enqueue(session, item, { id }) : admitted
  }

  /** The same id a second time answers the first item again, so that a repeated request does no harm. */
  enqueue(session: StoredSession, item: SessionInboxItem, options: { id?: string; resume?: boolean } = {}): SessionInboxInfo {
    const { id = ascendingId('msg'), resume = true } = options
    const known = knownItem(session, id, item)
    if (!known) {
      if (item.type === 'user') commitRevert(session)
      session.emit('session.inbox.enqueued', { inboxID: id, item })
    }
    const waiting = session.state.inbox.find((entry) => entry.id === id)
    if (waiting && resume) {
      this.#waking.add(id)
      this.wake(session)
    }
    const admitted = waiting ?? known
    if (!admitted) throw new Error('The item did not reach the inbox')
    return admitted
  }

  /** Does nothing to an item that was delivered or cancelled before. */
  cancel(session: StoredSession, inboxID: string): void {
    if (!session.state.inbox.some((item) => item.id === inboxID)) return
    this.#waking.delete(inboxID)
    session.emit('session.inbox.cancelled', { inboxID })
  }

  wake(session: StoredSession): void {
    if (this.#executions.has(session.id) || !this.#hasCall(session)) return
    const execution = new Execution()
    this.#executions.set(session.id, execution)
    execution.done = this.#execute(session, execution)
  }

  /** Resolves when the session is idle. */
  async wait(sessionID: string, signal?: AbortSignal): Promise<void> {
    let execution = this.#executions.get(sessionID)
    while (execution) {
      await abortable(execution.done, signal)
      execution = this.#executions.get(sessionID)
    }
  }

  /** Moves the session at once when it is idle, else between two steps. Resolves when its record shows the new place. */
  async move(session: StoredSession, target: SessionInboxMovePayload, delivery: 'steer' | 'queue'): Promise<void> {
    const { id } = this.enqueue(session, { type: 'move', payload: target, delivery }, { resume: false })
    if (!this.isBusy(session.id)) return this.#moveNow(session)
    await new Promise<void>((resolve) => this.#moves.set(id, resolve))
  }

  /**
   * Resolves when the run has stopped, and tells whether there was one. `resume`: what was sent to steer it, and what controls the
   * session, goes on.
   */
  async interrupt(session: StoredSession, options: { resume?: boolean; reason?: StopReason } = {}): Promise<boolean> {
    const execution = this.#executions.get(session.id)
    if (!execution) return false
    const waking = new Set(this.#waking)
    this.#park(session)
    execution.stop(options.reason ?? 'user')
    await execution.done
    if (options.resume) {
      for (const { id, type, delivery } of session.state.inbox) {
        // A note that only goes along with a prompt begins no turn of its own.
        if (delivery === 'steer' && (type !== 'synthetic' || waking.has(id))) this.#waking.add(id)
      }
      this.wake(session)
    }
    return true
  }

  background(sessionID: string): void {
    for (const listener of this.#executions.get(sessionID)?.backgroundListeners ?? []) listener()
  }

  /** Between two steps: carries out waiting moves and compactions and delivers what was sent to steer. */
  async takeSteering(session: StoredSession, execution: Execution): Promise<RunInput[]> {
    const taken: RunInput[] = []
    for (;;) {
      execution.signal.throwIfAborted()
      const item = session.state.inbox.find((entry) => entry.delivery === 'steer')
      // A command begins a turn of its own.
      if (!item || isCommand(item)) return taken
      const input = await this.#deliver(session, item, execution)
      if (input) taken.push(input)
    }
  }

  /** Something that an idle session wakes for. */
  #hasCall(session: StoredSession): boolean {
    return session.state.inbox.some((item) => this.#waking.has(item.id))
  }

  async #execute(session: StoredSession, execution: Execution): Promise<void> {
    session.emit('session.execution.started', {})
    let failure: SessionStructuredError | null = null
    // An interrupt leaves this loop by a rejection as well.
    try {
      for (let input; (input = await this.#nextTurn(session, execution));) {
        await this.work.turn(session, input, execution)
      }
    } catch (error) {
      failure = execution.stopReason ? aborted : describeFailure(error)
      if (!execution.stopReason) this.#park(session)
      await this.work.closeOpen(session, failure).catch(() => {})
    }
    this.#moveNow(session)
    this.#executions.delete(session.id)
    if (execution.stopReason) session.emit('session.execution.interrupted', { reason: execution.stopReason })
    else if (failure) session.emit('session.execution.failed', { error: failure })
    else session.emit('session.execution.succeeded', {})
    this.wake(session)
  }

  /** What waits now is not forgotten, but only goes on together with something new. */
  #park(session: StoredSession): void {
    for (const item of session.state.inbox) this.#waking.delete(item.id)
  }

  /** Delivers up to the next item that begins a turn. Null: nothing is left to do. */
  async #nextTurn(session: StoredSession, execution: Execution): Promise<RunInput | null> {
    for (;;) {
      execution.signal.throwIfAborted()
      const item = this.#nextItem(session)
      if (!item) return null
      const begins = this.#beginsTurn(session, item)
      const input = await this.#deliver(session, item, execution)
      if (input && begins) return input
    }
  }

  /** What steers comes before what queues. Notes that nobody has to act on stay until there is something else to do. */
  #nextItem(session: StoredSession): SessionInboxInfo | null {
    const { inbox } = session.state
    if (!inbox.some((item) => item.type !== 'synthetic' || this.#waking.has(item.id))) return null
    return inbox.find((item) => item.delivery === 'steer') ?? inbox[0] ?? null
  }

  /** Of several prompts that came to steer, the last one is answered; the others are read along with it. */
  #beginsTurn({ state }: StoredSession, item: SessionInboxInfo): boolean {
    if (this.#waking.has(item.id)) return true
    if (item.type !== 'user') return false
    const later = state.inbox.slice(state.inbox.indexOf(item) + 1)
    return item.delivery === 'queue' || isCommand(item) || !later.some((entry) => entry.delivery === 'steer' && entry.type === 'user')
  }

  async #deliver(session: StoredSession, item: SessionInboxInfo, execution: Execution): Promise<RunInput | null> {
    this.#waking.delete(item.id)
    if (item.type === 'move') {
      this.#moveNow(session)
      return null
    }
    session.emit('session.inbox.delivered', { inboxID: item.id })
    switch (item.type) {
      case 'compaction':
        await this.work.compact(session, 'manual', item.id, execution.signal)
        return null
      case 'user':
        giveTitle(session, item)
        return {
          ...emptyInput,
          ...item.payload,
          messageID: item.id,
          source: 'user',
          metadata: item.payload.metadata ?? {},
          ...(isCommand(item) && { command: commandOf(item.payload.metadata) }),
        }
      case 'synthetic':
        return { ...emptyInput, messageID: item.id, source: 'synthetic', text: item.payload.text, metadata: item.payload.metadata ?? {} }
    }
  }

  /** A move needs no model, so none waits longer than the step it arrived in. */
  #moveNow(session: StoredSession): void {
    for (const item of session.state.inbox) {
      if (item.type !== 'move') continue
      session.emit('session.inbox.delivered', { inboxID: item.id })
      session.emit('session.moved', item.payload)
      this.#moves.get(item.id)?.()
      this.#moves.delete(item.id)
    }
  }
}

const aborted: SessionStructuredError = { type: 'aborted', message: 'aborted' }
const emptyInput = { files: [], agents: [], skills: [] }

function describeFailure(error: unknown): SessionStructuredError {
  if (error instanceof RunFailure) return error.error
  return { type: 'unknown', message: error instanceof Error ? error.message : String(error) }
}

function giveTitle(session: StoredSession, item: SessionInboxInfo & { type: 'user' }): void {
  if (session.info.title) return
  const title = titleOf(item.payload.text) ?? item.payload.files?.find((file) => file.name)?.name
  if (title) session.emit('session.renamed', { title })
}

function abortable<Result>(promise: Promise<Result>, signal: AbortSignal | undefined): Promise<Result> {
  if (!signal) return promise
  return new Promise((resolve, reject) => {
    const giveUp = () => reject(signal.reason)
    if (signal.aborted) return giveUp()
    signal.addEventListener('abort', giveUp, { once: true })
    promise.then(resolve, reject).finally(() => signal.removeEventListener('abort', giveUp))
  })
}
