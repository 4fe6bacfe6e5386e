/*
 * Checks, on a fake clock and with a bare event target as the window, that a recorded answer loses
 * its freshness once the network returns.
 */
import { expect, onTestFinished, test, vi } from 'vitest'

test('who answered at an address is asked again after a change of network', async () => {
  const page = new EventTarget()
  vi.stubGlobal('window', page)
  vi.resetModules()
  vi.useFakeTimers()
  onTestFinished(() => {
    vi.useRealTimers()
    vi.unstubAllGlobals()
  })
  const { readFreshProbe, recordProbe } = await import('./probe-cache')
  recordProbe('home', { status: 'ok', latencyMs: 1 })
  vi.advanceTimersByTime(1_000)
  expect(readFreshProbe('home')).toMatchObject({ status: 'ok' })
  // Only a second has passed, so age alone would still let the answer count.
  page.dispatchEvent(new Event('online'))
  expect(readFreshProbe('home')).toBeNull()
})
