import { join } from 'node:path'
import { z } from 'zod'
import { type QueueChange, queueItem, type QueueItem, type QueueSnapshot, type ServerQueueSession } from '../../src/contract/message-queue'
import { oneAtATime } from '../../src/lib/in-turn'
import { HttpFailure } from '../http/failure'
import type { NoticeHub } from '../opencode/stream/message-stream'
import { scopeOf } from '../permissions/mode-book'
import { JsonFile } from '../storage/json-file'

const storedItem = queueItem.extend({
  /** The ids of the item in the transcript, the prompt's last. Noted before the first attempt, so that no later one sends it twice. */
  messageIds: z.array(z.string()).optional(),
  /** The newest prompt of the session before a command that was sent; empty when there was none. Where it is missing, only the user can tell. */
  promptBefore: z.string().optional(),
  /** OpenCode did not have that command a moment later. What is written from then on is the user's, unless it names the command. */
  isLate: z.boolean().optional(),
})
export type StoredItem = z.output<typeof storedItem>

const storedQueue = z.object({
  directory: z.string(),
  items: z.array(storedItem),
  /** The queue goes on after the next turn of its session. */
  isResting: z.boolean().optional(),
})
export type StoredQueue = z.output<typeof storedQueue>

const storedBook = z.object({
  revision: z.number(),
  queues: z.array(z.tuple([z.string(), storedQueue])),
  /** The newest last, each with the items that came or went by it. */
  requests: z.array(z.object({ id: z.string(), itemIds: z.array(z.string()) })).default([]),
})

/** This many requests are recognised when they come again. */
const rememberedRequests = 500

type ChangeOptions = {
  /** What goes is in the transcript by now, as this message. */
  promptId?: string
  /** Why what goes was given up. */
  failure?: string
  /** The change has happened elsewhere, so it holds here whether or not it can be written. */
  isFact?: boolean
  /** A change that names the same one as an earlier change does nothing. */
  requestId?: string
}

type SessionQueue = { directory: string; items: QueueItem[]; isResting?: boolean }

/** What the other rooms know of the queues. */
export type MessageQueues = {
  /** The sessions in which something waits. */
  sessionIds(): string[]
  queueOf(sessionId: string): SessionQueue
  /** One change after the other. It counts once it is on disk, and is refused when it can't be written. */
  change(sessionId: string, update: (queue: SessionQueue) => SessionQueue): Promise<QueueChange>
  /** Called for each message that has left its queue, however it did. Answers how to stop. */
  onLeft(listener: (left: LeftItem) => void): () => void
}

/** `promptId`: of the message that it has become in the transcript; null when it was taken out or dropped, or given up for `failure`. */
export type LeftItem = { sessionId: string; item: QueueItem; promptId: string | null; failure?: string }

/** The queues of all sessions. A change counts once it is on disk. */
export class QueueBook implements MessageQueues {
  /** By session: the item that is being delivered. */
  readonly sending = new Map<string, string>()
  readonly held = new Set<string>()
  /** Items whose agent, or the provider of whose model, is no longer there. */
  readonly withoutReceiver = new Map<string, 'agent' | 'provider'>()
  /** Items whose command has failed by itself. */
  readonly failedCommands = new Set<string>()
  /** Called with the session whenever something new waits in its queue. */
  onAdded = (_sessionId: string): void => {}
  readonly #leftListeners = new Set<(left: LeftItem) => void>()
  #queues: ReadonlyMap<string, StoredQueue>
  #revision: number
  readonly #inTurn = oneAtATime()

  private constructor(
    private readonly file: JsonFile<z.output<typeof storedBook>>,
    private readonly notices: NoticeHub,
  ) {
    this.#queues = new Map(file.value.queues)
    // Holds and deliveries count, too, but are never written. The clock is ahead of all that were given out.
    this.#revision = Math.max(file.value.revision + 1, Date.now())
  }

  static async open(dataDirectory: string, notices: NoticeHub): Promise<QueueBook> {
    const empty = { revision: 0, queues: [], requests: [] }
    return new QueueBook(await JsonFile.open(join(dataDirectory, 'message-queues.json'), empty, (raw) => storedBook.parse(raw)), notices)
  }

