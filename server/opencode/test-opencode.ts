import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect } from 'vitest'
import { toolServerPath } from './experimental-calls'

type SeenRequest = { method: string; url: string; headers: IncomingMessage['headers']; body: string }
type Answer = (request: SeenRequest, response: ServerResponse) => void | Promise<void>

/** An OpenCode for tests: it has only the calls a test gives it, and sends the events it is told to. */
export class TestOpenCode {
  readonly password = 'correct horse'
  /** Every request whose whole body arrived, but for health checks and event streams. */
  readonly seen: SeenRequest[] = []
  readonly answers: Record<string, Answer> = {}
  /** By path: what it says of itself. */
  about: Record<string, unknown> = { '/api/info': { version: '2.1.0', pid: 1, urls: [], paths: { tmp: '/tmp' } } }
  /** How often a request was given up before it was answered. */
  abandoned = 0
  readonly #streams = new Set<ServerResponse>()
  readonly #server = createServer((request, response) => void this.#handle(request, response))
  #port = 0

  get address(): string {
    return `http://127.0.0.1:${this.#port}`
  }

  /** Starts again at the same address after `stop`. */
  async start(): Promise<this> {
    this.#server.listen(this.#port, '127.0.0.1')
    await once(this.#server, 'listening')
    this.#port = (this.#server.address() as AddressInfo).port
    return this
  }

  async stop(): Promise<void> {
    const closed = once(this.#server, 'close')
    this.#server.close()
    this.#server.closeAllConnections()
    await closed
  }

  get streams(): number {
    return this.#streams.size
  }

  /** Sets the answer to a call: "GET /api/model". */
  answer(call: string, body: unknown, status = 200): void {
    this.answers[call] = (_request, response) => sendJson(response, body, status)
  }

  send(type: string, data: Record<string, unknown> = {}): void {
    this.write(`data: ${JSON.stringify({ id: 'evt_1', created: 1, type, data })}\n\n`)
  }

  write(text: string): void {
    for (const stream of this.#streams) stream.write(text)
  }

  breakStreams(): void {
    for (const stream of this.#streams) stream.destroy()
    this.#streams.clear()
  }

  async #handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = request.url ?? ''
    if (request.headers.authorization !== `Basic ${btoa(`opencode:${this.password}`)}`) {
      response.writeHead(401, { 'www-authenticate': 'Basic' }).end()
      return
    }
    if (url in this.about) return sendJson(response, this.about[url])
    if (url === '/api/event') {
      this.#streams.add(response)
      response.on('close', () => this.#streams.delete(response))
      response.writeHead(200, { 'content-type': 'text/event-stream' }).flushHeaders()
      return
    }
    response.on('close', () => {
      if (!response.writableFinished) this.abandoned += 1
    })
    let body = ''
    try {
      for await (const chunk of request.setEncoding('utf8')) body += chunk
    } catch {
      return
    }
    const seen = { method: request.method ?? '', url, headers: request.headers, body }
    // The server offers its tools by itself, at a moment of its own.
    if (!url.startsWith(toolServerPath('morvalen'))) this.seen.push(seen)
    const answer = this.answers[`${seen.method} ${url.split('?')[0]}`]
    if (answer) await answer(seen, response)
    else response.writeHead(404, { 'content-type': 'text/html' }).end('<h1>Not found</h1>')
  }
}

export function sendJson(response: ServerResponse, body: unknown, status = 200): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(status === 204 ? undefined : JSON.stringify(body))
}

/** Waits until something holds, with patience for a machine that is busy with other tests. */
export function eventually<Value>(read: () => Value) {
  return expect.poll(read, { timeout: 10_000 })
}
