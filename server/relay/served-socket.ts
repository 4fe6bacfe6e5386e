/*
 * Connects one stream of a relay channel to a web socket at the local server. Messages from the
 * device come in through handleFrame, and those of the server go out through #passOn, which pauses
 * the socket while the channel is full. Whichever side ends first sets `#isOver`, and the events
 * that follow from closing the socket then send nothing more.
 */
import type { z } from 'zod'
import { WebSocket } from 'ws'
import { closeRecord, type socketOpenRecord, tunnelFrameTypes as types } from '../../src/contract/relay'
import { type Bytes, decodeText } from '../../src/lib/relay/bytes'
import { decodeRecord, encodeRecord, encodeSocketMessage, type FrameType } from '../../src/lib/relay/tunnel-frames'
import type { HostChannel, ServedStream } from './host-channel'

/** Opens a web socket at the server for a device, and carries what both say. */
export class ServedSocket implements ServedStream {
  #socket: WebSocket | null = null
  #isOver = false

  constructor(
    private readonly channel: HostChannel,
    private readonly id: number,
    { path, query, protocols }: z.output<typeof socketOpenRecord>,
  ) {
    const { connect, port } = channel.server
    let socket: WebSocket
    try {
      const address = new URL(`ws://localhost:${port}`)
      // Set as parts of the address, so that a path such as "//b/c" stays a path on localhost and
      // can't name another host.
      address.pathname = path
      address.search = query
      socket = new WebSocket(address, protocols, { createConnection: () => connect(channel.arrival) as never, perMessageDeflate: false })
    } catch {
      queueMicrotask(() => this.#abort('This socket can not be opened.'))
      return
    }
    this.#socket = socket
    socket.on('open', () => this.#isOver || channel.send(types.WsOpened, id))
    socket.on('message', (data: Buffer, isBinary) => this.#passOn(isBinary ? data : data.toString()))
    // With a listener for this event ws leaves the refused request open; #abort ends it.
    socket.on('unexpected-response', (_request, { statusCode }) => this.#abort(`The server refused the socket (${statusCode}).`))
    socket.on('error', () => this.#abort('The socket broke off.'))
    // ws raises 'close' after 'error' too. By then #abort has set `#isOver`, and the device hears
    // of one ending.
    socket.on('close', (code, reason) => {
      if (this.#isOver) return
      this.#isOver = true
      channel.send(types.WsClose, id, encodeRecord({ code, reason: reason.toString() }))
      channel.close(id)
    })
  }

  handleFrame(frameType: FrameType, payload: Bytes): void {
    // ws throws when something is sent while it is still connecting.
    const isOpen = this.#socket?.readyState === WebSocket.OPEN
    if (frameType === types.WsText && isOpen) this.#socket?.send(decodeText(payload))
    else if (frameType === types.WsBinary && isOpen) this.#socket?.send(payload)
    else if (frameType === types.StreamAbort || frameType === types.WsClose) {
      // Without a readable record this counts as a normal close, 1000 with no reason.
      const { code = 1000, reason = '' } = decodeRecord(closeRecord, payload) ?? {}
      this.#isOver = true
      this.channel.close(this.id)
      try {
        // ws throws for 1006, for example, which stands for a lost connection and may not be sent.
        this.#socket?.close(code, reason)
      } catch {
        // Not every number may be said.
        this.#socket?.close()
      }
    }
  }

  end(): void {
    this.#isOver = true
    this.#socket?.terminate()
  }

  #passOn(message: string | Buffer): void {
    if (this.#isOver) return
    // All frames of a message go out together; room is looked for after the last one.
    for (const frame of encodeSocketMessage(this.id, message)) this.channel.sendFrame(frame)
    if (this.channel.hasRoom) return
    this.#socket?.pause()
    void this.channel.untilThereIsRoom().then(() => this.#socket?.resume())
  }

  #abort(reason: string): void {
    if (this.#isOver) return
    this.#isOver = true
    this.channel.send(types.StreamAbort, this.id, encodeRecord({ reason }))
    this.channel.close(this.id)
    this.#socket?.terminate()
  }
}
