/*
 * Holds schedules against fixed moments with known answers. One table asks for the runs after a
 * given start, one sorts cron texts into accepted and refused, and one wants the reason for a
 * refusal to name the value at fault.
 */
import { expect, test } from 'vitest'
import { findScheduleFault, isCronExpression, nextRuns } from './schedule-times'
import type { TaskSchedule } from './scheduled-tasks'

const berlin = { timezone: 'Europe/Berlin' }

// In the first case the start, 08:00Z, is 10:00 in Berlin, so 09:00 has passed and 18:00, which is
// 16:00Z, comes first.
test.each<[string, TaskSchedule, string, string[]]>([
  [
    'two times a day',
    { kind: 'daily', ...berlin, times: ['18:00', '09:00'] },
    '2026-06-01T08:00:00Z',
    ['06-01T16:00', '06-02T07:00', '06-02T16:00'],
  ],
  [
    'weekdays',
    { kind: 'weekly', ...berlin, times: ['09:00'], weekdays: [1, 5] },
    '2026-06-01T08:00:00Z',
    ['06-05T07:00', '06-08T07:00', '06-12T07:00'],
  ],
  [
    'a time left out in spring',
    { kind: 'daily', ...berlin, times: ['02:30'] },
    '2026-03-28T12:00:00Z',
    ['03-29T01:30', '03-30T00:30', '03-31T00:30'],
  ],
  [
    'a time that comes twice',
    { kind: 'daily', ...berlin, times: ['02:30'] },
    '2026-10-24T12:00:00Z',
    ['10-25T00:30', '10-26T01:30', '10-27T01:30'],
  ],
  ['every hour', { kind: 'cron', ...berlin, cron: '0 * * * *' }, '2026-10-25T00:10:00Z', ['10-25T01:00', '10-25T02:00', '10-25T03:00']],
  ['one day', { kind: 'once', ...berlin, date: '2026-06-01', time: '09:00' }, '2026-05-01T00:00:00Z', ['06-01T07:00']],
  ['a day that is over', { kind: 'once', ...berlin, date: '2026-06-01', time: '09:00' }, '2026-06-01T07:00:00Z', []],
  [
    'a day in two years',
    { kind: 'once', timezone: 'Pacific/Kiritimati', date: '2028-01-01', time: '00:30' },
    '2026-01-01T00:00:00Z',
    ['12-31T10:30'],
  ],
])('%s', (_what, schedule, from, expected) => {
  // "2026-06-01T16:00:00.000Z" becomes "06-01T16:00", so the year is not compared: the run in
  // Kiritimati, 14 hours ahead of UTC, is on 2027-12-31.
  expect(nextRuns(schedule, Date.parse(from), 3).map((time) => new Date(time).toISOString().slice(5, 16))).toEqual(expected)
})

// Six fields are a form with seconds that the parser knows, so the field count has to refuse them.
// "61" has the right count and fails in the parser.
test.each([
  ['*/5 * * * *', true],
  ['0 9 * * mon-thu', true],
  ['0 0 * * * *', false],
  ['@daily', false],
  ['H 9 * * *', false],
  ['61 * * * *', false],
  ['', false],
])('"%s" is a schedule: %s', (text, isOne) => {
  expect(isCronExpression(text)).toBe(isOne)
})

test.each<[TaskSchedule, RegExp]>([
  [{ kind: 'once', ...berlin, date: '2026-02-30', time: '09:00' }, /2026-02-30/],
  [{ kind: 'daily', timezone: 'Mars/Base', times: ['09:00'] }, /Mars/],
  [{ kind: 'cron', ...berlin, cron: 'often' }, /often/],
])("%j can't be kept", (schedule, reason) => {
  expect(findScheduleFault(schedule)).toMatch(reason)
})
