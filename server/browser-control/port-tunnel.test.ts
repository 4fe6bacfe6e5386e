/*
 * Starts the whole server beside a small HTTP site and speaks plain HTTP through a WebSocket to
 * see where the tunnel leads. Three ports cover the three outcomes: the site's, which answers, the
 * server's own, which is refused before any connection, and one where connecting fails. Both
 * listeners take a free port from the system, so runs side by side don't collide.
 */
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { WebSocket } from 'ws'
import { windowHeader } from '../../src/contract/window-header'
import { readEnvironment } from '../environment'
import { startServer } from '../start'

test('a socket leads to the programs of this machine, but not to this server', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'morvalen-ports-'))
  const site = createServer((_request, response) => response.end('Rolls')).listen(0, '127.0.0.1')
  await once(site, 'listening')
  const server = await startServer(readEnvironment({ PORT: '0', MORVALEN_DATA_DIR: folder, OPENCODE_URL: 'http://127.0.0.1:9' }), {
    info() {},
    warn() {},
  })
  onTestFinished(async () => {
    site.close()
    await server.close()
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  })
  /** Everything that is answered, until the other side closes. */
  const ask = async (port: number) => {
    const socket = new WebSocket(`${server.address.replace('http', 'ws')}/api/system/port-tunnel?port=${port}`, {
      headers: { [windowHeader]: '1' },
    })
    let answer = ''
    socket.on('message', (data) => (answer += String(data)))
    // `Connection: close` makes the site end the connection after its answer. That closes the
    // tunnel too, and `ask` waits for just that.
    socket.on('open', () => socket.send('GET / HTTP/1.1\r\nHost: localhost\r\nConnection: close\r\n\r\n'))
    const [code] = (await once(socket, 'close')) as [number]
    return { answer, code }
  }
  expect((await ask((site.address() as AddressInfo).port)).answer).toMatch(/^HTTP\/1.1 200 OK[^]*Rolls/)
  expect(await ask(Number(new URL(server.address).port))).toEqual({ answer: '', code: 1008 })
  // Nothing is expected to listen at port 1, so the connection fails and the tunnel closes with
  // 1011.
  expect(await ask(1)).toMatchObject({ answer: '', code: 1011 })
})
