/*
 * Plays a change of network with a server at a plain http address that never answers, and records
 * each address that is asked. Since nothing there proves who answers, `keepRoute` has to hold both
 * a new request and a token request under way, and none may reach the old address afterwards.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { setRuntimeEndpoint } from '../endpoint'
import { runtimeFetch } from '../request'
import { nowhere } from '../server-address'
import { mintRuntimeUrlToken } from '../url-token'
import { keepRoute } from './keep-route'
import { installDesktopShell } from './test-desktop-shell'

afterEach(() => {
  vi.restoreAllMocks()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('in a new network nothing is sent until it is known who answers, however long that takes', async () => {
  vi.useFakeTimers()
  // The real timeout does not follow the fake clock; this one does.
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((time) => {
    const late = new AbortController()
    setTimeout(() => late.abort(new DOMException('Too late', 'TimeoutError')), time)
    return late.signal
  })
  const page = new EventTarget()
  vi.stubGlobal('window', page)
  const asked: string[] = []
  vi.stubGlobal('fetch', (address: string, { signal }: RequestInit) => {
    asked.push(address)
    if (address.startsWith(nowhere)) return Promise.reject(new TypeError('Failed to fetch'))
    // Never answers, and ends only when its caller gives up.
    return new Promise((_resolve, reject) => signal?.addEventListener('abort', () => reject(signal.reason as Error)))
  })
  const desk = { id: 'desk', label: 'Desk', url: 'http://10.0.0.1', clientToken: 'secret', serverId: 'desk' }
  const shell = installDesktopShell({ hosts: [desk], defaultHostId: 'desk' })
  shell.ready = new Promise(() => {})
  setRuntimeEndpoint({ apiBaseUrl: desk.url, clientToken: desk.clientToken, runtimeKey: 'host:desk' })
  await vi.advanceTimersByTimeAsync(0)
  // Its first try gets no answer, and the second one falls into the new network.
  const minting = mintRuntimeUrlToken(desk.url).catch(() => 'no token')
  await vi.advanceTimersByTimeAsync(1_000)
  const before = asked.length
  // With a quiet time of a minute, only the `online` event can start a check within this test.
  const stop = keepRoute(60_000)
  page.dispatchEvent(new Event('online'))
  const call = runtimeFetch('/api/version').catch(() => 'no answer')
  await vi.advanceTimersByTimeAsync(11_000)
  // After 11 seconds both requests still wait.
  expect(asked.length).toBe(before)
  await vi.advanceTimersByTimeAsync(10_000)
  expect([await call, await minting]).toEqual(['no answer', 'no token'])
  // Without a relay a failed check ends in `cutOff`, so what was held goes to `nowhere` and fails
  // there.
  expect(asked.slice(before).filter((address) => address.startsWith(desk.url))).toEqual([])
  stop()
  shell.remove()
})
