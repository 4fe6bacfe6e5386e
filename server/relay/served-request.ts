/*
 * Turns one stream of a relay channel into an HTTP request to the local server and streams the
 * answer back as frames. The constructor checks the head and starts the request, handleFrame feeds
 * it the device's body, and #answer sends head, body pieces and end in that order. Both directions
 * slow down when the other side lags. `#isOver` is shared by all ways of finishing, so that the
 * stream is closed towards the device once.
 */
import { type ClientRequest, type IncomingMessage, request } from 'node:http'
import { acceptGzipHeader, bodyEncodingHeader, type RequestHead, tunnelFrameTypes as types } from '../../src/contract/relay'
import type { Bytes } from '../../src/lib/relay/bytes'
import { encodeRecord, type FrameType, splitBytes } from '../../src/lib/relay/tunnel-frames'
import type { HostChannel, ServedStream } from './host-channel'

/**
 * The comparison is exact: CONNECT is refused, and so is a lower-case "get".
 */
const methods = new Set(['GET', 'HEAD', 'POST', 'PUT', 'PATCH', 'DELETE', 'OPTIONS'])
/** These headers speak of a single connection, or of a browser's page that is not here. */
const droppedHeaders = new Set([
  'connection',
  'content-length',
  'cookie',
  'expect',
  'host',
  'keep-alive',
  'origin',
  'proxy-authenticate',
  'proxy-authorization',
  'proxy-connection',
  'referer',
  'set-cookie',
  'te',
  'trailer',
  'transfer-encoding',
  'upgrade',
  'accept-encoding',
  acceptGzipHeader,
])
/** A body that the server has not read yet. */
const mostUnreadBytes = 1024 * 1024

/** Hands a request of a device to the server and brings back the answer. */
export class ServedRequest implements ServedStream {
  /**
   * Stays null when the head was refused; later frames then find nothing to write to.
   */
  #request: ClientRequest | null = null
  /**
   * Set before the last frame goes out or the request is destroyed, since destroying raises
   * 'close' and would otherwise report a second ending.
   */
  #isOver = false
  #hasAnswer = false

  constructor(
    private readonly channel: HostChannel,
    private readonly id: number,
    { method, path, query, headers, hasBody }: RequestHead,
  ) {
    const { connect, port } = channel.server
    try {
      if (!methods.has(method) || !path.startsWith('/')) throw new Error('This request is not valid.')
      this.#request = request({
        createConnection: () => connect(channel.arrival),
        method,
        path: query ? `${path}?${query}` : path,
        headers: {
          ...Object.fromEntries(Object.entries(headers).filter(([name]) => !droppedHeaders.has(name.toLowerCase()))),
          host: `localhost:${port}`,
          // Node would send the body of a DELETE without saying where it ends.
          ...(hasBody && { 'transfer-encoding': 'chunked' }),
          'accept-encoding': headers[acceptGzipHeader] === '1' ? 'gzip' : 'identity',
        },
      })
    } catch {
      // After the constructor, when the stream is known.
      queueMicrotask(() => this.#abort('This request is not valid.'))
      return
    }
    this.#request.on('response', (answer) => void this.#answer(answer))
    // Once it answers, the answer itself tells whether it is whole.
    const noteEnd = () => this.#hasAnswer || this.#abort('The server did not answer.')
    this.#request.on('error', noteEnd)
    this.#request.on('close', noteEnd)
    // With a body the request stays open until StreamEnd arrives.
    if (!hasBody) this.#request.end()
  }

  handleFrame(frameType: FrameType, payload: Bytes): void {
    const sent = this.#request
    if (frameType === types.StreamAbort) {
      this.channel.close(this.id)
      this.end()
    } else if (!sent || sent.destroyed) return
    else if (frameType === types.StreamEnd) sent.end()
    else if (frameType === types.HttpBody && payload.length > 0 && !sent.writableEnded) {
      sent.write(payload)
      // At 1,048,576 unread bytes or more the device is held back. 'close' releases it too,
      // because a request that dies never drains.
      if (sent.writableLength < mostUnreadBytes) return
      const release = this.channel.holdDevice()
      sent.once('drain', release)
      sent.once('close', release)
    }
  }

  end(): void {
    this.#isOver = true
    this.#request?.destroy()
  }

  async #answer(answer: IncomingMessage): Promise<void> {
    this.#hasAnswer = true
    const status = answer.statusCode ?? 502
    const headers: Record<string, string> = {}
    for (const [name, value] of Object.entries(answer.headers)) {
      // The length is dropped from requests but kept for answers, where it still fits the bytes
      // passed on.
      if (value !== undefined && (name === 'content-length' || !droppedHeaders.has(name))) headers[name] = String(value)
    }
    // The body travels on still compressed, and the other header tells the device to unpack it.
    // The length goes as well, as it counts compressed bytes.
    if (headers['content-encoding'] === 'gzip') {
      headers[bodyEncodingHeader] = 'gzip'
      delete headers['content-encoding']
      delete headers['content-length']
    }
    this.channel.send(types.HttpResponse, this.id, encodeRecord({ status, headers }))
    try {
      for await (const chunk of answer as AsyncIterable<Buffer>) {
        for (const piece of splitBytes(chunk)) {
          // No further chunk is taken from the answer during this wait, so a slow device slows the
          // server's sending.
          await this.channel.untilThereIsRoom()
          // The stream may have ended during the wait.
          if (this.#isOver) return
          this.channel.send(types.HttpBody, this.id, piece)
        }
      }
    } catch {
      // The status has already been sent by now, so an abort is the one way left to tell that the
      // body is incomplete.
      return this.#abort('The server has broken off its answer.')
    }
    if (this.#isOver) return
    this.#isOver = true
    this.channel.send(types.StreamEnd, this.id)
    this.channel.close(this.id)
  }

  #abort(reason: string): void {
    if (this.#isOver) return
    this.#isOver = true
    this.channel.send(types.StreamAbort, this.id, encodeRecord({ reason }))
    this.channel.close(this.id)
    this.#request?.destroy()
  }
}
