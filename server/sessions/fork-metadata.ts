import type { SessionForkBoundary } from '@opencode/client'
import type { MorvalenMetadata } from '../../src/contract/sessions'
import { readLinkedWork } from './linked-work'
import type { Metadata } from './merge-metadata'

/**
 * What a fork takes over. An issue that came up behind its end is none of its own, and it works towards the goal only when its user
 * says so.
 */
export function metadataOfFork(metadata: Metadata, boundary: SessionForkBoundary | undefined): Metadata {
  if (!metadata.morvalen) return metadata
  const { goal, linkedWork, assist, verdict, ...own } = metadata.morvalen as MorvalenMetadata
  const kept = Object.entries(readLinkedWork(metadata)).filter(
    ([, { messageID }]) => boundary?.type !== 'before' || messageID < boundary.messageID,
  )
  const isAtWork = goal?.status === 'active'
  return {
    ...metadata,
    morvalen: {
      ...own,
      // They tell of the parent's last turn.
      ...(boundary?.type !== 'before' && { assist, verdict }),
      ...(linkedWork && { linkedWork: Object.fromEntries(kept) }),
      // The fork's messages are copies with ids of their own: those of the parent name nothing in it.
      ...(goal && { goal: { ...goal, lastAccountedMessageID: '', ...(isAtWork && { status: 'paused', statusReason: 'paused in fork' }) } }),
    },
  }
}
