/*
 * Carries the requests and sockets of one device over a single WebSocket. Text messages are the
 * handshake, which creates the frame link; binary ones go to that link, whose frames are handed to
 * the stream with their id or open a new one. Streams answer through `send` and `sendFrame`, which
 * count bytes so that senders can wait in `untilThereIsRoom`, while `holdDevice` slows the other
 * direction. Errors in handling a message lead to `end`, which does its work once and releases
 * streams, waiters and socket.
 */
import type { WebSocket } from 'ws'
import { requestHead, socketOpenRecord, tunnelFrameTypes as types } from '../../src/contract/relay'
import type { Bytes } from '../../src/lib/relay/bytes'
import { createFrameLink, type FrameLink, type ReceivedFrame } from '../../src/lib/relay/frame-link'
import { acceptHello, type EstablishedChannel, parseHandshakeMessage } from '../../src/lib/relay/handshake'
import { controlStream, decodeDeliveryAck, decodeRecord, encodeTunnelFrame, type FrameType } from '../../src/lib/relay/tunnel-frames'
import type { Arrival } from '../access/caller'
import type { Services } from '../services'
import { ServedRequest } from './served-request'
import { ServedSocket } from './served-socket'

/** Until a device has said hello. */
const longestSilence = 15_000
/** Sent and not confirmed by the device. */
const mostUnconfirmedBytes = 1024 * 1024
const mostStreams = 1000

export type ChannelKeys = { admit(key: JsonWebKey, nonce: string): Promise<boolean>; importPrivateKey(): Promise<CryptoKey> }

/** A request or a socket of the device. */
export type ServedStream = { handleFrame(frameType: FrameType, payload: Bytes): void; end(): void }

export type Server = { connect: Services['connect']; port: number }

