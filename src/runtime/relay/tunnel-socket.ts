/*
 * Carries one web socket as a stream of a tunnel channel that is got elsewhere. Once the channel
 * is there, a stream is opened and the server is asked for the socket; its frames then come back
 * through one handler, which moves the state on and calls the listeners. A close by the caller, a
 * failed channel and an ending by the server all meet in `#end`, which takes effect once.
 * Listeners are called through `attempt`, so an error they throw stays here.
 */
import { abortRecord, closeRecord, tunnelFrameTypes as types } from '../../contract/relay'
import { type Bytes, decodeText } from '../../lib/relay/bytes'
import { decodeRecord, encodeRecord, encodeSocketMessage, encodeTunnelFrame } from '../../lib/relay/tunnel-frames'
import type { RuntimeSocket } from '../transport'
import type { TunnelChannel } from './tunnel-channel'
import type { AwaitChannel } from './tunnel-fetch'

const [connecting, open, closing, closed] = [0, 1, 2, 3]
/**
 * `lost` tells that no channel came or that the stream was aborted, `restarted` that the channel
 * failed under an open stream.
 */
const lost = 1006
const restarted = 1012

/** A web socket at the server, opened through the tunnel. */
export class TunnelSocket implements RuntimeSocket {
  onopen: RuntimeSocket['onopen'] = null
  onmessage: RuntimeSocket['onmessage'] = null
  onerror: RuntimeSocket['onerror'] = null
  onclose: RuntimeSocket['onclose'] = null
  /**
   * Only ever grows. A failure may skip steps, from connecting straight to closed.
   */
  #state = connecting
  #channel: TunnelChannel | null = null
  #id = 0

  constructor(awaitChannel: AwaitChannel, path: string, protocols: string[]) {
    // The callbacks run after the constructor has returned, so the caller can still set its
    // listeners, even when the channel fails at once.
    awaitChannel(null).then(
      (channel) => this.#open(channel, path, protocols),
      (error: Error) => this.#end(lost, error.message, true),
    )
  }

  get readyState(): number {
    return this.#state
  }

  send(data: string | ArrayBuffer | ArrayBufferView<ArrayBuffer> | Blob): void {
    if (this.#state !== open || !this.#channel || this.#channel.dead) throw new Error('relay tunnel socket is not open')
    if (data instanceof Blob) throw new TypeError('relay tunnel sockets take texts and bytes')
    // A view may show only part of its buffer: one of 4 bytes at offset 2 must send those 4, not
    // the whole buffer.
    const bytes = ArrayBuffer.isView(data) ? new Uint8Array(data.buffer, data.byteOffset, data.byteLength) : data
    for (const frame of encodeSocketMessage(this.#id, bytes instanceof ArrayBuffer ? new Uint8Array(bytes) : bytes))
      this.#channel.send(frame)
  }

  close(code = 1000, reason = ''): void {
    if (this.#state === closing || this.#state === closed) return
    // The frame must go out before `#end`, which gives up the stream. Without a stream nothing is
    // sent, and `#open` later finds the state closed and opens none.
    if (this.#state === open) this.#channel?.send(encodeTunnelFrame(types.WsClose, this.#id, encodeRecord({ code, reason })))
    // The server may still be opening this socket.
    else if (this.#id > 0) this.#channel?.send(encodeTunnelFrame(types.StreamAbort, this.#id, encodeRecord({ reason: 'aborted' })))
    this.#state = closing
    this.#end(code, reason)
  }

  #open(channel: TunnelChannel, path: string, protocols: string[]): void {
    if (this.#state !== connecting) return
    this.#channel = channel
    this.#id = channel.openStream({
      handleFrame: (frameType, payload) => this.#handle(frameType, payload),
      fail: (error) => this.#end(restarted, error.message, true),
    })
    // Only the first question mark divides: `/a?b=1?c` gives the path `/a` and the query `b=1?c`.
    const [pathname = '', ...query] = path.split('?')
    const record = { path: pathname, query: query.join('?'), ...(protocols.length > 0 && { protocols }) }
    channel.send(encodeTunnelFrame(types.WsOpen, this.#id, encodeRecord(record)))
  }

  #handle(frameType: number, payload: Bytes): void {
    if (frameType === types.WsOpened && this.#state === connecting) {
      this.#state = open
      attempt(() => this.onopen?.())
    } else if (frameType === types.WsText) attempt(() => this.onmessage?.({ data: decodeText(payload) }))
    else if (frameType === types.WsBinary) attempt(() => this.onmessage?.({ data: payload.slice().buffer }))
    else if (frameType === types.WsClose) {
      const { code, reason } = decodeRecord(closeRecord, payload) ?? { code: 1000, reason: '' }
      this.#end(code, reason)
    } else if (frameType === types.StreamAbort) this.#end(lost, decodeRecord(abortRecord, payload)?.reason ?? 'stream aborted', true)
  }

  #end(code: number, reason: string, isFailure = false): void {
    if (this.#state === closed) return
    // Set before the listeners run, so an `onclose` that calls `close` again changes nothing.
    this.#state = closed
    this.#channel?.closeStream(this.#id)
    if (isFailure) attempt(() => this.onerror?.())
    attempt(() => this.onclose?.({ code, reason }))
  }
}

/** A mistake of whoever listens must not end the whole connection. */
function attempt(call: () => void): void {
  try {
    call()
  } catch (error) {
    console.error('A handler of a socket failed:', error)
  }
}
