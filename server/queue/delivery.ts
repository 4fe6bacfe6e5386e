import { existsSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import type { LocationRef, SessionInfo } from '@opencode/client'
import { serverTexts } from '../../src/contract/server-texts'
import { normalizePath, toFileUrl } from '../../src/lib/paths'
import { wasCutOff } from '../opencode/sessions/cut-off'
import { readMessagesSince } from '../opencode/sessions/read-turns'
import { readIfKnown, sessionPath } from '../opencode/ask-opencode'
import { OpenCodeDownError } from '../opencode/link/down-error'
import type { OpenCodeEvent } from '../opencode/link/open-code-link'
import { MissingAgentError, MissingProviderError } from '../opencode/sessions/receivers'
import type { Services } from '../services'
import { isForgotten } from '../sessions/forgotten'
import { goalOf } from '../sessions/session-book'
import { type QueueBook, type StoredItem, type StoredQueue, withoutItems } from './queue-book'
import { createMessageIds, FailedCommandError, findLostCommand, hasArrived, sendItem } from './send-item'

/** In milliseconds: a user who stops a run gets a moment to take back what waits, too. */
const pauseAfterAbort = 2_000
/** When OpenCode does not tell that a delivered message began a run, the next one waits no longer than this. */
const longestWaitForRun = 10_000
const firstRetry = 2_000
const longestRetry = 60_000
/** Nobody may ever look into the session of a scheduled task, which would not run again while its prompt waits there. */
const longestTaskRefusal = 5 * 60_000
/** OpenCode may be another one for a while, as when its program was changed. A session that it has not known for this long was deleted unheard. */
const longestUnknown = 28 * 24 * 60 * 60_000

/** While messages are taken back, the next one would delete them for good: the queue waits until they are restored or replaced. */
const revertEnds = ['session.revert.cleared', 'session.revert.committed']
/** An interruption may be that of the archiving or the stop that let the queue rest. */
const restEnds = ['session.execution.started', 'session.execution.succeeded', 'session.execution.failed']
const runEnds = ['session.execution.succeeded', 'session.execution.failed', 'session.execution.interrupted']

type Pause = { timer: ReturnType<typeof setTimeout>; endsWithRun: boolean }

/** Sends the first message of a queue whenever its session has nothing to do. */
export class Delivery {
  readonly #pauses = new Map<string, Pause>()
  /** By session: how often its first item has failed, and since when although OpenCode answers. */
  readonly #failures = new Map<string, { itemId: string | undefined; count: number; since: number }>()
  /** By session: whether something happened while it was being looked at. */
  readonly #attempts = new Map<string, { isOutdated: boolean }>()
  /** Sessions whose last turn was heard of. An outage may have cut off that of any other: it is looked at before a message goes out. */
  readonly #followed = new Set<string>()

  constructor(
    private readonly services: Services,
    private readonly book: QueueBook,
  ) {
    services.openCode.onEvent((event) => this.#hear(event))
    services.openCode.onGap(() => {
      // What could not be delivered, for want of a key for instance, may be taken now.
      for (const sessionId of this.#failures.keys()) if (!this.#pauses.get(sessionId)?.endsWithRun) this.#endPause(sessionId)
      this.#meetAgain()
    })
    book.onAdded = (sessionId) => this.#considerSoon(sessionId)
    book.onLeft(({ sessionId, item, promptId }) => {
      if (promptId !== null || this.#failures.get(sessionId)?.itemId !== item.id) return
      // The next one has nothing to do with its failures.
      this.#failures.delete(sessionId)
      this.#endPause(sessionId)
      this.#considerSoon(sessionId)
    })
    services.sessions.onRestored((sessionId) => void this.#setResting(sessionId, true))
    services.notifier.keepQuietWhile((id, hasFailed) => {
      const goesOn = !book.held.has(id) && !book.isUnconfirmed(id) && !(hasFailed && this.#restsAfterFailure(id))
      return goesOn && this.#findNext(id) !== undefined
    })
    const forgotten = book.sessionIds().filter((id) => book.queueOf(id).items.every(({ createdAt }) => isForgotten(createdAt)))
    void Promise.all(forgotten.map((id) => this.#setResting(id, true))).finally(() => this.#meetAgain())
  }

  /** Nobody has heard what OpenCode did until now. */
  #meetAgain(): void {
    this.#followed.clear()
    this.#considerAll()
    this.#dropDeleted()
  }

  #hear({ type, data }: OpenCodeEvent): void {
    const sessionId = String(data.sessionID)
    if (restEnds.includes(type)) {
      this.#followed.add(sessionId)
      void this.#setResting(sessionId, type === 'session.execution.failed' && this.#restsAfterFailure(sessionId))
    }
    if (runEnds.includes(type)) {
      if (this.#pauses.get(sessionId)?.endsWithRun) this.#endPause(sessionId)
      if (data.reason === 'user') this.pause(sessionId, pauseAfterAbort)
      if (data.reason === 'shutdown') this.#followed.delete(sessionId)
      // The session may be that of a subagent that some other session waited for.
      this.#considerAll()
    } else if (revertEnds.includes(type)) this.#considerSoon(sessionId)
    else if (type === 'server.connected') this.#meetAgain()
    else if (type === 'session.moved') void this.#moveAlong(sessionId, (data.location as LocationRef).directory)
    else if (type === 'session.deleted') void this.#forget(sessionId).then(() => this.#considerAll())
  }

  /** What was written for an answer that was cut off by the archive waits until the user has let the session work again. */
  async #setResting(sessionId: string, isResting: boolean): Promise<void> {
    if (this.book.queueOf(sessionId).items.length === 0) return
    const update = (queue: StoredQueue) => ((queue.isResting ?? false) === isResting ? queue : { ...queue, isResting })
    await this.book.change(sessionId, update, { isFact: true })
    if (!isResting) this.consider(sessionId)
  }

  /** It waits until the user has let the session work in the new folder, and names the files of that one, where they are there, too. */
  async #moveAlong(sessionId: string, directory: string): Promise<void> {
    if (this.book.queueOf(sessionId).items.length === 0) return
    const update = (queue: StoredQueue): StoredQueue => {
      const follow = (file: StoredItem['attachments'][number]) => {
        const url = findInFolder(file.url, queue.directory, directory)
        return url === file.url ? file : { ...file, url, serverPath: normalizePath(fileURLToPath(url)) }
      }
      const items = queue.items.map((item) => ({ ...item, attachments: item.attachments.map(follow) }))
      return { ...queue, directory, items, isResting: true }
    }
    await this.book.change(sessionId, update, { isFact: true })
  }

  /** The item that is being delivered may be the one whose run has just ended. */
  #findNext(sessionId: string): StoredItem | undefined {
    return this.book.queueOf(sessionId).items.find(({ id }) => id !== this.book.sending.get(sessionId))
  }

  /** What was to follow an answer that failed would fail like it, as at the limit of an account, or build on what was never done. */
  #restsAfterFailure(sessionId: string): boolean {
    const next = this.#findNext(sessionId)
    // Nobody may ever look into the session of a scheduled task, and a goal is worked at again after a failure.
    return next !== undefined && !next.scheduledTask && goalOf(this.services.sessions.metadata(sessionId))?.status !== 'active'
  }

  #considerAll(): void {
    for (const sessionId of this.book.sessionIds()) this.consider(sessionId)
  }

  /** Nothing is delivered for this long. */
  pause(sessionId: string, milliseconds: number, endsWithRun = false): void {
    this.#endPause(sessionId)
    const timer = setTimeout(() => {
      this.#endPause(sessionId)
      this.consider(sessionId)
    }, milliseconds).unref()
    this.#pauses.set(sessionId, { timer, endsWithRun })
  }

  #endPause(sessionId: string): void {
    clearTimeout(this.#pauses.get(sessionId)?.timer)
    this.#pauses.delete(sessionId)
  }

  /** A prompt that the user sent just before may still be on its way: it comes first. */
  #considerSoon(sessionId: string): void {
    if (!this.#pauses.has(sessionId)) this.pause(sessionId, 300)
  }

  consider(sessionId: string): void {
    const running = this.#attempts.get(sessionId)
    if (running) running.isOutdated = true
    if (running || !this.#isDue(sessionId)) return
    const attempt = { isOutdated: false }
    this.#attempts.set(sessionId, attempt)
    void this.#deliver(sessionId)
      // Two failures with a long turn between them are no refusal that lasts.
      .then(() => this.#failures.delete(sessionId))
      .catch((error) => this.#tryLater(sessionId, error))
      .finally(() => {
        this.#attempts.delete(sessionId)
        if (attempt.isOutdated) this.consider(sessionId)
      })
  }

  #isDue(sessionId: string): boolean {
    // Nobody sees what an archived session does.
    const isArchived = this.services.sessions.archivedAt(sessionId) !== null
    const { items, isResting, directory } = this.book.queueOf(sessionId)
    const isWaiting = isArchived || isResting || this.#pauses.has(sessionId) || this.book.held.has(sessionId)
    return !isWaiting && items.length > 0 && this.services.openCode.state(directory).ready
  }

  #tryLater(sessionId: string, error: unknown): void {
    const [item] = this.book.queueOf(sessionId).items
    const held = this.#failures.get(sessionId)
    const { count, since } = held && held.itemId === item?.id ? held : { count: 0, since: Date.now() }
    if (count === 0) this.services.log.warn('queue', 'A queued message could not be delivered and stays in its queue', error)
    const isAway = error instanceof OpenCodeDownError
    this.#failures.set(sessionId, { itemId: item?.id, count: count + 1, since: isAway ? Date.now() : since })
    this.pause(sessionId, Math.min(firstRetry * 2 ** count, longestRetry))
    if (item?.scheduledTask && !isAway && Date.now() - since >= longestTaskRefusal) {
      void this.#remove(sessionId, item, { failure: (error as Error).message })
    }
  }

  async #deliver(sessionId: string): Promise<void> {
    const { book, services } = this
    const session = await readIfKnown<SessionInfo>(services.openCode, sessionPath(sessionId))
    if (!session) {
      if (this.#isLongUnused(sessionId)) return this.#forget(sessionId)
      throw new Error(serverTexts['server.task.sessionUnknown'])
    }
    if (session.revert || services.sessions.isArchived(session)) return
    await this.dropArrived(sessionId)
    if (book.isUnconfirmed(sessionId)) return this.#giveUpTask(sessionId, book.queueOf(sessionId).items[0]!)
    await services.folders.whenRenewed()
    if ((await services.activity.stateOf(sessionId)) !== 'resting') return
    if (!this.#followed.has(sessionId) && this.#restsAfterFailure(sessionId)) {
      const isCutOff = session.outcome === 'failed' || (await wasCutOff(() => readMessagesSince(services.openCode, sessionId, '', 1)))
      // Meanwhile the user may have let the session work again.
      if (this.#followed.has(sessionId)) return
      this.#followed.add(sessionId)
      if (isCutOff) return this.#setResting(sessionId, true)
    }
    try {
      const item = await this.#claimFirst(sessionId)
      if (!item?.messageIds) return
      // Before the prompt: a short run is over before its answer is read.
      this.pause(sessionId, longestWaitForRun, true)
      const [ownId, noteCommand] = [item.messageIds.at(-1)!, (promptBefore: string) => this.#noteCommand(sessionId, item, promptBefore)]
      const sending = sendItem(services, sessionId, session.location.directory, item, item.messageIds, noteCommand)
      const promptId = await sending.catch(async (error: unknown) => {
        if (error instanceof MissingAgentError) book.withoutReceiver.set(item.id, 'agent')
        if (error instanceof MissingProviderError) book.withoutReceiver.set(item.id, 'provider')
        if (error instanceof FailedCommandError) {
          // Nobody may ever write something new in the session of a task, which would never end.
          if (item.scheduledTask) return this.#remove(sessionId, item, { failure: error.message })
          book.failedCommands.add(item.id)
          await this.#setResting(sessionId, true)
        }
        await this.#noteCommand(sessionId, item, undefined)
        // Only the answer may be lost.
        if (!(await hasArrived(services.openCode, sessionId, ownId).catch(() => false))) throw error
        return ownId
      })
      for (const troubled of [book.withoutReceiver, book.failedCommands]) troubled.delete(item.id)
      if (promptId) await this.#remove(sessionId, item, { promptId })
      // It may only be late, or OpenCode away.
      else if (promptId === null) this.pause(sessionId, firstRetry)
    } finally {
      if (book.sending.delete(sessionId)) book.announce(sessionId)
    }
  }

  /** From now on nobody can take the item, and its message ids are on disk. */
  async #claimFirst(sessionId: string): Promise<StoredItem | undefined> {
    let claimed: StoredItem | undefined
    await this.book.change(sessionId, (queue) => {
      const [first, ...rest] = queue.items
      if (!first || first.isCommandSent || !this.#isDue(sessionId)) return queue
      this.book.sending.set(sessionId, first.id)
      claimed = { messageIds: createMessageIds(first), ...first }
      return first.messageIds ? queue : { ...queue, items: [claimed, ...rest] }
    })
    return claimed
  }

  /** An earlier attempt may have succeeded without anybody learning of it. Rejects while OpenCode can't say. */
  async dropArrived(sessionId: string): Promise<void> {
    for (const item of this.book.queueOf(sessionId).items) {
      if (item.isCommandSent && this.book.sending.get(sessionId) !== item.id) {
        const promptId = await findLostCommand(this.services.openCode, sessionId, item)
        if (promptId) await this.#remove(sessionId, item, { promptId })
        else if (!item.isLate) await this.#noteDelay(sessionId, item)
        continue
      }
      for (const promptId of [item.sentAs, item.messageIds?.at(-1)]) {
        if (promptId && (await hasArrived(this.services.openCode, sessionId, promptId))) await this.#remove(sessionId, item, { promptId })
      }
    }
  }

  /** Nobody may ever look into its session. Other commands wait there until their user knows how to go on. */
  async #giveUpTask(sessionId: string, item: StoredItem): Promise<void> {
    if (item.scheduledTask) await this.#remove(sessionId, item, { failure: serverTexts['server.task.unconfirmed'] })
  }

  async #remove(sessionId: string, item: StoredItem, end: { promptId: string } | { failure: string }): Promise<void> {
    await this.book.change(sessionId, (queue) => withoutItems(queue, ({ id }) => id === item.id), { isFact: true, ...end })
  }

  /** What goes to OpenCode unnoted would go a second time after a crash. */
  async #noteCommand(sessionId: string, { id }: StoredItem, promptBefore: string | undefined): Promise<void> {
    const isCommandSent = promptBefore === undefined ? undefined : true
    const update = (queue: StoredQueue) => {
      const held = queue.items.find((item) => item.id === id)
      if (!held || held.isCommandSent === isCommandSent) return queue
      return { ...queue, items: queue.items.map((item) => (item === held ? { ...held, isCommandSent, promptBefore } : item)) }
    }
    await this.book.change(sessionId, update, { isFact: !isCommandSent })
  }

  async #noteDelay(sessionId: string, { id }: StoredItem): Promise<void> {
    const note = (item: StoredItem) => (item.id === id ? { ...item, isLate: true } : item)
    await this.book.change(sessionId, (queue) => ({ ...queue, items: queue.items.map(note) }), { isFact: true })
  }

  /** A queue that rests is never delivered, so that nobody else would find its session missing. */
  #dropDeleted(): void {
    for (const sessionId of this.book.sessionIds()) {
      if (!this.#isLongUnused(sessionId) || !this.services.openCode.state(this.book.queueOf(sessionId).directory).ready) continue
      readIfKnown(this.services.openCode, sessionPath(sessionId))
        .then((session) => (session || !this.#isLongUnused(sessionId) ? undefined : this.#forget(sessionId)))
        .catch((error: unknown) => this.services.log.warn('queue', 'Nobody could say whether a session is still there', error))
    }
  }

  #isLongUnused(sessionId: string): boolean {
    return this.book.queueOf(sessionId).items.every(({ createdAt }) => Date.now() - createdAt > longestUnknown)
  }

  async #forget(sessionId: string): Promise<void> {
    this.#failures.delete(sessionId)
    if (this.book.queueOf(sessionId).items.length === 0) return
    await this.book.change(sessionId, (queue) => withoutItems(queue, () => true), { isFact: true })
  }
}

function findInFolder(url: string, former: string, directory: string): string {
  const [from, to] = [former, directory].map((folder) => `${toFileUrl(folder)}/`) as [string, string]
  const moved = url.startsWith(from) ? to + url.slice(from.length) : url
  return moved !== url && existsSync(new URL(moved)) ? moved : url
}
