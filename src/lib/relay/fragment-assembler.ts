/*
 * Collects the pieces of a socket message until the one that says no more follow, then joins them
 * in the order of their arrival.
 */
import { type Bytes, concatBytes } from './bytes'
import type { TunnelFrame } from './tunnel-frames'

const longestMessage = 16 * 1024 * 1024

type FragmentAssembler = {
  /** The whole message once its last piece is there. */
  push(frame: TunnelFrame): Bytes | null
  dropStream(streamId: number): void
}

/** Puts the messages of sockets together again. */
export function createFragmentAssembler(maxBytes = longestMessage): FragmentAssembler {
  const pending = new Map<string, { streamId: number; parts: Bytes[]; length: number }>()
  return {
    push({ streamId, frameType, payload, hasMoreFragments }) {
      // Text and binary messages of one stream are collected apart.
      const key = `${streamId} ${frameType}`
      const known = pending.get(key)
      // A message in one piece is handed on without a copy.
      if (!known && !hasMoreFragments) return payload
      const message = known ?? { streamId, parts: [], length: 0 }
      message.length += payload.length
      // Checked before the piece is kept, so no more than the limit is held for a message. Exactly
      // the limit is allowed.
      if (message.length > maxBytes) {
        pending.delete(key)
        throw new Error('fragmented message exceeds maximum size')
      }
      message.parts.push(payload)
      if (hasMoreFragments) {
        pending.set(key, message)
        return null
      }
      pending.delete(key)
      return concatBytes(message.parts)
    },
    dropStream(streamId) {
      for (const [key, message] of pending) if (message.streamId === streamId) pending.delete(key)
    },
  }
}
