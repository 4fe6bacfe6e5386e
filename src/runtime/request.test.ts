import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { windowHeader } from '../contract/window-header'
import { setRuntimeEndpoint } from './endpoint'
import { changeRuntimeState } from './endpoint-state'
import { encodeRequestHeaderValues, installRuntimeFetchPatch, runtimeFetch } from './request'
import { holdRequests } from './route-check'
import type { RelayTunnel } from './transport'
import { keepWindowKey } from './window-key'

type Sent = { url: string; method: string; headers: Headers }

let sent: Sent[] = []
let answer: (url: string) => Promise<Response> | Response

beforeEach(() => {
  // The count makes each answer differ: the first ends in 1, the second in 2. Equal texts
  // therefore prove a shared answer.
  answer = (url) => new Response(`${url} ${sent.length}`)
  vi.stubGlobal('fetch', async (input: string | URL | Request, init?: RequestInit) => {
    const request = new Request(input, init)
    sent.push({ url: request.url, method: request.method, headers: request.headers })
    return answer(request.url)
  })
  setRuntimeEndpoint({ apiBaseUrl: 'https://server.test/base', clientToken: 'secret', requestHeaders: { 'x-proxy-key': 'also secret' } })
  // Emptied last, so that nothing noted while the endpoint was set counts in a test.
  sent = []
})

afterEach(() => {
  vi.unstubAllGlobals()
  // The tunnel sits in module state, which outlasts a test; left there, it would swallow the
  // requests of the next one.
  changeRuntimeState({ relayTunnel: null })
})

test('equal reads at the same time cost one request, and everybody can read the whole answer', async () => {
  const read = () => runtimeFetch('/api/config').then((response) => response.text())
  // All three join before the answer comes, so `callers` is 3 and each gets a clone. A body can be
  // read only once, so handing out the same response would fail at the second `text()`.
  const [first, second, third] = await Promise.all([read(), read(), read()])
  expect(sent).toHaveLength(1)
  expect([second, third]).toEqual([first, first])
  // A shared read is forgotten as soon as it is answered, so this one asks the server again.
  await read()
  expect(sent).toHaveLength(2)
})

test.each([
  ['an abort signal', () => runtimeFetch('/api/config', { signal: new AbortController().signal })],
  ['another directory', () => runtimeFetch('/api/config', { directory: '/other' })],
  ['a method that changes something', () => runtimeFetch('/api/config', { method: 'POST' })],
])('a request with %s is never shared', async (_, send) => {
  // The plain read starts first, so there is one to join. The other directory stays apart because
  // it becomes part of the address, and with it of the key.
  await Promise.all([runtimeFetch('/api/config'), send(), send().catch(() => null)])
  expect(sent.length).toBeGreaterThan(1)
})

test('a failure reaches everybody who shares the read, and the next one tries again', async () => {
  answer = () => Promise.reject(new TypeError('no network'))
  const results = await Promise.allSettled([runtimeFetch('/api/config'), runtimeFetch('/api/config')])
  expect(results.map(({ status }) => status)).toEqual(['rejected', 'rejected'])
  // The rejected read has been forgotten like an answered one; otherwise the old failure would
  // come back here.
  answer = () => new Response('there')
  expect(await (await runtimeFetch('/api/config')).text()).toBe('there')
})

test('a read after a write does not join a read from before it', async () => {
  let stored = 'old'
  let release = () => {}
  const slow = new Promise<void>((resolve) => (release = resolve))
  answer = async (url) => {
    // Taken before the wait, like a server that looked up the value before the write and answers
    // late.
    const seen = stored
    if (url.endsWith('/setting') && sent.length === 1) await slow
    return new Response(seen)
  }
  const before = runtimeFetch('/api/setting')
  // Counts on the first read having reached the stub by now; otherwise it would see 'new' as well.
  stored = 'new'
  await runtimeFetch('/api/setting', { method: 'PUT', body: 'new' })
  // The finished write has cleared the shared reads, so this is a third request. Had it joined the
  // first, the test would hang, because `release` is called only afterwards.
  const after = await runtimeFetch('/api/setting')
  release()
  expect(await after.text()).toBe('new')
  expect(await (await before).text()).toBe('old')
})

