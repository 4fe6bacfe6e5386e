import type { z } from 'zod'
import { tunnelFrameTypes as types } from '../../contract/relay'
import { parseJson } from '../parse-json'
import { type Bytes, concatBytes, decodeText, encodeText, viewOf } from './bytes'

// A frame of the tunnel: its type, four bytes that name the stream it belongs to, and its content.

const moreFragments = 0x80
const headerLength = 5
/** Bodies and messages are cut into such pieces, so that nothing waits long behind a large one. */
export const longestPayload = 64 * 1024

export const controlStream = 0

export type FrameType = (typeof types)[keyof typeof types]
export type TunnelFrame = { frameType: FrameType; streamId: number; hasMoreFragments: boolean; payload: Bytes }

const knownTypes = new Set<number>(Object.values(types))

export function encodeTunnelFrame(
  frameType: FrameType,
  streamId: number,
  payload: Uint8Array = new Uint8Array(),
  hasMoreFragments = false,
): Bytes {
  const header = new Uint8Array(headerLength)
  header[0] = frameType | (hasMoreFragments ? moreFragments : 0)
  viewOf(header).setUint32(1, streamId)
  return concatBytes([header, payload])
}

export function decodeTunnelFrame(frame: Bytes): TunnelFrame {
  if (frame.length < headerLength) throw new Error('tunnel frame too short')
  const frameType = typeOfFrame(frame)
  if (!knownTypes.has(frameType)) throw new Error(`unknown tunnel frame type ${frameType}`)
  return {
    frameType: frameType as FrameType,
    streamId: viewOf(frame).getUint32(1),
    hasMoreFragments: (frame[0]! & moreFragments) !== 0,
    payload: frame.subarray(headerLength),
  }
}

export function typeOfFrame(frame: Bytes): number {
  return frame[0]! & ~moreFragments
}

// ---- content

export function encodeRecord(record: object): Bytes {
  return encodeText(JSON.stringify(record))
}

/** Null when the content is something else. */
export function decodeRecord<Schema extends z.ZodType>(schema: Schema, payload: Bytes): z.output<Schema> | null {
  return schema.safeParse(parseJson(decodeText(payload))).data ?? null
}

export function* splitBytes(bytes: Uint8Array): Generator<Uint8Array> {
  for (let start = 0; start < bytes.length; start += longestPayload) yield bytes.subarray(start, start + longestPayload)
}

/** A message of a socket, in pieces that the other side puts together again. An empty one is one piece, too. */
export function encodeSocketMessage(streamId: number, message: string | Uint8Array): Bytes[] {
  const [frameType, bytes] =
    typeof message === 'string' ? ([types.WsText, encodeText(message)] as const) : ([types.WsBinary, message] as const)
  const pieces = bytes.length === 0 ? [bytes] : [...splitBytes(bytes)]
  return pieces.map((piece, index) => encodeTunnelFrame(frameType, streamId, piece, index < pieces.length - 1))
}

/** `received`: so many bytes of frames since the channel was opened. */
export function encodeDeliveryAck(received: number): Bytes {
  const payload = new Uint8Array(8)
  viewOf(payload).setBigUint64(0, BigInt(received))
  return encodeTunnelFrame(types.DeliveryAck, controlStream, payload)
}

export function decodeDeliveryAck(payload: Bytes): number {
  if (payload.length !== 8) throw new Error('malformed delivery acknowledgement')
  return Number(viewOf(payload).getBigUint64(0))
}
