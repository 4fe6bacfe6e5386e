/*
 * Pins the byte layout, the limits and the send timing of relay frames. Batches and tunnel frames
 * are checked against literal bytes or passed from encoder to decoder, so that both sides must
 * agree. The batcher runs on a clock and a timer that the test holds itself, so no real time
 * passes.
 */
import { expect, test } from 'vitest'
import { tunnelFrameTypes as types } from '../../contract/relay'
import type { Bytes } from './bytes'
import { longestPlaintext } from './encrypted-frames'
import { createFragmentAssembler } from './fragment-assembler'
import { decodeFrameBatch, encodeFrameBatch } from './frame-batch'
import { createFrameBatcher } from './frame-batcher'
import { decodeTunnelFrame, encodeSocketMessage, encodeTunnelFrame, longestPayload } from './tunnel-frames'

// Tag 0 means that one frame fills the rest. Tag 1 means that a four-byte big-endian length stands
// before each frame, which is 0 for the empty one.
test.each([
  ['one frame', [Uint8Array.of(7, 8)], [0, 7, 8]],
  [
    'several, of which one is empty',
    [Uint8Array.of(7), new Uint8Array(), Uint8Array.of(8, 9)],
    [1, 0, 0, 0, 1, 7, 0, 0, 0, 0, 0, 0, 0, 2, 8, 9],
  ],
])('a batch of %s', (_name, frames, expected) => {
  expect([...encodeFrameBatch(frames)]).toEqual(expected)
  expect(decodeFrameBatch(Uint8Array.from(expected))).toEqual(frames)
})

// Four bytes of 255 claim a length of 4294967295 with a single byte behind them, which has to end
// as a truncated body.
test.each([
  [[], 'empty batch plaintext'],
  [[1], 'empty frame batch'],
  [[7, 1], 'unknown batch container tag 7'],
  [[1, 0, 0, 0], 'truncated batch frame length'],
  [[1, 0, 0, 0, 2, 1], 'truncated batch frame body'],
  [[1, 255, 255, 255, 255, 1], 'truncated batch frame body'],
])('the batch %j is refused: %s', (batch, message) => expect(() => decodeFrameBatch(Uint8Array.from(batch))).toThrow(message))

test('a batch may fill a message to the last byte', () => {
  // Tag, length, ten bytes and the second length take 1 + 4 + 10 + 4 = 19 bytes. With `more` at 0
  // the rest fills the message exactly, with 1 it is a byte too long.
  const rest = (more: number) => new Uint8Array(longestPlaintext - 1 - 4 - 10 - 4 + more)
  expect(encodeFrameBatch([new Uint8Array(10), rest(0)])).toHaveLength(longestPlaintext)
  expect(() => encodeFrameBatch([new Uint8Array(10), rest(1)])).toThrow('frame batch exceeds maximum plaintext size')
  expect(() => encodeFrameBatch([])).toThrow('cannot encode an empty frame batch')
})

test('long messages of several kinds and streams are put together again, up to a limit', () => {
  // An "ä" takes two bytes in UTF-8, so this text has 131072 bytes and is cut into two frames of
  // 65536.
  const long = 'ä'.repeat(longestPayload)
  const { push, dropStream } = createFragmentAssembler()
  const messages = [encodeSocketMessage(1, long), encodeSocketMessage(1, Uint8Array.of(1)), encodeSocketMessage(2, '')]
  // The second half of the text comes last, behind a binary message on the same stream and an
  // empty one on another. Pieces must therefore be kept apart by stream and by kind.
  const frames = [messages[0]![0], messages[1]![0], messages[2]![0], ...messages[0]!.slice(1)] as Bytes[]
  const whole = frames.map((frame) => push(decodeTunnelFrame(frame))).filter((message) => message !== null)
  expect(whole.map((message) => new TextDecoder().decode(message))).toEqual(['\x01', '', long])

  const limited = createFragmentAssembler(3)
  const piece = (size: number, hasMoreFragments: boolean) =>
    decodeTunnelFrame(encodeTunnelFrame(types.WsText, 1, new Uint8Array(size), hasMoreFragments))
  limited.push(piece(2, true))
  expect(limited.push(piece(1, false))).toHaveLength(3)
  limited.push(piece(2, true))
  // 2 + 2 bytes exceed the limit of 3. The failure must also let go of the first two bytes, or the
  // next push of 2 would fail as well.
  expect(() => limited.push(piece(2, false))).toThrow('fragmented message exceeds maximum size')
  limited.push(piece(2, true))
  limited.dropStream(1)
  expect(limited.push(piece(3, false))).toHaveLength(3)
  dropStream(1)
})

test.each([
  [[1, 0, 0, 0], 'too short'],
  [[14, 0, 0, 0, 1], 'unknown tunnel frame type 14'],
  [[0, 0, 0, 0, 1], 'unknown'],
])('the frame %j is refused', (frame, message) => expect(() => decodeTunnelFrame(Uint8Array.from(frame))).toThrow(message))

test('the first frame after a pause goes at once, a burst goes together, and nobody waits behind it for an order', () => {
  let time = 100
  let fire: (() => void) | null = null
  const sent: number[][] = []
  const batcher = createFrameBatcher({
    // Byte 4 is the lowest one of the big-endian stream id, enough to tell these small ids apart.
    sendBatch: (batch) => sent.push(decodeFrameBatch(batch).map((frame) => frame[4]!)),
    maxBatchFrames: 3,
    now: () => time,
    setTimer: (callback) => (fire = callback),
    clearTimer: () => (fire = null),
  })
  const send = (streamId: number, type: (typeof types)[keyof typeof types] = types.HttpBody) =>
    batcher.enqueue(encodeTunnelFrame(type, streamId))
  send(1)
  send(2)
  send(3)
  expect(sent).toEqual([[1]])
  time += 5
  fire!()
  send(4)
  // A close does not wait for the timer, and takes the waiting frame 4 along in its order.
  send(5, types.WsClose)
  expect(sent).toEqual([[1], [2, 3], [4, 5]])
  for (const id of [6, 7, 8, 9]) send(id)
  expect(sent.slice(3)).toEqual([[6, 7, 8]])
  // Frame 8 filled a batch of three, so 9 still waits here. It is dropped, and neither a later
  // frame nor a flush sends anything more.
  batcher.dispose()
  send(10)
  batcher.flush()
  expect([sent.length, fire]).toEqual([4, null])
})