// The first two rows name the same place, as a bare path and in full. The third has the right
// origin but lies outside the base path, and the fourth merely begins with the same text as the
// origin, so comparing prefixes would not do.
test.each([
  ['/api/config', 'https://server.test/base/api/config', true],
  ['https://server.test/base/api/config', 'https://server.test/base/api/config', true],
  ['https://server.test/elsewhere', 'https://server.test/elsewhere', false],
  ['https://server.test.evil/base/api/config', 'https://server.test.evil/base/api/config', false],
  ['https://other.test/api/config', 'https://other.test/api/config', false],
])('%s goes to %s, with the secrets: %s', async (target, url, withSecrets) => {
  await runtimeFetch(target)
  expect(sent[0]?.url).toBe(url)
  expect(sent[0]?.headers.get('authorization')).toBe(withSecrets ? 'Bearer secret' : null)
  expect(sent[0]?.headers.get('x-proxy-key')).toBe(withSecrets ? 'also secret' : null)
})

// URL parsers read two leading slashes as the start of a host, take a backslash for a slash and
// drop tabs. Each of these would thus name another host if it were passed on unchanged.
test.each(['//other.test/api', '/\\other.test/api', '/\t/other.test/api', '\\\\other.test/api'])(
  'a path like %j never leaves for another server',
  async (path) => {
    const addresses: string[] = []
    vi.stubGlobal('fetch', async (input: string) => {
      addresses.push(new URL(input, 'https://page.test').href)
      return new Response()
    })
    // Without a base the address stays relative, which is why the stub above resolves it against a
    // page.
    setRuntimeEndpoint({ apiBaseUrl: '', clientToken: 'secret' })
    await runtimeFetch(path)
    // The host name has to end up as the first folder of a path on the page's own server.
    expect(addresses.at(-1)).toMatch(/^https:\/\/page\.test\/other\.test/)
  },
)

test('query and directory go along, and what cannot travel in a header is encoded', async () => {
  await runtimeFetch('/api/files?depth=1', { query: { hidden: true, filter: undefined }, directory: '/home/jörg' })
  const [request] = sent
  // The order is the address's own query, then `query`, then the directory; `filter` is undefined
  // and drops out.
  expect(request?.url).toBe('https://server.test/base/api/files?depth=1&hidden=true&directory=%2Fhome%2Fj%C3%B6rg')
  expect(decodeURIComponent(request?.headers.get('x-opencode-directory') ?? '')).toBe('/home/jörg')
  expect(request?.headers.get('x-opencode-directory-encoding')).toBe('uri')
})

// Inner blanks and percent signs can travel, so the first row changes nothing. Once a single value
// needs encoding the whole list comes back, `accept` included. Only an encoded directory brings
// the extra header; `x-note` is encoded without one.
test.each([
  [{ 'x-opencode-directory': '/home/100% sure' }, undefined],
  [
    { 'X-OpenCode-Directory': '/家' },
    [
      ['X-OpenCode-Directory', '%2F%E5%AE%B6'],
      ['x-opencode-directory-encoding', 'uri'],
    ],
  ],
  [
    { 'x-opencode-directory': '/trailing ' },
    [
      ['x-opencode-directory', '%2Ftrailing%20'],
      ['x-opencode-directory-encoding', 'uri'],
    ],
  ],
  [
    { 'x-note': 'é', accept: '*/*' },
    [
      ['x-note', '%C3%A9'],
      ['accept', '*/*'],
    ],
  ],
  [undefined, undefined],
])('header values %j become %j', (headers, expected) => {
  expect(encodeRequestHeaderValues(headers)).toEqual(expected)
})

