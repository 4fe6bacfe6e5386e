/*
 * Checks the arithmetic of clock times from text to text: a row's time is read, changed once and
 * written again, so reading and writing are tested along with the change. The cases sit at the
 * edges, where numbers are limited or wrap around.
 */
import { expect, test } from 'vitest'
import {
  chooseHalf,
  readTimeOfDay,
  showHour,
  stepHour,
  stepMinute,
  type TimeOfDay,
  typeHour,
  typeMinute,
  writeTimeOfDay,
} from './time-of-day'

// A row holds the name of the case, the time before, the change and the time expected.
test.each<[string, string, (time: TimeOfDay) => TimeOfDay, string]>([
  ['more hours than a day has', '09:05', (time) => typeHour(time, 25, true), '23:05'],
  ['more than half of a day has', '14:05', (time) => typeHour(time, 13, false), '12:05'],
  ['noon', '14:05', (time) => typeHour(time, 12, false), '12:05'],
  ['midnight', '09:05', (time) => typeHour(time, 12, false), '00:05'],
  ['more minutes than an hour has', '09:05', (time) => typeMinute(time, 75), '09:59'],
  ['past midnight', '23:59', (time) => stepHour(time, 1, true), '00:59'],
  ['past noon, where the half of the day is chosen by itself', '11:59', (time) => stepHour(time, 1, false), '00:59'],
  ['back over noon', '12:00', (time) => stepHour(time, -1, false), '23:00'],
  ['past the hour', '09:59', (time) => stepMinute(time, 1), '09:00'],
  ['the other half of the day', '12:30', (time) => chooseHalf(time, false), '00:30'],
  ['no time at all', '9:5', (time) => time, '00:00'],
])('%s', (_what, time, change, expected) => {
  expect(writeTimeOfDay(change(readTimeOfDay(time)))).toBe(expected)
})

test('midnight and noon are twelve on a clock of twelve hours', () => {
  // 0 and 12 both leave the remainder 0, which is shown as 12.
  expect([0, 9, 12, 23].map((hour) => showHour(hour, false))).toEqual(['12', '09', '12', '11'])
})
