/*
 * Checks the rules of the gatekeeper by themselves first, then through a real web proxy on a local
 * port. Behind the proxy stands a site that sends back the body it gets and names the host it was
 * asked for, so a test sees both what arrived and how it was addressed. Name lookups are replaced,
 * which keeps the traffic on this machine. Tests change `network` and `services` between calls,
 * and the gatekeeper reads them anew for each connection.
 */
import { once } from 'node:events'
import { createServer, request, type Server } from 'node:http'
import { connect, createServer as createListener, type AddressInfo } from 'node:net'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { SpaceNetwork } from '../../../src/contract/spaces'
import { Gatekeeper, type Service } from './gatekeeper'
import { createWebProxy } from './web-proxy'

const ownAddress = vi.hoisted(() => ({ address: '203.0.113.7', cidr: '203.0.113.7/24', family: 'IPv4' }))
vi.mock('node:os', async (original) => ({ ...(await original<object>()), networkInterfaces: () => ({ eth0: [ownAddress] }) }))

// Every name but one leads to this machine, as if that were the internet.
vi.mock('../../notifications/push-address', async (original) => ({
  ...(await original<object>()),
  // Node.js may ask for all addresses as a list or for one as separate arguments, so both forms
  // are answered. EACCES is the code that the proxy turns into “blocked-address”.
  lookupPublic: (name: string, { all }: { all?: boolean }, callback: (error: Error | null, ...found: unknown[]) => void) => {
    if (name === 'internal.example.org') callback(Object.assign(new Error('internal'), { code: 'EACCES' }))
    else if (all) callback(null, [{ address: '127.0.0.1', family: 4 }])
    else callback(null, '127.0.0.1', 4)
  },
}))

// Names are compared in lower case and without a final dot, so “api.Example.org.” ends with
// “.example.org” and passes, while “notexample.org” lacks the dot before the domain. In allowlist
// mode the name is judged before the port, and an address is refused whatever it is. NaN stands
// for a port that could not be read: it fails the range check of open mode.
test.each([
  ['allowlist', 'example.org', 443, null],
  ['allowlist', 'api.Example.org.', 80, null],
  ['allowlist', 'notexample.org', 443, 'not-on-allowlist'],
  ['allowlist', 'example.org.evil.net', 443, 'not-on-allowlist'],
  ['allowlist', 'example.org', 22, 'port'],
  ['allowlist', '93.184.216.34', 443, 'not-a-name'],
  ['open', 'anything.net', 8443, null],
  ['open', 'anything.net', 25, 'port'],
  ['open', 'anything.net', Number.NaN, 'port'],
  ['open', '192.168.1.1', 443, 'blocked-address'],
  ['open', '::1', 443, 'blocked-address'],
  ['open', '203.0.113.7', 443, 'blocked-address'],
  ['open', '203.0.113.99', 443, 'blocked-address'],
] as const)('%s: %s at port %d gives %s', (mode, host, port, reason) => {
  const gatekeeper = new Gatekeeper(() => ({ mode, domains: ['example.org'] }))
  expect(gatekeeper.enter(host, port)).toBe(reason)
  expect(gatekeeper.journal.records.map(({ decision }) => decision)).toEqual(reason ? [`deny:${reason}`] : [])
})

test('the journal tells from when on it is whole', () => {
  const gatekeeper = new Gatekeeper(() => ({ mode: 'allowlist', domains: [] }))
  // The journal keeps 500 refusals. Of these 503 the first three fall out, so the oldest one left
  // is for port 4, and `since` moves up to its time.
  for (let port = 1; port <= 503; port += 1) gatekeeper.enter('example.org', port)
  const { records, dropped, since } = gatekeeper.journal
  expect([records.length, records[0]!.port, dropped, since]).toEqual([500, 4, 3, records[0]!.at])
})

let site: Server
let port: number
let proxy: ReturnType<typeof createListener>
let network: SpaceNetwork
let gatekeeper: Gatekeeper
let services: Service[]

beforeAll(async () => {
  site = createServer((asked, answer) => asked.pipe(answer.writeHead(200, { 'x-host': asked.headers.host ?? '' }))).listen(0, '127.0.0.1')
  await once(site, 'listening')
  port = (site.address() as AddressInfo).port
})
// A new gatekeeper for each test means an empty journal and no connections counted from before.
// The function returned here runs after the test.
beforeEach(async () => {
  network = { mode: 'open', domains: [] }
  services = []
  gatekeeper = new Gatekeeper(
    () => network,
    undefined,
    () => services,
  )
  // Without half-open connections, the proxy would close its side as soon as a client has finished
  // sending, and the answer could be lost.
  proxy = createListener({ allowHalfOpen: true }, createWebProxy(gatekeeper)).listen(0, '127.0.0.1')
  await once(proxy, 'listening')
  return () => proxy.close()
})
afterAll(() => site.close())

const proxyPort = () => (proxy.address() as AddressInfo).port

