/*
 * Turns OpenCode's events into the linked work in a session's metadata, kept under
 * morvalen.linkedWork by url. An item that comes with a prompt waits from session.inbox.enqueued
 * until its delivery, and is dropped when the prompt is cancelled; one in a synthetic message is
 * noted at once. A committed revert takes entries out again. Writes go through one queue because
 * they first read what is held, while the waiting items and untouched sessions change as soon as
 * an event is followed, so events must be passed on in their order.
 */
import { z } from 'zod'
import type { LinkedWork, MorvalenMetadata } from '../../src/contract/sessions'
import { sourceControlContextSchema } from '../../src/contract/source-control'
import { oneAtATime } from '../../src/lib/in-turn'
import { isRecord } from '../../src/lib/is-record'
import { messageIdOfEvent } from '../../src/lib/message-id'
import type { OpenCodeEvent } from '../opencode/link/open-code-link'
import type { Metadata } from './merge-metadata'
import type { SessionBook } from './session-book'

/**
 * The url may not be empty, as it becomes the key of the stored entry.
 */
const link = { title: z.string(), url: z.string().min(1) }
/**
 * Flattens the context into the item. The item is spread last, so its own kind and number win over
 * fields of the same name.
 */
const hosted = z
  .object({ kind: z.enum(['issue', 'pull']), number: z.number().int().min(1), context: sourceControlContextSchema })
  .transform(({ context, ...item }) => ({ ...context, ...item }))

/** What a window notes with the text of an issue or pull request that it sends along. */
const sentItem = z.discriminatedUnion('kind', [
  z.object({
    kind: z.enum(['repository-issue', 'change-request']),
    provider: z.string().optional(),
    number: z.number(),
    ...link,
    reference: hosted.optional().catch(undefined),
  }),
  z.object({ kind: z.literal('linear-issue'), identifier: z.string(), ...link }),
  z.object({
    kind: z.enum(['guest-issue', 'guest-pr']),
    id: z.string(),
    providerId: z.string().optional(),
    ...link,
    reference: z.object({ data: z.json().optional() }).optional().catch(undefined),
  }),
])
/**
 * The parsed side: reference is already flattened, and is undefined where it could not be read,
 * which doesn't cost the rest of the item.
 */
type SentItem = z.output<typeof sentItem>

/** Keeps with each session which issues and pull requests it is about: lists of sessions show them, and have no messages to look into. */
export class LinkedWorkBook {
  /** A prompt that was taken back is often sent again at once, with the same issue. */
  readonly #inTurn = oneAtATime()
  /** By their place in the inbox: sent, and not in the history yet. */
  readonly #waiting = new Map<string, SentItem>()

  /** Sessions whose agent has done nothing yet. */
  readonly #untouched = new Set<string>()

  constructor(private readonly sessions: Pick<SessionBook, 'metadata' | 'patchMetadata'>) {}

  async follow({ id, type, data }: OpenCodeEvent): Promise<void> {
    const [sessionId, inboxId] = [data.sessionID, data.inboxID] as [string, string]
    if (type === 'session.created') this.#untouched.add(sessionId)
    else if (type === 'session.step.started' || type === 'session.deleted') this.#untouched.delete(sessionId)
    if (type === 'session.inbox.enqueued') {
      const { payload } = data.item as { payload?: { metadata?: unknown } }
      const sent = readSentItem(payload?.metadata)
      if (sent) this.#waiting.set(inboxId, sent)
    } else if (type === 'session.inbox.delivered' || type === 'session.inbox.cancelled') {
      const sent = this.#waiting.get(inboxId)
      this.#waiting.delete(inboxId)
      // Read before queueing: the agent's first step may start while this note waits for its turn,
      // and would make the answer false.
      const isBeginning = this.#untouched.has(sessionId)
      if (sent && type === 'session.inbox.delivered') await this.#inTurn(() => this.#note(sessionId, sent, inboxId, isBeginning))
    } else if (type === 'session.synthetic') {
      const sent = readSentItem(data.metadata)
      const isBeginning = this.#untouched.has(sessionId)
      if (sent) await this.#inTurn(() => this.#note(sessionId, sent, messageIdOfEvent(id), isBeginning))
    } else if (type === 'session.revert.committed') {
      const to = data.to as string
      // Without what it began with, it begins anew.
      const hasNoBeginning = Object.values(this.#held(sessionId)).some(({ isBeginning, messageID }) => isBeginning && messageID >= to)
      if (hasNoBeginning) this.#untouched.add(sessionId)
      await this.#inTurn(() => this.#forgetFrom(sessionId, to))
    }
  }

  #held(sessionId: string): Record<string, LinkedWork> {
    return readLinkedWork(this.sessions.metadata(sessionId))
  }

  async #note(sessionId: string, sent: SentItem, messageID: string, isBeginning: boolean): Promise<void> {
    // The first mention stays, with its message and its isBeginning. Checked within the turn, so
    // an earlier note or removal has finished by then.
    if (Object.hasOwn(this.#held(sessionId), sent.url)) return
    await this.#change(sessionId, { [sent.url]: { ...describe(sent), title: sent.title, messageID, ...(isBeginning && { isBeginning }) } })
  }

  /** The history ends before this message now. */
  async #forgetFrom(sessionId: string, messageId: string): Promise<void> {
    // Ids are compared as strings, and the message reverted to goes as well: for "msg_5", entries
    // at msg_5 and msg_7 go and one at msg_3 stays.
    const gone = Object.entries(this.#held(sessionId)).filter(([, { messageID }]) => messageID >= messageId)
    // A patch merges, so leaving a url out would keep it. Null is what mergeMetadata takes as
    // removal.
    if (gone.length > 0) await this.#change(sessionId, Object.fromEntries(gone.map(([url]) => [url, null])))
  }

  async #change(sessionId: string, linkedWork: Record<string, LinkedWork | null>): Promise<void> {
    await this.sessions.patchMetadata(sessionId, { morvalen: { linkedWork } })
  }
}

function readSentItem(metadata: unknown): SentItem | undefined {
  // On a failed parse data is undefined, so a prompt with other metadata notes nothing and doesn't
  // throw.
  return isRecord(metadata) ? sentItem.safeParse(metadata.morvalenContext).data : undefined
}

export function readLinkedWork(metadata: Metadata): Record<string, LinkedWork> {
  return (metadata as { morvalen?: MorvalenMetadata }).morvalen?.linkedWork ?? {}
}

function describe(sent: SentItem): Pick<LinkedWork, 'kind' | 'label' | 'item' | 'extensionId' | 'data'> {
  if (sent.kind === 'linear-issue') return { kind: 'linear', label: sent.identifier }
  // Only the guest kinds have an id in the schema, and parsing strips unknown keys, so a stray id
  // on another kind can't lead here.
  if ('id' in sent)
    return { kind: sent.kind === 'guest-pr' ? 'pull' : 'issue', label: sent.id, extensionId: sent.providerId, data: sent.reference?.data }
  // Change request 12 becomes "!12" on GitLab and "#12" elsewhere; issue 12 is "#12" on GitLab
  // too.
  const isPull = sent.kind === 'change-request'
  return {
    kind: isPull ? 'pull' : 'issue',
    label: `${isPull && sent.provider === 'gitlab' ? '!' : '#'}${sent.number}`,
    item: sent.reference,
  }
}
