/*
 * Puts scheduled tasks into words in the user's language: when they run, how far off a run is, and
 * how the last one went. Wall-clock times of a schedule are formatted as if they were UTC, so no
 * zone can shift them, while actual moments are formatted in the task's zone. The zone is named
 * where it needs to be, and colours and labels come from a table of statuses.
 */
import type { ScheduledTask, TaskSchedule } from '../../contract/scheduled-tasks'
import type { SettingValue } from '../../contract/settings'
import { formatDate } from '../../i18n/format-date'
import { formatList } from '../../i18n/format-list'
import { getCurrentLocale } from '../../i18n/i18n-store'
import { timeOfDay, type TimeFormatPreference } from '../../i18n/message-time'
import type { Translate, TranslationKey } from '../../i18n/translate'
import { usableZone } from '../../lib/time-zone'
import { currentZoneName, ownZone } from './time-zones'

/** 0 is Sunday, and 1970 began with a Thursday. */
export const weekdayName = (day: number) => formatDate(new Date(Date.UTC(1970, 0, 4 + day)), { weekday: 'short', timeZone: 'UTC' })

/**
 * Numbered as in weekdayName, with 0 for Sunday.
 */
const firstDays = { sunday: 0, monday: 1, saturday: 6 }

/** In the order that the user has chosen, else in that of their language. */
export function listWeekdays(weekStart: SettingValue<'weekStart'>): number[] {
  // Some engines have the method, others the older property, and some neither, hence the cast with
  // both optional.
  const locale = new Intl.Locale(getCurrentLocale()) as Intl.Locale & {
    getWeekInfo?(): { firstDay: number }
    weekInfo?: { firstDay: number }
  }
  // Intl counts from 1 for Monday to 7 for Sunday. The remainder below turns 7 into 0, so both
  // sources fit; without any week data the week begins on Monday.
  const first = weekStart === 'auto' ? ((locale.getWeekInfo?.() ?? locale.weekInfo)?.firstDay ?? 1) : firstDays[weekStart]
  // With Saturday first this gives 6, 0, 1, 2, 3, 4, 5.
  return Array.from({ length: 7 }, (_, index) => (first + index) % 7)
}

export function describeSchedule(schedule: TaskSchedule, clock: TimeFormatPreference, t: Translate): string {
  // Read as UTC and written as UTC, "09:30" stays half past nine wherever the user is.
  const formatTime = (time: string) => formatDate(new Date(`1970-01-01T${time}Z`), { ...timeOfDay(clock), timeZone: 'UTC' })
  const timezone = currentZoneName(schedule.timezone)
  // The zone is left out when it is the user's own.
  const zone = timezone === ownZone() ? '' : ` (${timezone})`
  if (schedule.kind === 'cron') return t('sessions.scheduledTasks.dialog.schedule.cron', { cron: schedule.cron }) + zone
  if (schedule.kind === 'once') {
    const date = formatDate(new Date(`${schedule.date}T00:00:00Z`), { dateStyle: 'medium', timeZone: 'UTC' })
    return t('sessions.scheduledTasks.dialog.schedule.once', { date, time: formatTime(schedule.time) }) + zone
  }
  // Both kinds that are left, daily and weekly, have a list of times.
  const time = formatList(schedule.times.map(formatTime))
  if (schedule.kind === 'daily') return t('sessions.scheduledTasks.dialog.schedule.daily', { time }) + zone
  return t('sessions.scheduledTasks.dialog.schedule.weekly', { days: formatList(schedule.weekdays.map(weekdayName)), time }) + zone
}

/** In the time zone of its task, whose own times are told in that, too. */
export function formatRun(time: number, clock: TimeFormatPreference, { timezone }: Pick<TaskSchedule, 'timezone'>): string {
  // Intl throws on a zone it doesn't know, so the name is checked first; for an unknown one the
  // note tells which zone was used instead.
  const { timeZone, note } = usableZone(timezone)
  return formatDate(time, { weekday: 'short', month: 'short', day: 'numeric', ...timeOfDay(clock), timeZone }) + note
}

const [minute, hour, day] = [60_000, 60 * 60_000, 24 * 60 * 60_000]

/** "in 5 hours", "3 days ago", "now". Where a whole hour or day would say too little, it is told in the smaller ones. */
export function formatDistance(time: number, now = Date.now()): string {
  const distance = time - now
  // A unit begins at two of it: 90 minutes are told in minutes, 5 hours in hours, 47 hours still
  // in hours and 48 as 2 days. Past times go by their absolute value and keep their sign for the
  // count.
  const [size, unit] =
    Math.abs(distance) < 2 * hour
      ? ([minute, 'minute'] as const)
      : Math.abs(distance) < 2 * day
        ? ([hour, 'hour'] as const)
        : ([day, 'day'] as const)
  // Twenty seconds are a third of a minute and round to 0, which is told as "now". Halves round
  // up, so 30 seconds ahead count as one minute, but 30 seconds ago still as 0.
  const count = Math.round(distance / size)
  if (count === 0) return new Intl.RelativeTimeFormat(getCurrentLocale(), { numeric: 'auto' }).format(0, 'second')
  return new Intl.RelativeTimeFormat(getCurrentLocale(), { style: 'short' }).format(count, unit)
}

type Look = { tone: 'success' | 'error' | 'warning' | 'neutral'; label: TranslationKey }

/**
 * Partial, so a status without an entry has no look and lookOfTask answers undefined.
 */
const looks: Partial<Record<ScheduledTask['state']['lastStatus'], Look>> = {
  queued: { tone: 'warning', label: 'sessions.scheduledTasks.dialog.status.queued' },
  running: { tone: 'warning', label: 'sessions.scheduledTasks.dialog.status.running' },
  success: { tone: 'success', label: 'sessions.scheduledTasks.dialog.status.success' },
  skipped: { tone: 'neutral', label: 'sessions.scheduledTasks.dialog.status.skipped' },
  failed: { tone: 'error', label: 'sessions.scheduledTasks.dialog.status.error' },
  error: { tone: 'error', label: 'sessions.scheduledTasks.dialog.status.error' },
  cancelled: { tone: 'neutral', label: 'sessions.scheduledTasks.dialog.status.cancelled' },
}

/** How the last run stands; nothing before the first. */
export function lookOfTask({ state }: ScheduledTask): Look | undefined {
  // Waiting for the user goes before whatever status the last run has.
  return state.waitsForUser ? { tone: 'warning', label: 'sessions.scheduledTasks.dialog.status.waits' } : looks[state.lastStatus]
}
