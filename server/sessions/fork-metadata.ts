import type { SessionForkBoundary, SessionMessageInfo } from '@opencode/client'
import type { MorvalenMetadata } from '../../src/contract/sessions'
import { readMessagesSince } from '../automation/goals/read-turns'
import { readIfKnown, sessionPath } from '../opencode/ask-opencode'
import type { OpenCodeLink } from '../opencode/link/open-code-link'
import { readLinkedWork } from './linked-work'
import type { Metadata } from './merge-metadata'

type Pins = NonNullable<MorvalenMetadata['context_obligatory_messages']>

/**
 * What a fork takes over. An issue that came up behind its end is none of its own, and it works towards the goal only when its user
 * says so. `pins`: what `findPinsOfFork` has found.
 */
export function metadataOfFork(metadata: Metadata, boundary: SessionForkBoundary | undefined, pins: Pins = []): Metadata {
  if (!metadata.morvalen) return metadata
  const { goal, linkedWork, assist, verdict, ...own } = metadata.morvalen as MorvalenMetadata
  const isInFork = (messageId = '') => boundary?.type !== 'before' || messageId < boundary.messageID
  const kept = Object.entries(readLinkedWork(metadata)).filter(([, { messageID }]) => isInFork(messageID))
  const isAtWork = goal?.status === 'active'
  return {
    ...metadata,
    morvalen: {
      ...own,
      context_obligatory_messages: pins.length > 0 ? pins : undefined,
      // They tell of the parent's last turn.
      ...(isInFork(assist?.forMessageID) && { assist }),
      ...(isInFork(verdict?.forMessageID) && { verdict }),
      ...(linkedWork && { linkedWork: Object.fromEntries(kept) }),
      // The fork's messages are copies with ids of their own: those of the parent name nothing in it.
      ...(goal && { goal: { ...goal, lastAccountedMessageID: '', ...(isAtWork && { status: 'paused', statusReason: 'paused in fork' }) } }),
    },
  }
}

/** The messages pinned in its source, by the ids of the fork's own copies. Those behind its end are left out. */
export async function findPinsOfFork(openCode: OpenCodeLink, metadata: Metadata, sourceId: string, forkId: string): Promise<Pins> {
  const { context_obligatory_messages: pins = [] } = (metadata.morvalen ?? {}) as MorvalenMetadata
  if (pins.length === 0) return []
  const readOriginal = ({ id }: Pins[number]) =>
    readIfKnown<SessionMessageInfo>(openCode, `${sessionPath(sourceId)}/message/${encodeURIComponent(id)}`)
  const [copies, originals] = await Promise.all([readMessagesSince(openCode, forkId, '', Infinity), Promise.all(pins.map(readOriginal))])
  const ids = new Map(copies.map((copy) => [describe(copy), copy.id]))
  return pins.flatMap((pin, index) => {
    const original = originals[index]
    const id = original && ids.get(describe(original))
    return id ? { ...pin, id } : []
  })
}

/** What a copy shares with its original, and with no other message: prompts that waited together are delivered at the same moment. */
function describe(message: SessionMessageInfo): string {
  return JSON.stringify([message.type, message.time.created, message.type === 'user' && message.text])
}
