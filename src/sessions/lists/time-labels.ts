/*
 * Turns times and durations into short translated labels. The short form goes by calendar days and
 * hands over to the date group label once the day differs; the compact form goes by elapsed time
 * alone, so the two can disagree around midnight. Callers can pass `now` to measure several labels
 * against one moment.
 */
import { formatDate } from '../../i18n/format-date'
import { translateNow } from '../../i18n/translate-now'

// How lists of sessions say when something was.

const minute = 60_000
const hour = 60 * minute
const day = 24 * hour
const week = 7 * day
/**
 * Months and years are fixed spans here, not calendar ones: good for rounded counts, not for
 * finding a date.
 */
const month = 30 * day
const year = 365 * day

/**
 * Compares days in the local time zone, so the same two times can give another answer elsewhere.
 */
function isSameDay(one: number, other: number): boolean {
  return new Date(one).toDateString() === new Date(other).toDateString()
}

export function formatDateGroupLabel(time: number, now = Date.now()): string {
  if (isSameDay(time, now)) return translateNow('common.date.today')
  // Not every day has 24 hours.
  if (isSameDay(time, new Date(now).setDate(new Date(now).getDate() - 1))) return translateNow('common.date.yesterday')
  // Drops the first comma only: "Feb 27, 2026" becomes "Feb 27 2026".
  return formatDate(time, { month: 'short', day: 'numeric', year: 'numeric' }).replace(',', '')
}

/** "5 min ago" for today, else the day. */
export function formatRelativeTimeShort(time: number, now = Date.now()): string {
  if (!isSameDay(time, now)) return formatDateGroupLabel(time, now)
  const age = now - time
  // A time slightly ahead of `now` has a negative age and ends here too.
  if (age < minute) return translateNow('common.relative.justNow')
  if (age < hour) return translateNow('common.relative.minutesAgoShort', { count: Math.floor(age / minute) })
  return translateNow('common.relative.hoursAgoShort', { count: Math.floor(age / hour) })
}

/**
 * Must stay in ascending order, because the first limit above the age wins. Weeks run up to 35
 * days, past the 30 of a month, so 34 days give 4 weeks and 40 days give 1 month.
 */
const compactUnits = [
  { below: hour, unit: minute, key: 'common.relative.minutesAgoCompact' },
  { below: day, unit: hour, key: 'common.relative.hoursAgoCompact' },
  { below: week, unit: day, key: 'common.relative.daysAgoCompact' },
  { below: 5 * week, unit: week, key: 'common.relative.weeksAgoCompact' },
  { below: year, unit: month, key: 'common.relative.monthsAgoCompact' },
] as const

/** "3 h": for the end of a row. */
export function formatRelativeTimeCompact(time: number, now = Date.now()): string {
  const age = Math.max(0, now - time)
  const { unit, key } = compactUnits.find(({ below }) => age < below) ?? ({ unit: year, key: 'common.relative.yearsAgoCompact' } as const)
  // At least 1, so an age of a few seconds reads as one minute instead of zero.
  return translateNow(key, { count: Math.max(1, Math.floor(age / unit)) })
}

/** "0:42", "1:05:09": as a stopwatch shows it. */
export function formatStopwatch(duration: number): string {
  const seconds = Math.floor(Math.max(0, duration) / 1000)
  const pad = (value: number) => String(value).padStart(2, '0')
  // 3,909,000 ms are 3,909 seconds: 1 hour, 65 minutes modulo 60 is 5, and 9 seconds remain,
  // giving 1:05:09.
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60]
  return `${hours > 0 ? `${hours}:${pad(minutes)}` : minutes}:${pad(seconds % 60)}`
}
