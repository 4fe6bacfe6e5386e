/*
 * Pins down how distances are rounded and which zone a time is told in.
 */
import { expect, test } from 'vitest'
import { writeServerText } from '../../contract/write-server-text'
import { formatDistance, formatRun } from './describe-task'

// Ninety minutes stay minutes, since hours begin at two.
test.each([
  [20, 'now'],
  [90 * 60, 'in 90 min.'],
  [5 * 3600, 'in 5 hr.'],
  [-3 * 24 * 3600, '3 days ago'],
])('a run %d seconds away is %s', (seconds, text) => {
  expect(formatDistance(seconds * 1000, 0)).toBe(text)
})

test('a time in a zone that nobody knows is told in the own one, by name', () => {
  const own = Intl.DateTimeFormat().resolvedOptions().timeZone
  const language = { locale: 'en', translate: () => '' }
  // The misspelt zone is meant: it must not throw, but fall back.
  expect(formatRun(0, '24h', { timezone: 'Europe/Berln' })).toContain(`(${own})`)
  expect(writeServerText({ time: 0, timezone: 'Europe/Berln' }, language)).toContain(`(${own})`)
  // Tokyo is nine hours ahead of UTC, so time 0 is 09:00 there.
  expect(formatRun(0, '24h', { timezone: 'Asia/Tokyo' })).toMatch(/09:00$/)
})
