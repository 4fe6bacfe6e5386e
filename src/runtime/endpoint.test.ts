/*
 * Checks how the window moves between servers, changes its way to one server and renews its token,
 * using the real endpoint modules with `fetch` and the relay tunnel replaced. The endpoint state
 * belongs to the module and isn't reset between tests, so a test that depends on it first sets the
 * server it starts from. Listeners outlive a test in the same way and are stopped by hand.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  changeRuntimeRoute,
  getApiBaseUrl,
  getRelayTunnel,
  getRuntimeKey,
  isSameRuntimeEndpoint,
  isSshForwarded,
  onRuntimeEndpointChanged,
  onRuntimeEndpointWillChange,
  renewClientToken,
  type RuntimeSwitchNotice,
  setRuntimeEndpoint,
} from './endpoint'
import { runtimeState } from './endpoint-state'
import { createApiClient } from './opencode/api-client'
import { runtimeFetch } from './request'
import { captureRuntime } from './runtime-guard'
import { registerRelayTunnels, type RelayTunnel } from './transport'
import { currentRuntimeUrlToken, ensureRealtimeAuthToken } from './url-token'
import { getRuntimeUrls } from './urls'

/**
 * Every replaced token request waits for this promise; a test swaps it to make an answer late.
 */
let mintDelay: Promise<void> = Promise.resolve()

beforeEach(() => {
  mintDelay = Promise.resolve()
  vi.stubGlobal('fetch', async (url: string) => {
    await mintDelay
    // The token names the host that was asked, so that a test can tell whose token an address
    // carries.
    return Response.json({ token: `token of ${new URL(url).host}`, expiresAt: Date.now() + 3_600_000 })
  })
})

afterEach(() => vi.unstubAllGlobals())

test('a switch is announced before anything changes and after everything has', () => {
  setRuntimeEndpoint({ apiBaseUrl: 'https://one.test', runtimeKey: 'host:one' })
  // Each entry builds an address at the moment of the call, which shows whether the old or the new
  // server was in force then.
  const seen: [string, string, RuntimeSwitchNotice][] = []
  const stops = [
    onRuntimeEndpointWillChange((notice) => seen.push(['before', getRuntimeUrls().api('/api'), notice])),
    onRuntimeEndpointChanged((notice) => seen.push(['after', getRuntimeUrls().api('/api'), notice])),
  ]
  setRuntimeEndpoint({ apiBaseUrl: ' https://two.test ' })
  const notice = {
    runtimeKey: 'url:https://two.test',
    previousRuntimeKey: 'host:one',
    apiBaseUrl: 'https://two.test',
    previousApiBaseUrl: 'https://one.test',
  }
  expect(seen).toEqual([
    ['before', 'https://one.test/api', notice],
    ['after', 'https://two.test/api', notice],
  ])

  for (const stop of stops) stop()
  // This switch would add two more entries if the listeners were still there.
  setRuntimeEndpoint({ apiBaseUrl: 'https://one.test' })
  expect(seen).toHaveLength(2)
})

test('the same server has one key however its address is written, and a blank key counts as none', () => {
  const keys = ['https://a.test', 'https://a.test/', 'https://A.test:443', 'https://a.test/sub'].map((apiBaseUrl) => {
    setRuntimeEndpoint({ apiBaseUrl, runtimeKey: ' ' })
    return getRuntimeKey()
  })
  expect(new Set(keys.slice(0, 3)).size).toBe(1)
  expect(keys[3]).not.toBe(keys[0])
})

test('the SSH mark stays only while the same server is announced again', () => {
  setRuntimeEndpoint({ apiBaseUrl: 'http://127.0.0.1:9000', sshForwarded: true })
  // Leaving the mark out takes it over only if address and key are both unchanged; the other port
  // below makes another server.
  setRuntimeEndpoint({ apiBaseUrl: 'http://127.0.0.1:9000' })
  expect(isSshForwarded()).toBe(true)
  setRuntimeEndpoint({ apiBaseUrl: 'http://127.0.0.1:9001' })
  expect(isSshForwarded()).toBe(false)
})

test('an address that is none is kept as it is, and an empty token is no token', () => {
  setRuntimeEndpoint({ apiBaseUrl: 'not an address', clientToken: ' ' })
  expect(getApiBaseUrl()).toBe('not an address')
  expect(runtimeState().clientToken).toBeNull()
})

