/*
 * Starts the runtime side the way a page does, with different globals set by the host, and checks
 * which runtime key, API address and first reconnect come out. `start` writes the globals before
 * it bootstraps, since they are read during that call, and remembers them in `injected` so that
 * the cleanup can take them away again. The modules that would reach a relay host or watch the
 * route are mocks, and the clock is fake, so the ten-second limit passes without waiting.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { bootstrapRuntimeApis, waitForInitialReconnect } from './bootstrap'
import { getRuntimeKey, onRuntimeEndpointChanged } from './endpoint'
import { type HostGlobal, writeHostGlobal } from './host-globals'
import { opencodeClient } from './opencode/client'
import { getRuntimeUrls } from './urls'

type Injected = Partial<Record<HostGlobal, unknown>>

let injected: Injected = {}
/**
 * Mock factories are moved above the imports and run before ordinary constants have a value, so
 * the two functions they hand out must be hoisted as well.
 */
const { reconnect, keepRoute } = vi.hoisted(() => ({
  reconnect: vi.fn((_hostId: string): Promise<void> => Promise.resolve()),
  keepRoute: vi.fn(),
}))
vi.mock('./hosts/reconnect-relay-host', () => ({ reconnectRelayHost: reconnect }))
vi.mock('./hosts/keep-route', () => ({ keepRoute }))

function start(globals: Injected) {
  injected = globals
  for (const [name, value] of Object.entries(globals)) writeHostGlobal(name as HostGlobal, value)
  return bootstrapRuntimeApis()
}

beforeEach(() => {
  vi.useFakeTimers()
  // Whatever the bootstrap asks for is answered at once with a failure, so no test depends on a
  // server that runs.
  vi.stubGlobal('fetch', async () => Response.json({}, { status: 503 }))
})

afterEach(async () => {
  // The bootstrap imports the route watcher without awaiting it. Unless that import is over before
  // the mocks are cleared, its late call would be counted in the next test.
  await vi.dynamicImportSettled()
  // Only the globals of the latest start are known here, so a test that starts twice with
  // different ones would leave the first set behind.
  for (const name of Object.keys(injected)) writeHostGlobal(name as HostGlobal, undefined)
  reconnect.mockClear()
  keepRoute.mockClear()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const local = { __MORVALEN_DESKTOP__: {}, __MORVALEN_LOCAL_ORIGIN__: 'http://127.0.0.1:4780/' }
const away = { ...local, __MORVALEN_API_BASE_URL__: ' https://away.test ' }

// The last column is the host id that the reconnect is called with: an empty text means no
// particular host, and undefined that no reconnect happens at all. The first row differs from the
// local origin by a trailing slash only, so both have the same origin and the key is `local`. In
// the last row the flag is the text 'true'; only the boolean counts, so the reconnect still runs.
test.each<[string, Injected, string, string | undefined]>([
  ["the desktop's own server", { ...local, __MORVALEN_API_BASE_URL__: 'http://127.0.0.1:4780' }, 'local', ''],
  ['a saved host', { ...away, __MORVALEN_RELAY_HOST_ID__: 'h1', __MORVALEN_EXPLICIT_RUNTIME__: true }, 'host:h1', 'h1'],
  [
    'the host the shell started on',
    { ...away, __MORVALEN_DESKTOP_BOOT_OUTCOME__: { target: 'remote', status: 'ok', hostId: 'h2', url: 'https://away.test' } },
    'host:h2',
    'h2',
  ],
  ['an address alone', away, 'url:https://away.test', ''],
  ['a final address', { ...away, __MORVALEN_EXPLICIT_RUNTIME__: true }, 'url:https://away.test', undefined],
  ['an address that only a text calls final', { ...away, __MORVALEN_EXPLICIT_RUNTIME__: 'true' }, 'url:https://away.test', ''],
])('the page starts with %s', async (_, globals, runtimeKey, reconnected) => {
  // Listens from before the start, because choosing the first server must not look like a switch
  // to those who react to one.
  const switched = vi.fn()
  const stop = onRuntimeEndpointChanged(switched)
  start(globals)
  expect(getRuntimeKey()).toBe(runtimeKey)
  expect(getRuntimeUrls().api('/api')).toBe(`${String(globals.__MORVALEN_API_BASE_URL__).trim()}/api`)
  expect(opencodeClient.getBaseUrl()).toBe(getRuntimeUrls().api('/api'))
  await waitForInitialReconnect()
  expect(reconnect.mock.calls.map(([hostId]) => hostId)).toEqual(reconnected === undefined ? [] : [reconnected])
  expect(switched).not.toHaveBeenCalled()
  stop()
})

test('in client mode nobody else is taken for the server that does not answer', () => {
  // The boot outcome is remote, not ok, and there is no local origin. The injected localhost
  // address is therefore passed over for one where nothing is expected to answer.
  start({
    __MORVALEN_DESKTOP__: {},
    __MORVALEN_API_BASE_URL__: 'http://localhost:4780',
    __MORVALEN_DESKTOP_BOOT_OUTCOME__: { target: 'remote', status: 'unreachable', hostId: 'h2', url: 'https://away.test' },
  })
  expect([getRuntimeKey(), getRuntimeUrls().api('/api')]).toEqual(['disconnected', 'http://127.0.0.1:1/api'])
})

test('a host that never answers holds the page for ten seconds only, and from then on its network is watched', async () => {
  // This reconnect never settles, so only the limit can end the race: 9,900 ms is still short of
  // it, and 200 more make 10,100, past the 10,000.
  reconnect.mockReturnValueOnce(new Promise(() => {}))
  start({ ...away, __MORVALEN_RELAY_HOST_ID__: 'h1' })
  let settled = false
  void waitForInitialReconnect().then(() => (settled = true))
  await vi.advanceTimersByTimeAsync(9_900)
  expect(settled).toBe(false)
  await vi.advanceTimersByTimeAsync(200)
  expect(settled).toBe(true)
  await vi.waitFor(() => expect(keepRoute).toHaveBeenCalledOnce())
})

test('what the browser keeps for one server is not taken for that of another at the same address', () => {
  vi.stubGlobal('location', new URL('http://home.test:4780'))
  const startFrom = (ids: string) => {
    vi.stubGlobal('document', { querySelector: () => ({ content: ids }) })
    start({})
    return getRuntimeKey()
  }
  // One map serves as local storage for all four starts, so each finds what the earlier ones have
  // noted.
  const values = new Map<string, string>()
  const localStorage = {
    getItem: (key: string) => values.get(key) ?? null,
    setItem: (key: string, value: string) => values.set(key, value),
  }
  vi.stubGlobal('window', { localStorage })
  expect(startFrom('home')).toBe('url:http://home.test:4780')
  expect(startFrom('office')).toBe('url:http://home.test:4780#office')
  // It has taken a new identity since.
  expect(startFrom('renewed home')).toBe('url:http://home.test:4780')
  // The former id is gone now. The key can only stay the same because the start before has already
  // linked the new id to this server.
  expect(startFrom('renewed')).toBe('url:http://home.test:4780')
})