/** Serves one device that has come through the relay. Whatever was not sent as it arrives ends the connection. */
export class HostChannel {
  readonly #streams = new Map<number, ServedStream>()
  #incoming = Promise.resolve()
  #link: FrameLink | null = null
  #established: EstablishedChannel | null = null
  #hello = { text: '', answer: '' }
  #sentBytes = 0
  #confirmedBytes = 0
  #roomWaiters: (() => void)[] = []
  #busyStreams = 0
  #isEnded = false
  readonly #silence: ReturnType<typeof setTimeout>
  /** Of whoever has shown a token last. */
  #right: AbortSignal | null = null
  /** One address for all devices: nobody gets more tries at a password by connecting more often. */
  readonly arrival: Arrival = { way: 'relay', address: 'relay', onAuthority: ({ ended }) => this.#follow(ended) }

  constructor(
    private readonly socket: WebSocket,
    private readonly keys: ChannelKeys,
    readonly server: Server,
    /** Where the device is, if the relay tells it. */
    readonly source: string | undefined,
    private readonly onEnd: () => void,
    private readonly onRightEnded: () => void,
  ) {
    this.#silence = setTimeout(() => this.end(), longestSilence)
    socket.on('message', (data: Buffer, isBinary) => {
      const receive = () => (isBinary ? this.#link?.receive(new Uint8Array(data)) : this.#answerHello(data.toString()))
      // One message after the other: the hello takes several awaits, and frames that arrive right
      // behind it need the link it creates. After a failure the channel has ended, and what is
      // still queued is skipped.
      this.#incoming = this.#incoming.then(() => (this.#isEnded ? undefined : receive())).catch(() => this.end())
    })
    socket.on('error', () => {})
    socket.once('close', () => this.end())
  }

  /** Nobody has shown a token that still holds. */
  get isOfStranger(): boolean {
    // While no token was shown `#right` is null, and that counts as a stranger too.
    return this.#right?.aborted ?? true
  }

  #follow(right: AbortSignal | null): void {
    // The former signal must not report its end once another one counts.
    this.#right?.removeEventListener('abort', this.onRightEnded)
    this.#right = right
    if (!this.#isEnded) right?.addEventListener('abort', this.onRightEnded)
  }

  end(): void {
    if (this.#isEnded) return
    // Set before the rest: closing the socket leads back here through its `close` event, and a
    // stream that still sends while it ends must find the channel ended.
    this.#isEnded = true
    clearTimeout(this.#silence)
    this.#follow(null)
    this.#link?.end()
    for (const stream of [...this.#streams.values()]) stream.end()
    this.#streams.clear()
    // Whoever waits can go on, since `hasRoom` is true from now on; `sendFrame` drops what they
    // still send.
    this.#tellOfRoom()
    this.socket.resume()
    // The relay learns of the end only from a socket that was open.
    if (this.socket.readyState === this.socket.CONNECTING) this.socket.once('open', () => this.socket.close(1000))
    else this.socket.close(1000)
    this.onEnd()
  }

  // ---- for its streams

  send(frameType: FrameType, streamId: number, payload?: Uint8Array, hasMoreFragments?: boolean): void {
    this.sendFrame(encodeTunnelFrame(frameType, streamId, payload, hasMoreFragments))
  }

  /** Of a stream, not of the connection itself. */
  sendFrame(frame: Bytes): void {
    if (this.#isEnded) return
    this.#sentBytes += frame.length
    this.#link?.send(frame)
  }

  close(streamId: number): void {
    this.#link?.dropFragments(streamId)
    this.#streams.delete(streamId)
  }

  get hasRoom(): boolean {
    if (this.#isEnded) return true
    // With flow control the device's confirmations count, otherwise only what this socket has not
    // yet written out. With 3 MiB sent and 2 MiB confirmed, exactly 1 MiB is waiting, so there is
    // no room; one more confirmed byte makes some. The check comes before sending, so the last
    // frame may go beyond the limit.
    const waiting = this.#established?.flowControl ? this.#sentBytes - this.#confirmedBytes : this.socket.bufferedAmount
    return waiting < mostUnconfirmedBytes
  }

  async untilThereIsRoom(): Promise<void> {
    // All waiters wake together and the first may fill the room again, so each has to look once
    // more.
    while (!this.hasRoom) {
      await new Promise<void>((resolve) => {
        this.#roomWaiters.push(resolve)
        // Nobody tells of it.
        if (!this.#established?.flowControl) setTimeout(resolve, 20)
      })
    }
  }

  #tellOfRoom(): void {
    const waiters = this.#roomWaiters
    this.#roomWaiters = []
    for (const resolve of waiters) resolve()
  }

  /** A stream can't take more for now: the device waits until all can. */
  holdDevice(): () => void {
    this.#busyStreams += 1
    this.socket.pause()
    let isHolding = true
    return () => {
      // A second call must not take away the hold of another stream.
      if (!isHolding) return
      isHolding = false
      this.#busyStreams -= 1
      if (this.#busyStreams === 0) this.socket.resume()
    }
  }

  // ---- what the device says

  async #answerHello(text: string): Promise<void> {
    // A hello that is sent again gets the same answer. This has to come before the checks below,
    // which would end the channel because it is established or the hello is already known.
    if (text === this.#hello.text) return this.socket.send(this.#hello.answer)
    const hello = parseHandshakeMessage(text)
    if (this.#established || hello?.t !== 'hello') throw new Error('unexpected text')
    if (!(await this.keys.admit(hello.clientPubJwk, hello.nonce))) throw new Error('repeated hello')
    const established = await acceptHello(hello, await this.keys.importPrivateKey())
    // The channel may have ended during the awaits, and `end` would not come back for a link made
    // now.
    if (this.#isEnded) return
    clearTimeout(this.#silence)
    this.#established = established
    this.#hello = { text, answer: established.readyText }
    this.#link = createFrameLink({
      ...established,
      transmit: (message) => this.socket.send(message),
      onBytes() {},
      onFrame: (frame) => this.#handle(frame),
      onFail: () => this.end(),
    })
    this.socket.send(established.readyText)
  }

  /**
   * A frame for a stream that is already closed finds nobody and is dropped, as it may have been
   * on its way when the stream ended.
   */
  #handle({ frameType, streamId, payload }: ReceivedFrame): void {
    if (frameType === types.Ping) {
      const pong = encodeTunnelFrame(types.Pong, streamId)
      // Pongs on the control stream go straight to the link and stay out of `#sentBytes`, which
      // counts stream frames only.
      if (streamId === controlStream) this.#link?.send(pong)
      else this.sendFrame(pong)
    } else if (frameType === types.DeliveryAck) this.#confirm(decodeDeliveryAck(payload))
    else if (frameType === types.HttpRequest || frameType === types.WsOpen) this.#open(frameType, streamId, payload)
    else if (frameType !== types.Pong) this.#streams.get(streamId)?.handleFrame(frameType, payload)
  }

  #confirm(bytes: number): void {
    // The device tells a running total, not a difference. With 500 bytes sent and 200 confirmed,
    // 200 to 500 is accepted; 199 or 501 ends the channel.
    if (bytes < this.#confirmedBytes || bytes > this.#sentBytes) throw new Error('impossible delivery acknowledgement')
    this.#confirmedBytes = bytes
    if (this.hasRoom) this.#tellOfRoom()
  }

  #open(frameType: FrameType, streamId: number, payload: Bytes): void {
    // The limit is for streams open at the same time: `close` frees both the place and the id.
    if (streamId === controlStream || this.#streams.has(streamId) || this.#streams.size >= mostStreams)
      throw new Error('unusable stream id')
    if (frameType === types.HttpRequest) {
      const head = decodeRecord(requestHead, payload)
      if (!head) throw new Error('malformed request head')
      this.#streams.set(streamId, new ServedRequest(this, streamId, head))
    } else {
      const record = decodeRecord(socketOpenRecord, payload)
      if (!record) throw new Error('malformed socket open record')
      this.#streams.set(streamId, new ServedSocket(this, streamId, record))
    }
  }
}
