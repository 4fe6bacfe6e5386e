/*
 * Carries a request and its answer over one stream of a shared channel and gives the caller an
 * ordinary `Response`. The request is first reduced to head fields and a body read in chunks; then
 * the channel is awaited and an `Exchange` takes over. That sends the head, the body pieces and
 * the end of the stream, while incoming frames build the answer independently of how far the
 * sending has come. Success, failure and abort all pass through `#finish`, which gives the stream
 * back to the channel.
 */
import {
  abortRecord,
  acceptGzipHeader,
  bodyEncodingHeader,
  type RequestHead,
  responseHead,
  tunnelFrameTypes as types,
} from '../../contract/relay'
import type { Bytes } from '../../lib/relay/bytes'
import { decodeRecord, encodeRecord, encodeTunnelFrame, splitBytes } from '../../lib/relay/tunnel-frames'
import { networkFailure, type TunnelChannel } from './tunnel-channel'

type Body = AsyncIterable<Uint8Array> | null
type RequestDescriptor = Omit<RequestHead, 'hasBody'> & { body: Body; signal: AbortSignal | null }

/** Only what follows it counts. */
const anyServer = 'http://localhost'
const statusesWithoutBody = [204, 205, 304]

export type AwaitChannel = (signal: AbortSignal | null) => Promise<TunnelChannel>

/** Sends a request through the tunnel. Takes and answers what the browser's fetch does. */
export async function fetchThroughTunnel(
  awaitChannel: AwaitChannel,
  input: string | URL | Request,
  init: RequestInit = {},
): Promise<Response> {
  const request = await describeRequest(input, init)
  request.signal?.throwIfAborted()
  const channel = await awaitChannel(request.signal)
  // The signal may have fired during the wait, and an abort listener added afterwards would not be
  // called for it.
  request.signal?.throwIfAborted()
  return new Promise((resolve, reject) => new Exchange(channel, request, resolve, reject))
}

async function describeRequest(input: string | URL | Request, init: RequestInit): Promise<RequestDescriptor> {
  const base = input instanceof Request ? input : null
  const { pathname, search } = new URL(base?.url ?? String(input), anyServer)
  const method = (init.method ?? base?.method ?? 'GET').toUpperCase()
  const headers = new Headers(base?.headers)
  // Laid over the Request's headers name by name; those that `init` does not mention stay.
  new Headers(init.headers ?? undefined).forEach((value, name) => headers.set(name, value))
  const { body, contentType } = init.body == null ? await readRequestBody(base, method) : readBody(init.body)
  if (contentType && !headers.has('content-type')) headers.set('content-type', contentType)
  return {
    method,
    path: pathname,
    query: search.slice(1),
    headers: Object.fromEntries(headers),
    body,
    signal: init.signal ?? base?.signal ?? null,
  }
}

/** Not every browser tells of a request whether it has a body. */
async function readRequestBody(request: Request | null, method: string): Promise<{ body: Body; contentType?: string }> {
  if (!request || method === 'GET' || method === 'HEAD') return { body: null }
  // Reads the whole body into memory and uses up the Request. No bytes count as no body, so
  // `hasBody` becomes false.
  const bytes = new Uint8Array(await request.arrayBuffer())
  return { body: bytes.length > 0 ? once(bytes) : null }
}

function readBody(body: BodyInit): { body: Body; contentType?: string } {
  if (typeof body === 'string') return { body: once(new TextEncoder().encode(body)), contentType: 'text/plain;charset=UTF-8' }
  if (body instanceof ReadableStream) return { body: readChunks(body) }
  // Copied: the caller may go on writing into it.
  if (body instanceof ArrayBuffer) return { body: once(new Uint8Array(body.slice(0))) }
  // A view may cover only part of its buffer: with offset 4 and length 8 in 16 bytes, just those 8
  // are sent.
  if (ArrayBuffer.isView(body)) return { body: once(new Uint8Array(body.buffer, body.byteOffset, body.byteLength).slice()) }
  // Blobs, forms and the like are serialised by `Response`, which also supplies the content type,
  // such as the multipart boundary that a form cannot be read without.
  const serialised = new Response(body)
  return { body: readChunks(serialised.body!), contentType: serialised.headers.get('content-type') ?? undefined }
}

async function* once(bytes: Uint8Array): AsyncGenerator<Uint8Array> {
  yield bytes
}

async function* readChunks(stream: ReadableStream<Uint8Array>): AsyncGenerator<Uint8Array> {
  const reader = stream.getReader()
  // Leaving the consuming loop early also ends up in `finally`, so an exchange that stops sending
  // releases its source.
  try {
    for (;;) {
      const { done, value } = await reader.read()
      if (done) return
      yield value
    }
  } finally {
    // Whoever writes into it must learn that nobody reads on.
    reader.cancel().catch(() => {})
  }
}

// ---- one request and its answer

class Exchange {
  readonly #id: number
  #isFinished = false
  /**
   * Stays null until a head with a body has come. From then on errors go into this stream, because
   * the promise is already settled.
   */
  #answer: ReadableStreamDefaultController<Bytes> | null = null
  #hasHead = false