test("the old server's URL token never reaches the new one, not even when it arrives late", async () => {
  setRuntimeEndpoint({ apiBaseUrl: 'https://one.test' })
  await ensureRealtimeAuthToken()
  // The plus signs are the blanks of "token of one.test" as a query writes them.
  expect(getRuntimeUrls().sse('/api/events')).toContain('token+of+one.test')

  let release = () => {}
  // The replaced `fetch` reads the delay when it is called, so this holds back the requests from
  // here on, including the one that the switch itself starts.
  mintDelay = new Promise((resolve) => (release = resolve))
  setRuntimeEndpoint({ apiBaseUrl: 'https://two.test' })
  // With the new token still on its way, the address has none at all, where the old one would have
  // gone to the wrong server.
  expect(getRuntimeUrls().sse('/api/events')).toBe('https://two.test/api/events')

  const late = ensureRealtimeAuthToken()
  // The window moves on while the token of two.test is pending; only then is the answer let
  // through, and it has to be refused.
  setRuntimeEndpoint({ apiBaseUrl: 'https://three.test' })
  release()
  await expect(late).rejects.toThrow('Runtime URL auth token response is stale')
  await ensureRealtimeAuthToken()
  expect(currentRuntimeUrlToken()).toBe('token of three.test')
})

test('a flow notices that the window has left its server', () => {
  setRuntimeEndpoint({ apiBaseUrl: 'https://one.test' })
  const runtime = captureRuntime()
  // A new token at the same address raises the state's generation, yet the flow still counts as
  // being on its server.
  setRuntimeEndpoint({ apiBaseUrl: 'https://one.test', clientToken: 'renewed' })
  expect(runtime.isCurrent()).toBe(true)
  setRuntimeEndpoint({ apiBaseUrl: 'https://two.test' })
  expect(() => runtime.assertCurrent()).toThrow('Runtime changed')
})

test('a repeated announcement is told apart from a move', () => {
  const same = { runtimeKey: 'a', previousRuntimeKey: 'a', apiBaseUrl: 'x', previousApiBaseUrl: 'x' }
  expect(isSameRuntimeEndpoint(same)).toBe(true)
  expect(isSameRuntimeEndpoint({ ...same, previousApiBaseUrl: 'y' })).toBe(false)
})

test('another way to the same server: what runs ends on the old one, what hangs is asked anew, and nobody hears of a switch', async () => {
  const asked: string[] = []
  const tunnel = {
    // Never answers by itself: the promise settles only when the request is aborted.
    fetch: (path: string, { signal }: { signal: AbortSignal }) => {
      asked.push(`relay ${path}`)
      return new Promise((_, reject) => signal.addEventListener('abort', () => reject(signal.reason)))
    },
    close: vi.fn(),
    closeWhenIdle: vi.fn(),
  } as unknown as RelayTunnel
  registerRelayTunnels(() => tunnel)
  const relay = { relayUrl: 'wss://relay.test', serverId: 'one', hostEncPubJwk: {} }
  setRuntimeEndpoint({ apiBaseUrl: 'https://page.test', runtimeKey: 'host:one', clientToken: 'mine', relay })
  vi.stubGlobal('fetch', async (url: string) => {
    asked.push(url)
    return Response.json({ token: 'token', expiresAt: Date.now() + 3_600_000 })
  })
  const client = createApiClient()
  const runtime = captureRuntime()
  const switched = vi.fn()
  const stops = [onRuntimeEndpointWillChange(switched), onRuntimeEndpointChanged(switched)]

  vi.useFakeTimers()
  const hanging = runtimeFetch('/api/slow')
  // The request has gone six seconds without an answer when the way changes, and the list below
  // shows it asked again by the new one.
  await vi.advanceTimersByTimeAsync(6_000)
  // The token is the same as before, so the change gives up a token request under way but keeps a
  // token that is there.
  changeRuntimeRoute({ apiBaseUrl: 'http://192.168.1.7:4780', clientToken: 'mine' })
  await vi.advanceTimersByTimeAsync(1)
  expect((await hanging).ok).toBe(true)
  vi.useRealTimers()
  // Only the address that is asked matters here, not whether the client accepts the answer.
  await client.server.info().catch(() => {})
  expect(asked.filter((url) => !url.includes('url-token'))).toEqual([
    'relay /api/slow',
    'http://192.168.1.7:4780/api/slow',
    'http://192.168.1.7:4780/api/info',
  ])
  expect([getRuntimeKey(), runtime.isCurrent(), getRelayTunnel()]).toEqual(['host:one', true, null])
  // The old tunnel may finish what still runs on it; closing it outright would cut that off.
  expect(tunnel.closeWhenIdle).toHaveBeenCalledOnce()
  expect(tunnel.close).not.toHaveBeenCalled()
  expect(switched).not.toHaveBeenCalled()

  // Signing in anew leaves address and key alone and is announced as a change of way, so the
  // listeners for a switch stay silent.
  renewClientToken('renewed')
  expect([getApiBaseUrl(), runtimeState().clientToken]).toEqual(['http://192.168.1.7:4780', 'renewed'])
  expect(switched).not.toHaveBeenCalled()

  for (const stop of stops) stop()
  setRuntimeEndpoint({ apiBaseUrl: 'https://two.test' })
  // Forgets the earlier requests, among them one for the same path, so that the last check sees
  // only what follows the move.
  asked.length = 0
  // The client was made for "host:one": after the move its call fails without any request going to
  // the new server.
  await expect(client.server.info()).rejects.toThrow()
  expect(asked.filter((url) => url.includes('info'))).toEqual([])
})
