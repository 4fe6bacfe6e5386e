/*
 * Drives `followServerUpdates` with fake timers, a stubbed `document` and a mocked check, and
 * reads the newest state it told. One run goes through a failed look, hours in a hidden window, a
 * look that succeeds, and the end after `stop`.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { followServerUpdates, type ServerUpdate } from './follow-server-updates'

const { fetchCheck } = vi.hoisted(() => ({ fetchCheck: vi.fn() }))
vi.mock('../../shell/updates/update-check', () => ({ fetchServerUpdateCheck: fetchCheck }))

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('a server is asked soon, then each hour while somebody looks, and not once the window has left it', async () => {
  vi.useFakeTimers()
  const page = { visibilityState: 'visible' }
  vi.stubGlobal('document', page)
  const told: ServerUpdate[] = []
  fetchCheck.mockRejectedValueOnce(new Error('Server responded with 503')).mockResolvedValue({ available: true, version: '2.0.0' })
  const stop = followServerUpdates((update) => told.push(update))
  await vi.advanceTimersByTimeAsync(3_000)
  expect(told.at(-1)).toEqual({ info: null, isChecking: false, error: 'Server responded with 503' })
  // Three looks come due while the page is hidden. Each skips the request but sets the next timer,
  // so the count stays at 1.
  page.visibilityState = 'hidden'
  await vi.advanceTimersByTimeAsync(3 * 3_600_000)
  expect(fetchCheck).toHaveBeenCalledTimes(1)
  page.visibilityState = 'visible'
  await vi.advanceTimersByTimeAsync(3_600_000)
  expect(told.at(-1)).toEqual({ info: { available: true, version: '2.0.0' }, isChecking: false, error: null })
  stop()
  await vi.advanceTimersByTimeAsync(3_600_000)
  expect(fetchCheck).toHaveBeenCalledTimes(2)
})
