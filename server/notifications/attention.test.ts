/*
 * Plays one device's reports against one held notice on a fake clock and checks after how many
 * milliseconds it is told, if at all. With any step, the device first reports itself active at 0.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createAttention } from './attention'

beforeEach(() => vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

type Step = [after: number, isActive: boolean, sentAgo?: number]

test.each<[string, Step[], told: number | null]>([
  ['is told at once who has no window open', [], 0],
  ['is not told who goes on looking', [[20_000, true]], null],
  ['is not told who turns away later', [[10_000, false]], null],
  ['is told who turned away just then', [[500, false]], 500],
  ['is told later whose window closed without a word', [[Infinity, false]], 75_000],
  [
    'is told although an old report comes late',
    [
      [500, false],
      [600, true, 1_000],
    ],
    500,
  ],
])('somebody %s', (_name, steps, told) => {
  const attention = createAttention()
  const start = Date.now()
  if (steps.length > 0) attention.note('desk', true, start)
  let toldAt: number | null = null
  attention.tellWhenAway('desk', () => (toldAt = Date.now() - start))
  // The step at Infinity is dropped here; it only makes the list non-empty, so the first report
  // still counts.
  for (const [after, isActive, sentAgo = 0] of steps.filter(([after]) => Number.isFinite(after))) {
    vi.setSystemTime(start + after)
    // A report sent at 600 with sentAgo 1000 is stamped -400, older than the one of 500, and is
    // ignored.
    attention.note('desk', isActive, start + after - sentAgo)
  }
  vi.advanceTimersByTime(200_000)
  expect(toldAt).toBe(told)
})
