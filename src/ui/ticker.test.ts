/*
 * Checks with fake timers that the shared ticker changes its pace with its listeners and stops
 * after the last one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { subscribeTicker, tickerCount } from './ticker'

beforeEach(() => {
  // Without a `window` the ticker starts no interval.
  vi.stubGlobal('window', globalThis)
  vi.useFakeTimers()
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('runs no faster than its listeners need, and not at all without any', () => {
  const seconds: number[] = []
  const beats: number[] = []
  const stopSeconds = subscribeTicker({ rate: 'second', notify: (_, count) => seconds.push(count) })
  vi.advanceTimersByTime(2000)
  expect(seconds).toEqual([0, 1, 2])

  const stopBeats = subscribeTicker({ rate: 'beat', notify: (_, count) => beats.push(count) })
  vi.advanceTimersByTime(1000)
  // Two seconds are 8 beats, told at once on subscribing; four more follow.
  expect(beats).toEqual([8, 9, 10, 11, 12])
  expect(seconds).toEqual([0, 1, 2, 3])

  // Left in the middle of a second, the next count is still the next whole one.
  vi.advanceTimersByTime(250)
  // At 13 beats the pace drops to seconds, and the next tick rounds up to 16, second 4.
  stopBeats()
  vi.advanceTimersByTime(1000)
  expect(seconds).toEqual([0, 1, 2, 3, 4])

  stopSeconds()
  expect(vi.getTimerCount()).toBe(0)
  expect(tickerCount('beat')).toBe(0)
})