  sessionIds(): string[] {
    return [...this.#queues.keys()]
  }

  queueOf(sessionId: string): StoredQueue {
    return this.#queues.get(sessionId) ?? { directory: '', items: [] }
  }

  /** All queues, also those of isolated spaces: a window takes what is left out for empty. */
  snapshot(): QueueSnapshot {
    return { revision: this.#revision, sessions: [...new Set([...this.#queues.keys(), ...this.held])].map((id) => this.#view(id)) }
  }

  #view(sessionId: string, { directory, items, isResting } = this.queueOf(sessionId)): ServerQueueSession {
    const sendingId = items.find(({ id }) => id === this.sending.get(sessionId))?.id ?? null
    const firstId = items[0]?.id ?? ''
    const turn = this.failedCommands.has(firstId) ? 'command' : 'turn'
    const hindrance = isResting ? turn : this.withoutReceiver.get(firstId)
    const waitsFor = this.isUnconfirmed(sessionId) ? 'unconfirmed' : hindrance
    return { sessionId, directory, items: items.map(withoutMessageIds), sendingId, held: this.held.has(sessionId), waitsFor }
  }

  /** Its first item is a command of which nobody knows whether OpenCode has it. Only the user can say how to go on. */
  isUnconfirmed(sessionId: string): boolean {
    const [first] = this.queueOf(sessionId).items
    return first?.isCommandSent === true && this.sending.get(sessionId) !== first.id
  }

  /** Tells the windows how the session's queue stands now. */
  announce(sessionId: string, queue?: StoredQueue): QueueChange {
    this.#revision += 1
    const change = { session: this.#view(sessionId, queue), revision: this.#revision }
    const spaceId = scopeOf(change.session.directory)
    this.notices.publish('morvalen:message-queue.updated', { ...change, ...(spaceId && { spaceId }) })
    return change
  }

  /** One change after the other. `update` may refuse by throwing; when the disk does, all stays as it was. */
  change(
    sessionId: string,
    update: (queue: StoredQueue) => StoredQueue,
    { isFact, requestId, promptId, failure }: ChangeOptions = {},
  ): Promise<QueueChange> {
    return this.#inTurn(async () => {
      const before = this.file.value
      const held = this.queueOf(sessionId)
      if (before.requests.some(({ id }) => id === requestId)) return this.announce(sessionId)
      const queue = update(held)
      if (queue === held && !requestId) return this.announce(sessionId)
      const queues = new Map(this.#queues)
      if (queue.items.length > 0) queues.set(sessionId, queue)
      else queues.delete(sessionId)
      const request = requestId ? [{ id: requestId, itemIds: differingIds(held, queue) }] : []
      const requests = [...before.requests, ...request].slice(-rememberedRequests)
      this.file.value = { revision: this.#revision + 1, queues: [...queues], requests }
      await this.file.save().catch((error: NodeJS.ErrnoException) => {
        if (isFact) return
        this.file.value = before
        const isFull = error.code === 'ENOSPC' || error.code === 'EDQUOT'
        const reason = isFull ? 'The disk of the server is full.' : 'The server cannot write its data.'
        throw new HttpFailure(507, `${reason} The queue stays as it was.`)
      })
      this.#queues = queues
      const change = this.announce(sessionId, queue)
      this.#tell(sessionId, held, queue, { promptId: promptId ?? null, failure })
      return change
    })
  }

  onLeft(listener: (left: LeftItem) => void): () => void {
    this.#leftListeners.add(listener)
    return () => void this.#leftListeners.delete(listener)
  }

  #tell(sessionId: string, before: StoredQueue, after: StoredQueue, end: Pick<LeftItem, 'promptId' | 'failure'>): void {
    const isIn = ({ items }: StoredQueue, { id }: StoredItem) => items.some((item) => item.id === id)
    if (after.items.some((item) => !isIn(before, item))) this.onAdded(sessionId)
    for (const item of before.items.filter((one) => !isIn(after, one))) {
      for (const listener of this.#leftListeners) listener({ sessionId, item: withoutMessageIds(item), ...end })
    }
  }

  /** The items that came or went by a request. If it is still on its way, it will do nothing. */
  async settle(sessionId: string, requestId: string): Promise<string[]> {
    await this.change(sessionId, (queue) => queue, { requestId, isFact: true })
    return this.itemsOfRequest(requestId)
  }

  itemsOfRequest(requestId: string): string[] {
    return this.file.value.requests.find(({ id }) => id === requestId)?.itemIds ?? []
  }
}

function differingIds(one: StoredQueue, other: StoredQueue): string[] {
  const ids = [...one.items, ...other.items].map(({ id }) => id)
  return ids.filter((id) => ids.indexOf(id) === ids.lastIndexOf(id))
}

export function withoutMessageIds({
  messageIds: _ids,
  promptBefore: _before,
  isLate: _isLate,
  ...item
}: StoredItem): z.output<typeof queueItem> {
  return item
}

export function withoutItems(queue: StoredQueue, isGone: (item: StoredItem) => boolean): StoredQueue {
  return queue.items.some(isGone) ? { ...queue, items: queue.items.filter((item) => !isGone(item)) } : queue
}