  constructor(
    private readonly channel: TunnelChannel,
    private readonly request: RequestDescriptor,
    private readonly resolve: (response: Response) => void,
    private readonly reject: (error: unknown) => void,
  ) {
    // On a channel that has died meanwhile, `fail` comes in a microtask, thus after `#id` is set
    // and the constructor is through.
    this.#id = channel.openStream({
      handleFrame: (frameType, payload) => this.#handle(frameType, payload),
      fail: (error) => this.#fail(networkFailure(error.message)),
    })
    request.signal?.addEventListener('abort', this.#abort)
    const { method, path, query, body } = request
    // Packed answers are asked for only where they can be unpacked again.
    const headers = typeof DecompressionStream === 'undefined' ? request.headers : { ...request.headers, [acceptGzipHeader]: '1' }
    channel.send(encodeTunnelFrame(types.HttpRequest, this.#id, encodeRecord({ method, path, query, headers, hasBody: body !== null })))
    // Not awaited, as the answer may begin before the body is out. Errors of the body's source are
    // caught inside.
    void this.#sendBody(body)
  }

  async #sendBody(body: Body): Promise<void> {
    const send = (piece?: Uint8Array) => this.channel.send(encodeTunnelFrame(types.HttpBody, this.#id, piece))
    let isEmpty = true
    try {
      for await (const chunk of body ?? []) {
        for (const piece of splitBytes(chunk)) {
          await this.channel.untilThereIsRoom()
          // Checked after the wait, during which the answer may have ended, the caller aborted or
          // the channel died.
          if (this.#isFinished || this.channel.dead) return
          send(piece)
          isEmpty = false
        }
        if (this.#isFinished) return
      }
    } catch (error) {
      return this.#giveUp('request body failed', networkFailure(error instanceof Error ? error.message : String(error)))
    }
    if (this.#isFinished) return
    // The head has announced a body, so one that yielded no piece is still represented by a single
    // empty frame.
    if (body && isEmpty) send()
    this.channel.send(encodeTunnelFrame(types.StreamEnd, this.#id))
  }

  #handle(frameType: number, payload: Bytes): void {
    // A second head matches no branch and is ignored. An end of the stream counts as success only
    // once a head has come.
    if (frameType === types.HttpResponse && !this.#hasHead) this.#begin(payload)
    else if (frameType === types.HttpBody) this.#answer?.enqueue(payload)
    else if (frameType === types.StreamEnd && this.#hasHead) {
      this.#finish()
      this.#answer?.close()
    } else if (frameType === types.StreamEnd) this.#fail(networkFailure('tunnel stream ended before response head'))
    else if (frameType === types.StreamAbort) {
      this.#fail(networkFailure(decodeRecord(abortRecord, payload)?.reason ?? 'stream aborted by host'))
    }
  }

  #begin(payload: Bytes): void {
    const head = decodeRecord(responseHead, payload)
    if (!head) return this.#giveUp('malformed response head', networkFailure('malformed response head'))
    this.#hasHead = true
    // Taken out of the headers, since the caller receives the body already unpacked.
    const { [bodyEncodingHeader]: encoding, ...headers } = head.headers
    if (statusesWithoutBody.includes(head.status)) {
      // `Response` throws if one of these statuses comes with a body, even an empty one. Finishing
      // here also stops a request body still being sent.
      this.#finish()
      return this.resolve(new Response(null, { status: head.status, headers }))
    }
    const packed = new ReadableStream<Bytes>({
      // `start` runs while the stream is being constructed, so the controller is there before the
      // next frame is handled.
      start: (controller) => void (this.#answer = controller),
      cancel: () => this.#giveUp('response body cancelled'),
    })
    const body = encoding === 'gzip' ? packed.pipeThrough(new DecompressionStream('gzip')) : packed
    this.resolve(new Response(body, { status: head.status, headers }))
  }

  readonly #abort = (): void => {
    this.#giveUp('aborted', this.request.signal?.reason ?? new DOMException('The request was aborted', 'AbortError'))
  }

  /** Tells the server, too. */
  #giveUp(reason: string, error?: unknown): void {
    // The abort frame has to go out before `#finish` closes the stream. Without an error, as when
    // the reader cancels the body, nobody is left to be told.
    if (this.#isFinished) return
    this.channel.send(encodeTunnelFrame(types.StreamAbort, this.#id, encodeRecord({ reason })))
    if (error) this.#fail(error)
    else this.#finish()
  }

  #fail(error: unknown): void {
    if (this.#isFinished) return
    this.#finish()
    if (this.#answer) this.#answer.error(error)
    else this.reject(error)
  }

  #finish(): void {
    this.#isFinished = true
    // A signal may outlive many requests and would otherwise hold on to each finished exchange.
    this.request.signal?.removeEventListener('abort', this.#abort)
    this.channel.closeStream(this.#id)
  }
}
