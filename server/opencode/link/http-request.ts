import { Agent as HttpAgent, request as httpRequest, type ClientRequest, type IncomingMessage } from 'node:http'
import { Agent as HttpsAgent, request as httpsRequest } from 'node:https'
import { Readable } from 'node:stream'

/** Where OpenCode answers, and the secret that opens it. Never to be logged or sent to a window. */
export type Target = { url: string; authorization: string | null }

/** Shorter than any server keeps an idle connection, so that no request goes out on one that is just being closed. */
const idleConnectionTime = 4_000
const longestConnecting = 10_000
/** In bytes. No text can be longer, and what runs in an isolated space may never come to an end. */
const largestAnswer = 2 ** 29

/** These headers are about one connection and mean nothing to whoever gets the answer. */
export const connectionHeaders = /^(connection|keep-alive|proxy-.*|te|trailer|transfer-encoding|upgrade)$/i

const pool = {
  'http:': new HttpAgent({ keepAlive: true, timeout: idleConnectionTime }),
  'https:': new HttpsAgent({ keepAlive: true, timeout: idleConnectionTime }),
}

export function basicAuthorization(user: string, password: string): string {
  return `Basic ${Buffer.from(`${user}:${password}`).toString('base64')}`
}

/** Sends a request over the pool. Waits for the answer as long as it takes: OpenCode may think for minutes. */
export async function sendRequest(target: Target, path: string, init: RequestInit): Promise<Response> {
  const body = await readWholeBody(init.body)
  const headers = new Headers(init.headers)
  if (body) headers.set('content-length', String(body.byteLength))
  return new Promise((resolve, reject) => {
    const fail = (error: unknown) => reject(init.signal?.aborted ? init.signal.reason : error)
    const request = openRequest(target, path, { method: init.method ?? 'GET', headers, signal: init.signal })
    request.on('error', fail)
    request.on('response', (answer) => toResponse(answer).then(resolve, fail))
    request.end(body)
  })
}

type RequestOptions = { method: string; headers: Headers; signal?: AbortSignal | null; ownConnection?: boolean }

export function openRequest(target: Target, path: string, { method, headers, signal, ownConnection }: RequestOptions): ClientRequest {
  const url = new URL(target.url + path)
  const protocol = url.protocol === 'https:' ? 'https:' : 'http:'
  if (target.authorization) headers.set('authorization', target.authorization)
  const request = (protocol === 'https:' ? httpsRequest : httpRequest)(url, {
    method,
    headers: Object.fromEntries(headers),
    agent: ownConnection ? false : pool[protocol],
    signal: signal ?? undefined,
  })
  request.on('socket', (socket) => {
    if (!socket.connecting) return
    // Coded as Node does it: nothing was sent.
    const giveUp = () =>
      request.destroy(Object.assign(new Error('The connection could not be made in time.'), { code: 'ERR_SOCKET_CONNECTION_TIMEOUT' }))
    const timer = setTimeout(giveUp, longestConnecting)
    socket.once('connect', () => clearTimeout(timer))
    socket.once('close', () => clearTimeout(timer))
  })
  return request
}

async function readWholeBody(body: RequestInit['body']): Promise<Uint8Array | undefined> {
  if (body == null) return undefined
  if (typeof body === 'string') return Buffer.from(body)
  return body instanceof Uint8Array ? body : new Uint8Array(await new Response(body).arrayBuffer())
}

/**
 * JSON and failures are read whole before they are handed on: many callers look only at the status, and a body that
 * nobody reads would keep its connection busy for ever. Everything else streams.
 */
async function toResponse(answer: IncomingMessage): Promise<Response> {
  const status = answer.statusCode ?? 502
  const headers = new Headers()
  for (let index = 0; index < answer.rawHeaders.length; index += 2) {
    const name = answer.rawHeaders[index] ?? ''
    if (!connectionHeaders.test(name)) headers.append(name, answer.rawHeaders[index + 1] ?? '')
  }
  const isWhole = status >= 300 || status === 204 || status === 205 || /\bjson\b/.test(answer.headers['content-type'] ?? '')
  if (!isWhole) return new Response(Readable.toWeb(answer) as ReadableStream<Uint8Array>, { status, headers })

  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of answer as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > largestAnswer) throw new Error('The answer is too large.')
    chunks.push(chunk)
  }
  return new Response(chunks.length > 0 ? Buffer.concat(chunks) : null, { status, headers })
}
