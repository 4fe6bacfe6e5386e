/*
 * Checks the exact addresses that the builder makes, both direct ones and those that lead through
 * a local server. The stubbed `fetch` gives loopback addresses a different token from the rest, so
 * an address shows whose token it carries. Where a token matters, the test sets the endpoint and
 * then mints, because the builder only reads tokens that are already there.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { needsStreamedFetch, setRuntimeEndpoint } from './endpoint'
import { writeHostGlobal } from './host-globals'
import { ensureRealtimeAuthToken } from './url-token'
import { createRuntimeUrlBuilder, getRuntimeUrls, type RuntimeUrlBuilder } from './urls'

beforeEach(() => {
  vi.stubGlobal('fetch', async (url: string) =>
    Response.json({ token: url.startsWith('http://127.0.0.1') ? 'local' : 'T', expiresAt: Date.now() + 3_600_000 }),
  )
})

afterEach(() => {
  // Host globals outlast a test, and a leftover origin could bring the proxy into the next one.
  writeHostGlobal('__MORVALEN_LOCAL_ORIGIN__', undefined)
  vi.unstubAllGlobals()
})

describe('addresses of a server below a path', () => {
  // Name, call and expected address. Null and undefined values leave no trace in the query, and
  // `rawFile` turns a false option into undefined, which is why `download: false` doesn't appear.
  const cases: [string, (urls: RuntimeUrlBuilder) => string, string][] = [
    ['api', (urls) => urls.api('api/x', { a: 1, b: undefined, c: 'd e' }), 'https://s.test/m/api/x?a=1&c=d+e'],
    ['api with a query of its own', (urls) => urls.api('/api/x?y=1', { z: null }), 'https://s.test/m/api/x?y=1'],
    ['health', (urls) => urls.health(), 'https://s.test/m/health'],
    ['asset', (urls) => urls.assetWithUrlToken('/api/icon', 'own', { size: 2 }), 'https://s.test/m/api/icon?size=2&mv_url_token=own'],
    ['raw file', (urls) => urls.rawFile('/a&b', { download: false }), 'https://s.test/m/api/fs/raw?path=%2Fa%26b'],
    [
      'raw file from outside',
      (urls) => urls.rawFile('/a', { download: true, allowOutsideWorkspace: true, outsideFileGrant: 'g' }),
      'https://s.test/m/api/fs/raw?path=%2Fa&download=true&allowOutsideWorkspace=true&outsideFileGrant=g',
    ],
    ['stream', (urls) => urls.sse('/api/events', { browser: 1 }), 'https://s.test/m/api/events?browser=1&mv_url_token=T'],
    ['socket', (urls) => urls.websocket('/api/ws'), 'wss://s.test/m/api/ws?mv_url_token=T'],
  ]
  test.each(cases)('%s', async (_, build, expected) => {
    setRuntimeEndpoint({ apiBaseUrl: 'https://s.test/m/' })
    // Without a token `withToken` leaves the parameter out, and the stream and socket cases would
    // fail.
    await ensureRealtimeAuthToken()
    expect(build(getRuntimeUrls())).toBe(expected)
  })
})

test('a builder without bases follows the window, one with a base stays', () => {
  const following = createRuntimeUrlBuilder()
  const staying = createRuntimeUrlBuilder({ apiBaseUrl: 'https://stay.test' })
  // `apiBase` looks up the window's address at each call, so even a builder made before the switch
  // gives the new one, unless it has a base of its own.
  setRuntimeEndpoint({ apiBaseUrl: 'https://moved.test' })
  expect([following.api('/x'), staying.api('/x')]).toEqual(['https://moved.test/x', 'https://stay.test/x'])
})

test('streams that need extra headers go through the local server, and only those', async () => {
  writeHostGlobal('__MORVALEN_LOCAL_ORIGIN__', 'http://127.0.0.1:4780')
  setRuntimeEndpoint({ apiBaseUrl: 'https://s.test', requestHeaders: { 'x-key': 'k' } })
  await ensureRealtimeAuthToken()
  const socket = new URL(getRuntimeUrls().websocket('/api/ws'))
  expect(socket.href).toMatch(/^ws:\/\/127\.0\.0\.1:4780\/api\/morvalen\/realtime-proxy\/ws\?/)
  // The inner `T` is for the far server and travels inside `url`; the outer `local` is for the
  // proxy. `searchParams` has already undone the encoding of the inner address.
  expect(Object.fromEntries(socket.searchParams)).toEqual({ url: 'wss://s.test/api/ws?mv_url_token=T', mv_url_token: 'local' })
  expect(getRuntimeUrls().sse('/api/e')).toMatch(/^http:\/\/127\.0\.0\.1:4780\/api\/morvalen\/realtime-proxy\/sse\?url=https/)
  // An ordinary request can carry the headers itself and needs no detour.
  expect(getRuntimeUrls().api('/api/x')).toBe('https://s.test/api/x')
  expect(needsStreamedFetch()).toBe(false)

  setRuntimeEndpoint({ apiBaseUrl: 'https://s.test' })
  expect(getRuntimeUrls().sse('/api/e')).toMatch(/^https:\/\/s\.test/)

  // Without a local server in between, only a request of our own can carry the headers.
  writeHostGlobal('__MORVALEN_LOCAL_ORIGIN__', undefined)
  setRuntimeEndpoint({ apiBaseUrl: 'https://s.test', requestHeaders: { 'x-key': 'k' } })
  expect(getRuntimeUrls().sse('/api/e')).toMatch(/^https:\/\/s\.test/)
  expect(needsStreamedFetch()).toBe(true)
})
