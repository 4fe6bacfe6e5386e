/*
 * Opens one socket to the relay, repeats a hello until the handshake is established, and from then
 * on passes encrypted frames between a frame link and the streams of a `TunnelChannel`. Texts
 * belong to the handshake and bytes to the link; both go through one promise chain and are handled
 * in the order of arrival. Pings find out a silent connection, and acknowledgements tell the other
 * side how much has arrived. Failures lead to `#fail`, which reports once. A connection that is
 * over doesn't start again: its owner needs a new one.
 */
import { tunnelFrameTypes as types } from '../../contract/relay'
import type { Bytes } from '../../lib/relay/bytes'
import { createFrameLink, type FrameLink, type ReceivedFrame } from '../../lib/relay/frame-link'
import { createRelayHandshake, type EstablishedChannel, type RelayHandshake } from '../../lib/relay/handshake'
import { controlStream, encodeDeliveryAck, encodeTunnelFrame } from '../../lib/relay/tunnel-frames'
import { describeRelayClose, isFinalRelayClose, relayAddressOf } from './relay-address'
import { TunnelChannel } from './tunnel-channel'
import { openWireSocket, type WireSocket } from './wire-socket'

export type RelayClientOptions = {
  relayUrl: string
  serverId: string
  /** The public key of the server's encryption. */
  hostEncPubJwk: JsonWebKey
  grant?: string
  helloRetryMs?: number
  helloTimeoutMs?: number
  pingIntervalMs?: number
  pingTimeoutMs?: number
  batchWindowMs?: number
  batch?: boolean
  flowControl?: boolean
  reconnectBaseDelayMs?: number
  reconnectMaxDelayMs?: number
  hiddenOrOfflineMaxDelayMs?: number
  createWireSocket?(url: string): WireSocket
}

export type ConnectionFailure = {
  error: Error
  /** Worth saying at once. */
  isError?: boolean
  /** The relay has refused for good. */
  closeCode?: number
}

type Events = {
  onEstablished(channel: TunnelChannel): void
  /** The other side has answered a ping. Other messages may have arrived before a sleep and are only read now. */
  onPong(): void
  onFailed(failure: ConnectionFailure): void
}

const ackDelay = 10
const ackBytes = 16 * 1024
/** After a sleep, or a change of network, a living connection answers sooner. */
const longestSuspicion = 5_000

/** One connection through the relay, from its first hello to its end. */
export class RelayConnection {
  readonly #options: RelayClientOptions
  readonly #events: Events
  #socket: WireSocket | null = null
  #channel: TunnelChannel | null = null
  #link: FrameLink | null = null
  #isOver = false
  /**
   * The tail of the chain of messages. `#receive` is asynchronous, so without it a later message
   * could overtake one that is still being handled.
   */
  #incoming = Promise.resolve()
  #lastReceivedAt = 0
  /**
   * A total since the connection began, which acknowledgements carry as it is. The difference to
   * `#acknowledgedBytes` only decides when the next one is due.
   */
  #receivedBytes = 0
  #acknowledgedBytes = 0
  #hello: ReturnType<typeof setInterval> | undefined
  #limit: ReturnType<typeof setTimeout> | undefined
  #tick: ReturnType<typeof setInterval> | undefined
  #pong: { timer: ReturnType<typeof setTimeout>; due: number } | null = null
  #ack: ReturnType<typeof setTimeout> | undefined

  constructor(options: RelayClientOptions, events: Events) {
    this.#options = options
    this.#events = events
    void this.#open()
  }

