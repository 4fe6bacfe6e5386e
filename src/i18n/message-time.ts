/*
 * Writes timestamps as a time of day, with a date where one is needed. `timeOfDay` turns the
 * user's preference into `Intl` options, which `formatDate` applies in the language of the
 * interface. With `auto` the hour cycle stays undefined, so the locale chooses it, and
 * `writesTwoDigits` finds out whether the hour gets a leading zero.
 */
import { formatDate } from './format-date'
import { getCurrentLocale } from './i18n-store'
import { translateNow } from './translate-now'

export type TimeFormatPreference = 'auto' | '12h' | '24h'

/**
 * `h23` counts from 0 to 23, so midnight is written 00 and not 24.
 */
export const hourCycles = { auto: undefined, '12h': 'h12', '24h': 'h23' } as const

/** For dates, too: the language decides what stands first. */
export function timeOfDay(preference: TimeFormatPreference) {
  const hasTwoDigits = preference === '24h' || (preference === 'auto' && writesTwoDigits(getCurrentLocale()))
  return { hour: hasTwoDigits ? '2-digit' : 'numeric', minute: '2-digit', hourCycle: hourCycles[preference] } as const
}

const twoDigits = new Map<string, boolean>()

/** "09:07" or "9:07". */
function writesTwoDigits(locale: string): boolean {
  const format = () => new Intl.DateTimeFormat(locale, { timeStyle: 'short', timeZone: 'UTC' })
  // Timestamp 0 in UTC is midnight, where a locale with a leading zero writes the hour "00" and
  // others write "0" or "12".
  const known =
    twoDigits.get(locale) ??
    format()
      .formatToParts(0)
      .some(({ type, value }) => type === 'hour' && value === '00')
  twoDigits.set(locale, known)
  return known
}

export function formatTimeOfDay(timestamp: number, preference: TimeFormatPreference): string {
  return formatDate(new Date(timestamp), timeOfDay(preference))
}

/** The time of day, with as much of the date as tells it from today. */
export function formatMessageTime(timestamp: number, preference: TimeFormatPreference): string {
  const date = new Date(timestamp)
  // `Intl.DateTimeFormat` throws a RangeError for an invalid date, so such a timestamp ends here
  // as empty text.
  if (Number.isNaN(date.getTime())) return ''
  const time = formatTimeOfDay(timestamp, preference)
  const now = new Date()
  // Compares local calendar days, not spans of 24 hours: at 00:10, a message from 23:50 is already
  // yesterday's.
  if (date.toDateString() === now.toDateString()) return time
  // On the first of a month this asks for day 0, which `Date` turns into the last day of the month
  // before.
  const yesterday = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1)
  if (date.toDateString() === yesterday.toDateString()) return translateNow('common.date.yesterdayWithTime', { time })
  const year = date.getFullYear() === now.getFullYear() ? undefined : 'numeric'
  return formatDate(date, { year, month: 'short', day: 'numeric', ...timeOfDay(preference) })
}

/** For files, which are read on another day: "Mar 5, 2024, 09:07". */
export function formatExportTimestamp(timestamp: number): string {
  const date = new Date(timestamp)
  if (!Number.isFinite(timestamp) || Number.isNaN(date.getTime())) return ''
  return formatDate(date, { year: 'numeric', month: 'short', day: 'numeric', ...timeOfDay('24h') })
}
