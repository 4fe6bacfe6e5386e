/*
 * Tests when a failure reloads the page, with fake time and stubs for the page and its session
 * storage.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { reloadOnceForSignature } from './reload-once'

const reload = vi.fn()
const stored = new Map<string, string>()

beforeEach(() => {
  vi.useFakeTimers()
  reload.mockReset()
  stored.clear()
  // The helper returns at once where `window` is undefined.
  vi.stubGlobal('window', {})
  vi.stubGlobal('location', { reload })
  vi.stubGlobal('sessionStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  })
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/**
 * Counts all reloads of the test so far, so an unchanged number means that this failure caused
 * none. The reload sits in a timer, which has to run first.
 */
function fail(failure: unknown): number {
  reloadOnceForSignature(failure)
  vi.runAllTimers()
  return reload.mock.calls.length
}

test('a failure reloads once a minute, another one at once', () => {
  expect(fail(new TypeError('chat.js is gone'))).toBe(1)
  expect(fail(new TypeError('chat.js is gone'))).toBe(1)
  expect(fail(new TypeError('git.js is gone'))).toBe(2)
  // After the full minute `now - last.timestamp < reloadWindow` no longer holds, so the third
  // reload comes.
  vi.advanceTimersByTime(60_000)
  expect(fail(new TypeError('git.js is gone'))).toBe(3)
})

test('without a memory of the last reload it never reloads', () => {
  vi.stubGlobal('sessionStorage', {
    getItem: () => null,
    setItem: () => {
      throw new Error('full')
    },
  })
  // `setItem` throws before the timer is set.
  expect(fail('gone')).toBe(0)
})
