import { tunnelFrameTypes as types } from '../../contract/relay'
import type { Bytes } from './bytes'
import { createFragmentAssembler } from './fragment-assembler'
import { decodeFrameBatch } from './frame-batch'
import { createFrameBatcher } from './frame-batcher'
import type { EstablishedChannel } from './handshake'
import { decodeTunnelFrame, type FrameType } from './tunnel-frames'

/** `payload`: of a socket's message the whole. `size`: of the frame, as both sides count it. */
export type ReceivedFrame = { frameType: FrameType; streamId: number; payload: Bytes }

type FrameLinkOptions = EstablishedChannel & {
  batchWindowMs?: number
  /** Puts a message on the socket. */
  transmit(message: Bytes): void
  onBytes(frame: { streamId: number; frameType: FrameType }, size: number): void
  onFrame(frame: ReceivedFrame): void
  onFail(error: Error): void
}

export type FrameLink = {
  send(frame: Bytes): void
  /** Takes the messages of the socket in the order in which they came. Rejects when one can't have been sent by the other side. */
  receive(message: Bytes): Promise<void>
  dropFragments(streamId: number): void
  /** How many bytes wait to be encrypted. */
  readonly waitingBytes: number
  end(): void
}

/** Turns frames of the tunnel into messages of the relay's socket and back. */
export function createFrameLink({ channel, batch, batchWindowMs, transmit, onBytes, onFrame, onFail }: FrameLinkOptions): FrameLink {
  const assembler = createFragmentAssembler()
  let sending = Promise.resolve()
  let waitingBytes = 0
  let isEnded = false

  /** Frames are encrypted one after another: their counters are those of their order on the socket. */
  function encrypt(plaintext: Bytes): void {
    waitingBytes += plaintext.length
    sending = sending.then(async () => {
      if (isEnded) return
      try {
        const message = await channel.encryptor.encrypt(plaintext)
        if (!isEnded) transmit(message)
      } catch (cause) {
        onFail(new Error('relay encrypt/send failed', { cause }))
      }
      waitingBytes -= plaintext.length
    })
  }

  const batcher = batch ? createFrameBatcher({ sendBatch: encrypt, windowMs: batchWindowMs }) : null

  function take(encoded: Bytes): void {
    const frame = decodeTunnelFrame(encoded)
    const { frameType, streamId } = frame
    onBytes(frame, encoded.length)
    const isMessage = frameType === types.WsText || frameType === types.WsBinary
    if (!isMessage && frame.hasMoreFragments) throw new Error('unexpected fragmented tunnel frame')
    const payload = isMessage ? assembler.push(frame) : frame.payload
    if (payload) onFrame({ frameType, streamId, payload })
  }

  return {
    send(frame) {
      if (isEnded) return
      if (batcher) batcher.enqueue(frame)
      else encrypt(frame)
    },
    async receive(message) {
      const plaintext = await channel.decryptor.decrypt(message)
      for (const frame of batch ? decodeFrameBatch(plaintext) : [plaintext]) {
        if (isEnded) return
        take(frame)
      }
    },
    dropFragments: (streamId) => assembler.dropStream(streamId),
    get waitingBytes() {
      return waitingBytes
    },
    end() {
      isEnded = true
      batcher?.dispose()
    },
  }
}
