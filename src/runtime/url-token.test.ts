/*
 * Checks how URL tokens are requested, shared, renewed and dropped, using a stubbed `fetch` and a
 * clock that moves only when told to. The token state lives in the module and outlasts a test, so
 * the setup empties it each time. A test can then swap `answer` to change what the server says.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { setRuntimeEndpoint } from './endpoint'
import {
  clearRuntimeUrlToken,
  currentRuntimeUrlToken,
  ensureLocalRuntimeUrlToken,
  ensureRealtimeAuthToken,
  ensureRuntimeUrlToken,
  mintRuntimeUrlToken,
} from './url-token'

const hour = 3_600_000
let minted = 0
let answer: () => Response

beforeEach(async () => {
  vi.useFakeTimers()
  answer = () => Response.json({ token: `token ${(minted += 1)}`, expiresAt: Date.now() + hour })
  vi.stubGlobal(
    'fetch',
    vi.fn(async () => answer()),
  )
  setRuntimeEndpoint({ apiBaseUrl: 'https://server.test', clientToken: 'client token' })
  await ensureRealtimeAuthToken()
  clearRuntimeUrlToken()
  // Reset after the setup's own mint, so that the first token of a test is `token 1`.
  minted = 0
  vi.mocked(fetch).mockClear()
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('one token serves all who ask, until it is about to run out', async () => {
  await Promise.all([ensureRealtimeAuthToken(), ensureRealtimeAuthToken()])
  await ensureRealtimeAuthToken()
  expect(minted).toBe(1)
  // 30 seconds are left, fewer than the 60 that `isUsable` holds back, so a second token is
  // minted.
  vi.advanceTimersByTime(hour - 30_000)
  await ensureRealtimeAuthToken()
  expect(currentRuntimeUrlToken()).toBe('token 2')
})

test('the request names its scope and its authority', async () => {
  await mintRuntimeUrlToken('https://server.test/', 'guest:a b')
  const [url, init] = vi.mocked(fetch).mock.calls[0] ?? []
  expect(url).toBe('https://server.test/auth/url-token?scope=guest%3Aa%20b')
  expect(init).toMatchObject({ method: 'POST', credentials: 'include', headers: { Authorization: 'Bearer client token' } })
})

test.each([
  [() => new Response('', { status: 503 }), 'Failed to mint runtime URL auth token (503)'],
  [() => Response.json({ token: 7 }), 'Runtime URL auth token response was invalid'],
  [() => new Response('<html>'), 'Runtime URL auth token response was invalid'],
])('a refusal says why and leaves no token behind (%#)', async (refusal, message) => {
  // A good token comes first, so that the empty string at the end shows the failed mint clearing
  // it.
  await ensureRealtimeAuthToken()
  answer = refusal
  await expect(ensureRuntimeUrlToken('https://server.test')).rejects.toThrow(message)
  expect(currentRuntimeUrlToken()).toBe('')
})

test("the local server's token belongs to one origin; the newest request wins", async () => {
  await expect(ensureLocalRuntimeUrlToken('nowhere')).rejects.toThrow('Local runtime URL auth origin was invalid')
  const overtaken = ensureLocalRuntimeUrlToken('http://127.0.0.1:1')
  // Another origin gets its own request and replaces the first in `localMinting`; that is how the
  // first finds itself stale when its answer arrives.
  const newest = ensureLocalRuntimeUrlToken('http://127.0.0.1:2/')
  await expect(overtaken).rejects.toThrow('Local runtime URL auth token response is stale')
  await expect(newest).resolves.toMatch(/^token/)
})
