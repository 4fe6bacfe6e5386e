/*
 * Checks both relative labels against the same ages, and how the stopwatch clamps, floors and
 * pads.
 */
import { expect, test } from 'vitest'
import { formatRelativeTimeCompact, formatRelativeTimeShort, formatStopwatch } from './time-labels'

/**
 * Half past midnight, local time, on 5 March: 31 minutes earlier is already the day before, so the
 * short label says Yesterday while the compact one still counts minutes.
 */
const now = new Date(2026, 2, 5, 0, 30).getTime()
const minute = 60_000
const day = 24 * 60 * minute

test.each([
  [-minute, '1 min', 'Just now'],
  [29 * minute, '29 min', '29 min ago'],
  [31 * minute, '31 min', 'Yesterday'],
  [90 * minute, '1 h', 'Yesterday'],
  [6 * day, '6 d', 'Feb 27 2026'],
  [34 * day, '4 w', 'Jan 30 2026'],
  [40 * day, '1 mo', 'Jan 24 2026'],
  [400 * day, '1 y', 'Jan 29 2025'],
])('%i ms ago is "%s" and "%s"', (age, compact, short) => {
  expect([formatRelativeTimeCompact(now - age, now), formatRelativeTimeShort(now - age, now)]).toEqual([compact, short])
})

test('the stopwatch shows hours only when there are some', () => {
  expect([-5, 42_900, 3_909_000].map(formatStopwatch)).toEqual(['0:00', '0:42', '1:05:09'])
})