  /** Finds out soon whether the connection still lives, or still comes about. */
  probe(): void {
    // With the default of 15 seconds a ping now waits only 5; a `pingTimeoutMs` of 2000 stays at
    // 2.
    if (this.#channel) this.#sendPing(Math.min(longestSuspicion, this.#pingTimeout))
    else if (this.#socket) this.#limitHandshake(longestSuspicion)
  }

  /** Without a word to the others. `reason` goes to whatever still runs. */
  end(reason: Error): void {
    if (this.#isOver) return
    this.#isOver = true
    // `clearTimeout` ends intervals, too, so one loop serves both kinds.
    for (const timer of [this.#hello, this.#limit, this.#tick, this.#pong?.timer, this.#ack]) clearTimeout(timer)
    this.#link?.end()
    this.#channel?.end(reason)
    const socket = this.#socket
    this.#socket = null
    if (!socket) return
    socket.onopen = socket.onmessage = socket.onclose = socket.onerror = null
    try {
      socket.close()
    } catch {
      // The socket never was open.
    }
  }

  #fail(failure: ConnectionFailure): void {
    // `end` sets the flag, so a close that follows a timeout is not reported a second time. After
    // an `end` from outside nothing is reported at all.
    if (this.#isOver) return
    this.end(new Error(`relay tunnel reset: ${failure.error.message}`))
    this.#events.onFailed(failure)
  }

  async #open(): Promise<void> {
    const { createWireSocket = openWireSocket, helloRetryMs = 1000, helloTimeoutMs = 30_000 } = this.#options
    let handshake: RelayHandshake
    try {
      handshake = await createRelayHandshake(this.#options)
    } catch (cause) {
      return this.#fail({ error: asError(cause), isError: true })
    }
    // The owner may have called `end` while the handshake was prepared. A socket opened now would
    // have nobody to close it.
    if (this.#isOver) return
    let socket: WireSocket
    try {
      socket = createWireSocket(relayAddressOf(this.#options))
    } catch (cause) {
      return this.#fail({ error: asError(cause) })
    }
    this.#socket = socket
    this.#limitHandshake(helloTimeoutMs)
    const sayHello = () => {
      try {
        socket.send(handshake.helloText)
      } catch {
        // The next one may get through.
      }
    }
    socket.onopen = () => {
      sayHello()
      this.#hello = setInterval(sayHello, helloRetryMs)
    }
    socket.onmessage = ({ data }) => {
      // The `catch` keeps the chain resolved, and messages that still wait behind a failure are
      // skipped by `#isOver`.
      this.#incoming = this.#incoming
        .then(() => (this.#isOver ? undefined : this.#receive(data, handshake)))
        .catch((cause: unknown) => this.#fail({ error: asError(cause) }))
    }
    socket.onclose = ({ code }) => {
      const error = new Error(describeRelayClose(code))
      this.#fail(isFinalRelayClose(code) ? { error, closeCode: code } : { error })
    }
  }

  /**
   * Starts the count again: a probe during the handshake puts 5 seconds in place of whatever was
   * left of the 30.
   */
  #limitHandshake(longest: number): void {
    clearTimeout(this.#limit)
    this.#limit = setTimeout(() => this.#fail({ error: new Error('relay handshake timeout'), isError: true }), longest)
  }

  async #receive(data: unknown, handshake: RelayHandshake): Promise<void> {
    if (typeof data === 'string') {
      const result = await handshake.handleText(data)
      if (result.type === 'fail') throw new Error(`relay handshake failed: ${result.reason}`)
      if (result.type === 'established' && !this.#isOver) this.#establish(result)
      return
    }
    const message = data instanceof ArrayBuffer ? new Uint8Array(data) : data instanceof Uint8Array ? (data as Bytes) : null
    if (!message) return
    if (!this.#link) throw new Error('encrypted frame before handshake completed')
    await this.#link.receive(message)
    // From 16 KiB on the acknowledgement goes out at once; less than that waits for the timer of
    // 10 ms that `onBytes` has set.
    if (this.#receivedBytes - this.#acknowledgedBytes >= ackBytes) this.#acknowledge()
  }

  #establish(established: EstablishedChannel): void {
    clearInterval(this.#hello)
    clearTimeout(this.#limit)
    const link = createFrameLink({
      ...established,
      batchWindowMs: this.#options.batchWindowMs,
      transmit: (message) => this.#socket?.send(message),
      onBytes: ({ frameType, streamId }, size) => {
        if (frameType === types.DeliveryAck) throw new Error('unexpected downstream delivery acknowledgement')
        // Any bytes that arrive count as a sign of life, so a busy connection isn't given up
        // because its pong is late.
        this.#lastReceivedAt = Date.now()
        clearTimeout(this.#pong?.timer)
        this.#pong = null
        if (!established.flowControl || streamId === controlStream) return
        this.#receivedBytes += size
        this.#ack ??= setTimeout(() => this.#acknowledge(), ackDelay)
      },
      onFrame: (frame) => this.#handle(frame),
      onFail: (error) => this.#fail({ error }),
    })
    this.#link = link
    this.#channel = new TunnelChannel(link, () => this.#socket?.bufferedAmount ?? 0)
    this.#lastReceivedAt = Date.now()
    const interval = this.#options.pingIntervalMs ?? 30_000
    // Silence is only looked at on each tick. With 30 seconds and a last frame at second 10, the
    // tick at 30 sees 20 and waits; the one at 60 sees 50 and pings.
    this.#tick = setInterval(() => {
      if (Date.now() - this.#lastReceivedAt >= interval) this.#sendPing(this.#pingTimeout)
    }, interval)
    this.#events.onEstablished(this.#channel)
  }

  #handle({ frameType, streamId, payload }: ReceivedFrame): void {
    if (frameType === types.Ping) this.#link?.send(encodeTunnelFrame(types.Pong, streamId))
    else if (frameType === types.Pong) this.#events.onPong()
    else this.#channel?.streams.get(streamId)?.handleFrame(frameType, payload)
  }

  get #pingTimeout(): number {
    return this.#options.pingTimeoutMs ?? 15_000
  }

  #sendPing(longestWait: number): void {
    this.#link?.send(encodeTunnelFrame(types.Ping, controlStream))
    const due = Date.now() + longestWait
    // The earlier deadline wins. A probe shortens a ping that has 15 seconds left, but a regular
    // ping can't give a probe more time.
    if (this.#pong && this.#pong.due <= due) return
    clearTimeout(this.#pong?.timer)
    this.#pong = { timer: setTimeout(() => this.#fail({ error: new Error('relay keepalive timeout') }), longestWait), due }
  }

  #acknowledge(): void {
    clearTimeout(this.#ack)
    this.#ack = undefined
    if (this.#isOver || this.#receivedBytes === this.#acknowledgedBytes) return
    this.#acknowledgedBytes = this.#receivedBytes
    this.#link?.send(encodeDeliveryAck(this.#receivedBytes))
  }
}

function asError(cause: unknown): Error {
  return cause instanceof Error ? cause : new Error(String(cause))
}
