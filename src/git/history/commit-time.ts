/*
 * Writes a commit's time, given in milliseconds, briefly for the row and in full for the opened
 * details.
 */
import { hourCycles, type TimeFormatPreference } from '../../i18n/message-time'
import { formatDate } from '../../i18n/format-date'
import { formatRelativeTimeShort } from '../../sessions/lists/time-labels'

const dayLength = 86_400_000

/**
 * From exactly 24 hours on it is the date. A time ahead of `now` gives a negative difference and
 * so still counts as recent.
 */
export function formatCommitTime(time: number, now = Date.now()): string {
  return now - time < dayLength ? formatRelativeTimeShort(time, now) : formatDate(time, { dateStyle: 'medium' })
}

export function formatFullTime(time: number, clock: TimeFormatPreference): string {
  return formatDate(time, { dateStyle: 'full', timeStyle: 'short', hourCycle: hourCycles[clock] })
}
