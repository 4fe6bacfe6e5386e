/*
 * Runs the probe route in a test room against real HTTP servers on loopback ports that the system
 * picks. The first test takes the path where the route fetches the address itself. The second
 * names a folder of an isolated space, so the route gets its connection from the `spaces` service
 * it was given.
 */
import { createServer } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { expect, test } from 'vitest'
import { spaceDirectory } from '../../src/contract/space-folders'
import { serveTestRoom } from '../files/test-room'
import { probeRoom } from './probe-url'

test('says whether a server answers, whatever it answers, and follows it nowhere', async () => {
  const room = await serveTestRoom([probeRoom])
  const asked: string[] = []
  const server = createServer(({ url = '' }, response) => {
    asked.push(url)
    response.writeHead(url === '/moved' ? 302 : 500, { location: '/elsewhere' }).end('secret')
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const probe = async (url: string) => (await room.post('/api/system/probe-url', { url })).json()

  expect([await probe(`${address}/broken`), await probe(`${address}/moved`)]).toEqual([{ ok: true }, { ok: true }])
  // A redirect that was followed would add "/elsewhere" to this list.
  expect(asked).toEqual(['/broken', '/moved'])
  // Connections that are kept alive would hold up the close, and the next probe needs a port where
  // nobody listens.
  server.closeAllConnections()
  await new Promise((resolve) => server.close(resolve))
  expect(await probe(address)).toEqual({ ok: false })
  expect((await room.post('/api/system/probe-url', { url: 'file:///etc/passwd' })).status).toBe(400)
  await room.close()
})

test('a server in an isolated space is looked for there', async () => {
  const server = createServer((_request, response) => response.end('page'))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  const spaces = {
    connect: async (id: string, wanted: number) => {
      // Only port 5173 of this space leads to the server. So the probe of the server's real port
      // must fail, although a plain fetch on this machine would reach it.
      if (id !== 's-1' || wanted !== 5173) throw new Error('Nothing answers there')
      return connect(port, '127.0.0.1')
    },
  }
  const room = await serveTestRoom([probeRoom], { spaces: spaces as never })
  const probe = async (url: string) => (await room.post('/api/system/probe-url', { url, directory: spaceDirectory('s-1') })).json()
  expect([await probe('http://localhost:5173/'), await probe(`http://localhost:${port}/`)]).toEqual([{ ok: true }, { ok: false }])
  server.closeAllConnections()
  server.close()
  await room.close()
})