test('with a relay tunnel no request for the server touches the network', async () => {
  const paths: string[] = []
  const tunnel = {
    fetch: async (input: string | URL | Request, init?: RequestInit) => {
      paths.push(`${String(input)} ${new Headers(init?.headers).get('authorization')}`)
      return new Response('through the tunnel')
    },
  } as Partial<RelayTunnel> as RelayTunnel
  changeRuntimeState({ relayTunnel: tunnel })
  expect(await (await runtimeFetch('/api/config', { query: { a: 1 } })).text()).toBe('through the tunnel')
  // The tunnel gets the bare path, without host or base, and the token still goes along.
  expect(paths).toEqual(['/api/config?a=1 Bearer secret'])
  expect(sent).toEqual([])
  // The page's own files still come from the server that served the page, which is another one.
  await runtimeFetch('https://server.test/base/assets/icon.svg')
  // Below the base this path is `/assets/icon.svg`, which is not one that `runtimePath` knows, so
  // it goes past the tunnel and without the token.
  expect(sent[0]?.headers.get('authorization')).toBeNull()
})

test("code that calls the browser's fetch reaches the server too, and no one else hears the secrets", async () => {
  installRuntimeFetchPatch()
  await fetch('/api/config', { headers: { accept: 'text/plain' } })
  await fetch(new Request('https://server.test/base/api/session', { method: 'POST', body: 'text' }))
  await fetch('https://other.test/api/config')
  expect(sent.map(({ url, method, headers }) => [url, method, headers.get('authorization')])).toEqual([
    ['https://server.test/base/api/config', 'GET', 'Bearer secret'],
    ['https://server.test/base/api/session', 'POST', 'Bearer secret'],
    ['https://other.test/api/config', 'GET', null],
  ])
  // Adding the server's headers must not push out those of the caller.
  expect(sent[0]?.headers.get('accept')).toBe('text/plain')

  // Somebody else may have the server's address by now.
  let tell = () => {}
  holdRequests(new Promise<void>((resolve) => (tell = resolve)))
  const held = fetch('/api/config')
  // One turn of the timer lets waiting promise steps finish, so a fetch that ignored the hold
  // would already be in `sent`.
  await new Promise((resolve) => setTimeout(resolve))
  expect(sent).toHaveLength(3)
  tell()
  await held
  expect(sent).toHaveLength(4)
})

test.each([
  ['', () => {}],
  [
    ', also when the browser has no room to keep it',
    () => {
      throw new DOMException('Full', 'QuotaExceededError')
    },
  ],
])('the key that belongs to the cookie of the page goes with each call to its server, and to no other one%s', async (_when, refuse) => {
  // Starts with an outdated key. In the second case `setItem` throws before it stores anything, so
  // the old key remains there and still must not be sent.
  const stored = new Map([['mv.access.window-key', 'of a former sign-in']])
  vi.stubGlobal('location', new URL('https://page.test/'))
  vi.stubGlobal('localStorage', {
    getItem: (name: string) => stored.get(name) ?? null,
    removeItem: (name: string) => stored.delete(name),
    setItem(name: string, value: string) {
      refuse()
      stored.set(name, value)
    },
  })
  changeRuntimeState({ apiBaseUrl: 'https://page.test' })
  keepWindowKey('key')
  await runtimeFetch('/api/config')
  changeRuntimeState({ apiBaseUrl: 'https://server.test' })
  // Arrives while the window talks to another server, so it must not replace the page's key: the
  // third call expects 'key' again.
  keepWindowKey('of another server')
  await runtimeFetch('/api/config')
  changeRuntimeState({ apiBaseUrl: 'https://page.test' })
  await runtimeFetch('/api/config')
  expect(sent.map(({ headers }) => headers.get(windowHeader))).toEqual(['key', '1', 'key'])
})
