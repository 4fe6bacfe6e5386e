/*
 * Asks for one notice from two windows of the same browser and checks who may show it, before and
 * after the time in which repeats are held back.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createTestBrowser } from '../../shell/test-browser'

beforeEach(() => vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('of all windows only the first shows a notice, and the same one may come again later', async () => {
  const browser = createTestBrowser()
  const openWindow = async () => {
    browser.openWindow()
    return (await import('./allow-notification')).allowNotification
  }
  const [first, second] = [await openWindow(), await openWindow()]
  const ready = { kind: 'completion', tag: 'completion ses_1', runtimeKey: 'local' }
  expect([first(ready), first(ready), second(ready)]).toEqual([true, false, false])
  // Another kind and tag make another key; without a tag or session there is no key, so even a
  // repeat passes.
  const others = [{ ...ready, kind: 'error', tag: 'error ses_1' }, { title: 'Test' }, { title: 'Test' }]
  expect(others.map(second)).toEqual([true, true, true])
  // Past the 5000 ms, the second window's new showing holds back the first.
  vi.advanceTimersByTime(6_000)
  expect([second(ready), first(ready)]).toEqual([true, false])
  // Nothing piles up in the browser's storage.
  expect([...browser.values.keys()].filter((key) => key.startsWith('mv.notified.'))).toHaveLength(1)
})
