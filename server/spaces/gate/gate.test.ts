import { once } from 'node:events'
import { createServer, request, type Server } from 'node:http'
import { connect, createServer as createListener, type AddressInfo } from 'node:net'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import type { SpaceNetwork } from '../../../src/contract/spaces'
import { Gatekeeper } from './gatekeeper'
import { createWebProxy } from './web-proxy'

// Every name but one leads to this machine, as if that were the internet.
vi.mock('../../notifications/push-address', async (original) => ({
  ...(await original<object>()),
  lookupPublic: (name: string, { all }: { all?: boolean }, callback: (error: Error | null, ...found: unknown[]) => void) => {
    if (name === 'internal.example.org') callback(Object.assign(new Error('internal'), { code: 'EACCES' }))
    else if (all) callback(null, [{ address: '127.0.0.1', family: 4 }])
    else callback(null, '127.0.0.1', 4)
  },
}))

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
] as const)('%s: %s at port %d gives %s', (mode, host, port, reason) => {
  const gatekeeper = new Gatekeeper(() => ({ mode, domains: ['example.org'] }))
  expect(gatekeeper.enter(host, port)).toBe(reason)
  expect(gatekeeper.journal.records.map(({ decision }) => decision)).toEqual(reason ? [`deny:${reason}`] : [])
})

test('the journal tells from when on it is whole', () => {
  const gatekeeper = new Gatekeeper(() => ({ mode: 'allowlist', domains: [] }))
  for (let port = 1; port <= 503; port += 1) gatekeeper.enter('example.org', port)
  const { records, dropped, since } = gatekeeper.journal
  expect([records.length, records[0]!.port, dropped, since]).toEqual([500, 4, 3, records[0]!.at])
})

let site: Server
let port: number
let proxy: ReturnType<typeof createListener>
let network: SpaceNetwork
let gatekeeper: Gatekeeper

beforeAll(async () => {
  site = createServer((asked, answer) => asked.pipe(answer.writeHead(200, { 'x-host': asked.headers.host ?? '' }))).listen(0, '127.0.0.1')
  await once(site, 'listening')
  port = (site.address() as AddressInfo).port
})
beforeEach(async () => {
  network = { mode: 'open', domains: [] }
  gatekeeper = new Gatekeeper(() => network)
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
    if (heard === 'HTTP/1.1 200 Connection established\r\n\r\n') connection.end(text)
  }
  return heard
}

test('requests and tunnels reach what is allowed, and nothing else', async () => {
  const body = 'x'.repeat(300_000)
  expect(await post(`http://site.example.org:${port}/`, body, { host: 'other.example.org' })).toEqual({ status: 200, host: `site.example.org:${port}`, text: body })
  expect(await tunnel(`site.example.org:${port}`, 'POST / HTTP/1.0\r\ncontent-length: 5\r\n\r\nhello')).toMatch(/established[^]*hello$/)
  expect(await post('http://internal.example.org/', '')).toMatchObject({ status: 403, text: expect.stringContaining('blocked-address') })
  expect(await tunnel('internal.example.org:443', '')).toMatch(/^HTTP\/1.1 403 [^]*blocked-address/)
  network = { mode: 'allowlist', domains: ['example.org'] }
  expect(await post('http://elsewhere.net/', '')).toMatchObject({ status: 403, text: expect.stringContaining('not-on-allowlist') })
  expect(await tunnel('elsewhere.net:443', '')).toMatch(/^HTTP\/1.1 403 [^]*not-on-allowlist/)
  expect(await post('/', '')).toMatchObject({ status: 400 })
  expect(gatekeeper.journal.records.map(({ host }) => host)).toEqual(['internal.example.org', 'internal.example.org', 'elsewhere.net', 'elsewhere.net'])
})
