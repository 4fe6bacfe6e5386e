/*
 * Runs GuestScreen against a real HTTP server on a local socket, with two in-memory viewers in
 * place of WebSockets. The server holds each GET until a test calls show, and records the messages
 * that come by other methods. Viewer events are emitted synchronously, so some results can be
 * checked at once, while whatever passes through the server has to be polled for.
 */
import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import { json } from 'node:stream/consumers'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import type { WebSocket } from 'ws'
import type { MessageToService, ViewerMessage } from '../../src/contract/guest-surface'
import { GuestScreen } from './guest-screen'

const closers: (() => void)[] = []
// Taking the closers out of the list while running them keeps a later test from closing the same
// server twice.
afterEach(() => closers.splice(0).forEach((close) => close()))

/** A service that shows a picture when it is told to. */
async function startService() {
  const heard: MessageToService[] = []
  // The request and the picture can come in either order: asked is set when show waits for a GET,
  // open when a GET waits for show.
  let asked: ((response: ServerResponse) => void) | null = null
  let open: ServerResponse | null = null
  const server = createServer(async (request, response) => {
    if (request.method === 'GET') {
      if (asked) asked(response)
      else open = response
      asked = null
      return
    }
    const message = (await json(request)) as MessageToService
    heard.push(message)
    response.end(message.type === 'clipboard-read' ? 'copied there' : '')
  })
  const name = `screen-${randomUUID()}`
  const socketPath = process.platform === 'win32' ? String.raw`\\.\pipe\${name}` : join(tmpdir(), `${name}.sock`)
  await new Promise<void>((resolve) => server.listen(socketPath, resolve))
  // A GET still held open would keep the server from finishing its close, so the connections are
  // cut as well.
  closers.push(() => (server.closeAllConnections(), server.close()))
  return {
    heard,
    socketPath,
    server,
    isAsked: () => open !== null,
    async show(picture: string) {
      const response = open ?? (await new Promise<ServerResponse>((resolve) => (asked = resolve)))
      open = null
      response.writeHead(200, { 'content-type': 'image/png', 'x-width': 4, 'x-height': 3 }).end(picture)
    },
  }
}

class Viewer extends EventEmitter {
  /**
   * The screen sends only while readyState equals OPEN, so after close sets 3 nothing more is
   * recorded.
   */
  readonly OPEN = 1
  readyState = 1
  readonly heard: Record<string, unknown>[] = []
  readonly pictures: string[] = []
  send(data: string | Buffer) {
    if (typeof data === 'string') this.heard.push(JSON.parse(data))
    else this.pictures.push(String(data))
  }
  close() {
    this.readyState = 3
    this.emit('close')
  }
  say(message: ViewerMessage) {
    this.emit('message', Buffer.from(JSON.stringify(message)), false)
  }
  drawn() {
    // The screen ignores an ack whose seq isn't that of the frame this viewer got last.
    this.say({ type: 'ack', seq: this.heard.findLast(({ type }) => type === 'frame')!.seq as number })
  }
  get control() {
    return this.heard.findLast(({ type }) => type === 'control')
  }
}

async function openScreen() {
  const service = await startService()
  const screen = new GuestScreen({
    socketPath: service.socketPath,
    stopped: new AbortController().signal,
    onEnd: () => {},
    reasonOfEnd: (failure) => (failure ? 'failed' : 'stopped'),
  })
  const viewers = [new Viewer(), new Viewer()] as const
  for (const viewer of viewers) screen.add(viewer as unknown as WebSocket)
  return { service, viewers }
}

const modifiers = { alt: false, ctrl: false, meta: false, shift: false }
const press = (key: string) => ({ type: 'key' as const, action: 'down' as const, key, code: key, modifiers })

test('shows as many pictures as the quickest viewer can draw, and the others skip some', async () => {
  const {
    service,
    viewers: [quick, slow],
  } = await openScreen()
  await service.show('one')
  await expect.poll(() => slow.pictures).toEqual(['one'])
  // Neither viewer has drawn the first picture yet, so the screen must not have asked for another.
  expect(service.isAsked()).toBe(false)
  for (const picture of ['two', 'three']) {
    quick.drawn()
    await service.show(picture)
    await expect.poll(() => quick.pictures.at(-1)).toBe(picture)
  }
  // The slow viewer still has frame 1 while the screen is at 3. Its ack brings frame 3 at once,
  // without a poll, and 'two' is never sent to it.
  slow.drawn()
  expect(slow.pictures).toEqual(['one', 'three'])
})

test('whoever begins drives alone, copies alone, and leaves no key pressed', async () => {
  const {
    service,
    viewers: [first, second],
  } = await openScreen()
  await service.show('one')
  // The first input makes this viewer the driver, so the key and the clipboard request of the
  // second are dropped.
  first.say({ type: 'input', events: [press('Shift')] })
  second.say({ type: 'input', events: [press('x')] })
  second.say({ type: 'clipboard-read', id: 'a' })
  expect(first.control).toMatchObject({ controller: 'user', mine: true })
  expect(second.control).toMatchObject({ controller: 'user', mine: false })
  first.say({ type: 'clipboard-read', id: 'copy-1' })
  await expect.poll(() => first.heard.at(-1)).toEqual({ type: 'clipboard', id: 'copy-1', text: 'copied there' })
  // Shift is still held here. Leaving makes the screen send its release to the service before it
  // reports that nobody drives.
  first.close()
  expect(second.control).toMatchObject({ controller: 'none' })
  await expect.poll(() => service.heard.at(-1)).toEqual({ type: 'control', controller: 'none' })
  const keys = service.heard.flatMap((message) => (message.type === 'input' ? message.events : []))
  expect(keys).toMatchObject([
    { key: 'Shift', action: 'down' },
    { key: 'Shift', action: 'up' },
  ])
  // The first viewer left with its picture undrawn, which let the screen ask for the next one.
  // Cutting that pending request is the failure that the second viewer is told of.
  service.server.closeAllConnections()
  await expect.poll(() => second.heard.at(-1)).toEqual({ type: 'ended', reason: 'failed' })
})
