import type { SessionForkBoundary, SessionMessageInfo } from '@opencode/client'
import type { MorvalenMetadata } from '../../src/contract/sessions'
import { readMessagesSince } from '../opencode/sessions/read-turns'
import { readIfKnown, readOpenCodeData, sessionPath } from '../opencode/ask-opencode'
import type { OpenCodeLink } from '../opencode/link/open-code-link'
import { readLinkedWork } from './linked-work'
import type { Metadata } from './merge-metadata'

/** By the id of a message in the source: that of the fork's own copy; null when it is behind the fork's end. */
type Copies = ReadonlyMap<unknown, string | null>

/**
 * What a fork takes over. An issue that came up behind its end is none of its own, and it works towards the goal only when its user
 * says so. `copies`: what `findCopies` has found.
 */
export function metadataOfFork(metadata: Metadata, boundary: SessionForkBoundary | undefined, copies: Copies = new Map()): Metadata {
  if (!metadata.morvalen) return metadata
  const { goal, linkedWork, assist, verdict, context_obligatory_messages, ...own } = metadata.morvalen as MorvalenMetadata
  const kept = Object.entries(readLinkedWork(metadata)).filter(([, { messageID }]) => copies.get(messageID) !== null)
  const pins = context_obligatory_messages?.filter(({ id }) => copies.get(id)) ?? []
  const isAtWork = goal?.status === 'active'
  const morvalen: MorvalenMetadata = {
    ...own,
    context_obligatory_messages: pins.length > 0 ? pins : undefined,
    // They tell of the parent's last turn, which only a whole copy has.
    ...(boundary?.type !== 'before' && { assist, verdict }),
    ...(linkedWork && { linkedWork: Object.fromEntries(kept) }),
    ...(goal && { goal: { ...goal, lastAccountedMessageID: '', ...(isAtWork && { status: 'paused', statusReason: 'paused in fork' }) } }),
  }
  // The ids of the parent's messages name nothing in the fork, and would lie before the end of each fork of it.
  return { ...metadata, morvalen: JSON.parse(JSON.stringify(morvalen, (_key, value: unknown) => copies.get(value) ?? value)) }
}

/** Of the pinned messages and those that brought work along, as far as the source has them: an older fork names those of its parent. */
export async function findCopies(openCode: OpenCodeLink, metadata: Metadata, sourceId: string, forkId: string): Promise<Copies> {
  const { context_obligatory_messages: pins = [] } = (metadata.morvalen ?? {}) as MorvalenMetadata
  const work = Object.values(readLinkedWork(metadata)).filter(({ messageID }) => messageID !== '')
  const ids = [...pins.map(({ id }) => id), ...work.map(({ messageID }) => messageID)]
  if (ids.length === 0) return new Map()
  const readOriginal = (id: string) =>
    readIfKnown<SessionMessageInfo>(openCode, `${sessionPath(sourceId)}/message/${encodeURIComponent(id)}`)
  // The fork opens only after this, and a long history takes its time.
  const isAtBeginning = pins.length === 0 && work.every(({ isBeginning }) => isBeginning)
  const reading = isAtBeginning
    ? readOpenCodeData<SessionMessageInfo[]>(openCode, `${sessionPath(forkId)}/message?limit=50&order=asc`, null)
    : readMessagesSince(openCode, forkId, '', Infinity)
  const [copies, originals] = await Promise.all([reading, Promise.all(ids.map(readOriginal))])
  const copyIds = new Map(copies.map((copy) => [describe(copy), copy.id]))
  return new Map(originals.flatMap((original, index) => (original ? [[ids[index], copyIds.get(describe(original)) ?? null] as const] : [])))
}

/** What a copy shares with its original, and with no other message: prompts that waited together are delivered at the same moment. */
function describe(message: SessionMessageInfo): string {
  return JSON.stringify([message.type, message.time.created, 'text' in message && message.text])
}
