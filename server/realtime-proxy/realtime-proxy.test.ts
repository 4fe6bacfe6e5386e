/*
 * Runs two servers on this computer: a small one that answers HTTP and WebSocket requests only
 * when they carry `x-key: k`, and the real one, whose proxy is asked for addresses of the first.
 * The first test registers the base address with that header, then reads streams and talks over a
 * socket through the proxy. Both tests share the two servers, so the registration still holds when
 * the second runs, and its refusals come from the way of the caller.
 */
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { WebSocketServer } from 'ws'
import { proxiedServersPath, proxiedSocketPath, proxiedStreamPath } from '../../src/contract/realtime-proxy'
import { createVisitor } from '../access/test-visitor'
import { readEnvironment } from '../environment'
import { type RunningServer, startServer } from '../start'

let folder: string
let own: RunningServer
let other: Server
let address: string

/** Behind something that wants to see a key. */
beforeAll(async () => {
  other = createServer(({ headers, url }, answer) => {
    if (headers['x-key'] !== 'k') return void answer.writeHead(403).end()
    // A redirect out of the base: the proxy has to turn the 302 into a failure of its own instead
    // of following it.
    if (url === '/below/moved') return void answer.writeHead(302, { location: 'http://localhost:1/' }).end()
    if (url === '/below/page') return void answer.writeHead(200, { 'content-type': 'text/html' }).end('<script>steal()</script>')
    // Echoes the path, so that a test can see which address arrived.
    answer.writeHead(200, { 'content-type': 'text/event-stream' }).end(`data: ${url}\n\n`)
  })
  const sockets = new WebSocketServer({ noServer: true })
  other.on('upgrade', (request, socket, head) => {
    if (request.headers['x-key'] !== 'k') return void socket.destroy()
    sockets.handleUpgrade(request, socket, head, (opened) =>
      opened.on('message', (data, isBinary) => {
        // A code and a reason of its own, to see that both come through the proxy unchanged.
        if (String(data) === 'end') opened.close(3001, 'done')
        else opened.send(data, { binary: isBinary })
      }),
    )
  })
  other.listen(0, '127.0.0.1')
  await once(other, 'listening')
  address = `http://127.0.0.1:${(other.address() as AddressInfo).port}/below`
  folder = await mkdtemp(join(tmpdir(), 'morvalen-proxy-'))
  own = await startServer(readEnvironment({ PORT: '0', MORVALEN_DATA_DIR: folder, OPENCODE_URL: 'http://127.0.0.1:9' }), {
    info() {},
    warn() {},
  })
})
afterAll(async () => {
  await own.close()
  other.close()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
})

const streamOf = (url: string) => `${proxiedStreamPath}?url=${encodeURIComponent(url)}`

test('streams and sockets get the headers of their server, and no other address does', async () => {
  const page = createVisitor(own.services)
  const read = async (url: string) => (await fetch(own.address + streamOf(url))).text()
  expect(await read(`${address}/api/event`)).toContain('may not be reached')
  await page.ask('POST', proxiedServersPath, { url: address, headers: { 'x-key': 'k' } })
  expect(await read(`${address}/api/event`)).toBe('data: /below/api/event\n\n')
  // Each differs from the registered base in another way: by path, by host and port, by scheme.
  for (const elsewhere of [address.replace('below', 'beside'), 'http://localhost:1/', 'file:///etc/passwd']) {
    expect(await read(elsewhere)).toContain('may not be reached')
  }
  expect(await read(`${address}/moved`)).toContain('does not answer')
  expect(await read(`${address}/page`)).toContain('does not tell its events')

  // Registered as `http` and asked for as `ws`: one registration covers both.
  const socket = await page.openSocket(`${proxiedSocketPath}?url=${encodeURIComponent(`${address.replace('http', 'ws')}/ws`)}`)
  socket.send('hello')
  expect(String((await once(socket, 'message'))[0])).toBe('hello')
  socket.send('end')
  expect(await once(socket, 'close')).toEqual([3001, Buffer.from('done')])
})

test('devices that come from elsewhere reach nothing through this computer', async () => {
  const token = (await createVisitor(own.services).ask<{ token: string }>('POST', '/api/client-auth/clients', { label: 'Phone' })).body
    .token
  // The device has a token of its own, yet its way is `relay`, and both routes ask for `machine`.
  const phone = createVisitor(own.services, { way: 'relay' }, token)
  expect((await phone.ask('POST', proxiedServersPath, { url: 'http://localhost:1', headers: {} })).status).toBe(403)
  expect((await phone.ask('GET', streamOf(`${address}/api/event`))).status).toBe(403)
})
