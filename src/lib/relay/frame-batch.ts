/*
 * Packs frames into one plaintext and takes them apart again. The first byte tells the two layouts
 * apart: a lone frame follows it directly, while several each have their length before them. Both
 * directions refuse an empty batch.
 */
import { type Bytes, concatBytes, viewOf } from './bytes'
import { longestPlaintext } from './encrypted-frames'

// Small frames of one moment travel together: one encryption and one message for all of them.

const singleFrame = 0
const severalFrames = 1
export const lengthSize = 4

export function encodeFrameBatch(frames: readonly Bytes[]): Bytes {
  const [first] = frames
  if (!first) throw new Error('cannot encode an empty frame batch')
  // Frames of 3 and 5 bytes take 4 + 3 + 4 + 5 = 16, and 17 with the tag.
  const total = frames.length === 1 ? first.length : frames.reduce((sum, { length }) => sum + lengthSize + length, 0)
  if (1 + total > longestPlaintext) throw new Error('frame batch exceeds maximum plaintext size')
  if (frames.length === 1) return concatBytes([Uint8Array.of(singleFrame), first])
  return concatBytes([Uint8Array.of(severalFrames), ...frames.flatMap((frame) => [encodeLength(frame.length), frame])])
}

function encodeLength(length: number): Bytes {
  const bytes = new Uint8Array(lengthSize)
  // DataView writes the highest byte first unless told otherwise; the reader relies on the same
  // order.
  viewOf(bytes).setUint32(0, length)
  return bytes
}

export function decodeFrameBatch(plaintext: Bytes): Bytes[] {
  const tag = plaintext[0]
  if (tag === undefined) throw new Error('empty batch plaintext')
  if (tag === singleFrame) return [plaintext.subarray(1)]
  if (tag !== severalFrames) throw new Error(`unknown batch container tag ${tag}`)
  const frames: Bytes[] = []
  for (let offset = 1; offset < plaintext.length;) {
    const start = offset + lengthSize
    // Checked first, because reading a length past the end would throw a RangeError instead.
    if (start > plaintext.length) throw new Error('truncated batch frame length')
    const end = start + viewOf(plaintext).getUint32(offset)
    if (end > plaintext.length) throw new Error('truncated batch frame body')
    // A view into the plaintext, not a copy.
    frames.push(plaintext.subarray(start, end))
    offset = end
  }
  if (frames.length === 0) throw new Error('empty frame batch')
  return frames
}
