/*
 * Takes one start of an extension through a window under fake time, then asks a second window
 * whether it counts as frozen. The rows differ in when, if at all, `pagehide` fires.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createTestBrowser } from '../../shell/test-browser'

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test.each([
  { end: 'is never heard of again', after: 0, isLeft: false, hasFrozen: true },
  { end: 'is left at once', after: 1_000, isLeft: true, hasFrozen: false },
  { end: 'is left after its script was stopped', after: 10_000, isLeft: true, hasFrozen: true },
])('a window that $end while an extension starts', async ({ after, isLeft, hasFrozen }) => {
  vi.useFakeTimers()
  const browser = createTestBrowser()
  browser.openWindow()
  const first = await import('./frozen-starts')
  first.noteStart('tour')
  vi.advanceTimersByTime(after)
  if (isLeft) window.dispatchEvent(new Event('pagehide'))
  // This minute puts the noted start past the five-second limit, so only a removed note can still
  // give false.
  vi.advanceTimersByTime(60_000)
  browser.openWindow()
  const next = await import('./frozen-starts')
  expect(next.hasFrozen('tour')).toBe(hasFrozen)
})