async function post(address: string, body: string, headers = {}): Promise<{ status?: number; host?: unknown; text: string }> {
  const sent = request({ port: proxyPort(), method: 'POST', path: address, headers, agent: false }).end(body)
  const [answer] = await once(sent, 'response')
  let text = ''
  for await (const piece of answer) text += piece
  return { status: answer.statusCode, host: answer.headers['x-host'], text }
}

async function tunnel(host: string, text: string): Promise<string> {
  const connection = connect({ port: proxyPort(), allowHalfOpen: true })
  connection.write(`CONNECT ${host} HTTP/1.1\r\nhost: ${host}\r\n\r\n`)
  let heard = ''
  for await (const piece of connection) {
    heard += piece
    // Sends the text once the tunnel stands, and ends only the sending side, so the loop goes on
    // to collect the answer. After a refusal this never matches, and the loop ends when the proxy
    // closes.
    if (heard === 'HTTP/1.1 200 Connection established\r\n\r\n') connection.end(text)
  }
  return heard
}

test('requests and tunnels reach what is allowed, and nothing else', async () => {
  const body = 'x'.repeat(300_000)
  // The proxy puts the host of the address in place of the header that the client sent, or an
  // allowed name could open a page of another one.
  expect(await post(`http://site.example.org:${port}/`, body, { host: 'other.example.org' })).toEqual({
    status: 200,
    host: `site.example.org:${port}`,
    text: body,
  })
  // For HTTP/1.0 the site answers without chunks and then closes, so what is heard ends in exactly
  // “hello”.
  expect(await tunnel(`site.example.org:${port}`, 'POST / HTTP/1.0\r\ncontent-length: 5\r\n\r\nhello')).toMatch(/established[^]*hello$/)
  expect(await post('http://internal.example.org/', '')).toMatchObject({ status: 403, text: expect.stringContaining('blocked-address') })
  expect(await tunnel('internal.example.org:443', '')).toMatch(/^HTTP\/1.1 403 [^]*blocked-address/)
  network = { mode: 'allowlist', domains: ['example.org'] }
  expect(await post('http://elsewhere.net/', '')).toMatchObject({ status: 403, text: expect.stringContaining('not-on-allowlist') })
  expect(await tunnel('elsewhere.net:443', '')).toMatch(/^HTTP\/1.1 403 [^]*not-on-allowlist/)
  expect(await post('/', '')).toMatchObject({ status: 400 })
  // Each refused name stands here twice, once for the request and once for the tunnel. The request
  // for “/” is turned down before the gatekeeper is asked, so it leaves no record.
  expect(gatekeeper.journal.records.map(({ host }) => host)).toEqual([
    'internal.example.org',
    'internal.example.org',
    'elsewhere.net',
    'elsewhere.net',
  ])
})

test('a service of the user’s own is reached by the name that it has in the space, also when only few domains are', async () => {
  network = { mode: 'allowlist', domains: [] }
  // Both services pass the empty allowlist, but only the user's own is looked up in the ordinary
  // way. The other still goes through the public lookup, which refuses it.
  services = [
    { name: 'server.example', host: 'localhost', port, isOfUser: true },
    { name: 'internal.example.org', host: 'internal.example.org', port, isOfUser: false },
  ]
  expect(await post(`http://server.example:${port}/`, 'hello')).toEqual({ status: 200, host: `localhost:${port}`, text: 'hello' })
  expect(await tunnel(`server.example:${port}`, 'POST / HTTP/1.0\r\ncontent-length: 5\r\n\r\nhello')).toMatch(/established[^]*hello$/)
  expect(await post(`http://internal.example.org:${port}/`, '')).toMatchObject({
    status: 403,
    text: expect.stringContaining('blocked-address'),
  })
  // No service has port 81, yet the name belongs to one that lies elsewhere, and that is checked
  // before the allowlist.
  expect(await post('http://server.example:81/', '')).toMatchObject({ status: 403, text: expect.stringContaining('blocked-address') })
})

test('what an agent or a site sends to do harm ends its own connection at most', async () => {
  const hostile = createListener((connection) => {
    connection
      .on('error', () => {})
      .once('data', (asked) =>
        connection.end(
          String(asked).includes('/status') ? 'HTTP/1.1 099 No\r\n\r\n' : 'HTTP/1.1 200 OK\r\ntrailer: x\r\ncontent-length: 2\r\n\r\nok',
        ),
      )
  }).listen(0, '127.0.0.1')
  await once(hostile, 'listening')
  const place = `site.example.org:${(hostile.address() as AddressInfo).port}`
  // “%ff” can't be decoded as UTF-8, which makes Node.js throw unless the proxy empties the user
  // name first.
  expect(await post(`http://%ff@${place}/`, '')).toMatchObject({ status: 200, text: 'ok' })
  expect(await post(`http://${place}/`, 'body', { trailer: 'x', 'transfer-encoding': 'chunked' })).toMatchObject({ status: 200 })
  expect(await post(`http://${place}/status`, '')).toMatchObject({ status: 502 })
  expect(await tunnel(':80', '')).toMatch(/^HTTP\/1.1 403/)
  hostile.close()
})
