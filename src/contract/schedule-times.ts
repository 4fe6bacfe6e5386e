import { CronExpressionParser } from 'cron-parser'
import type { TaskSchedule } from './scheduled-tasks'

// When a schedule's next runs are. In the night in which clocks are put forward, a time that is left out counts an hour later; one that
// comes twice counts once.

/** Five fields. "H" would mean another minute each time, and names such as "@daily" hide theirs. */
export function isCronExpression(text: string): boolean {
  const fields = text.trim().split(/\s+/)
  if (fields.length !== 5 || fields.some((field) => /(^|,)H/i.test(field))) return false
  try {
    CronExpressionParser.parse(text.trim())
    return true
  } catch {
    return false
  }
}

export function isTimezone(name: string): boolean {
  try {
    return Boolean(new Intl.DateTimeFormat('en', { timeZone: name }))
  } catch {
    return false
  }
}

/** The next times after `from`, at most so many. */
export function nextRuns(schedule: TaskSchedule, from: number, count = 1): number[] {
  // The expression of a single day names no year. No time zone is two days off.
  const begin = schedule.kind === 'once' ? Math.max(from, Date.parse(schedule.date) - 2 * 24 * 60 * 60 * 1000) : from
  const times = expressionsOf(schedule).flatMap((expression) => {
    const dates = CronExpressionParser.parse(expression, { currentDate: new Date(begin), tz: schedule.timezone })
    return Array.from({ length: count }, () => dates.next().getTime())
  })
  const next = [...new Set(times)].sort((one, other) => one - other).slice(0, count)
  return schedule.kind === 'once' ? next.filter((time) => isOnDate(time, schedule)) : next
}

function expressionsOf(schedule: TaskSchedule): string[] {
  if (schedule.kind === 'cron') return [schedule.cron]
  if (schedule.kind === 'once') {
    const [, month, day] = schedule.date.split('-').map(Number)
    return [`${clockFields(schedule.time)} ${day} ${month} *`]
  }
  const days = schedule.kind === 'weekly' ? schedule.weekdays.join() : '*'
  return schedule.times.map((time) => `${clockFields(time)} * * ${days}`)
}

function clockFields(time: string): string {
  const [hour, minute] = time.split(':').map(Number)
  return `${minute} ${hour}`
}

/** The same day of another year is another one. */
function isOnDate(time: number, { date, timezone }: Extract<TaskSchedule, { kind: 'once' }>): boolean {
  const year = new Intl.DateTimeFormat('en', { timeZone: timezone, year: 'numeric', calendar: 'gregory' }).format(time)
  return Number(year) === Number(date.slice(0, 4))
}

/** Null: it can be kept. */
export function findScheduleFault(schedule: TaskSchedule): string | null {
  if (!isTimezone(schedule.timezone)) return `There is no time zone “${schedule.timezone}”.`
  if (schedule.kind === 'cron' && !isCronExpression(schedule.cron)) return `“${schedule.cron}” is no schedule of five fields.`
  if (schedule.kind !== 'once') return null
  const date = new Date(`${schedule.date}T00:00:00Z`)
  return Number.isNaN(date.getTime()) || date.toISOString().slice(0, 10) !== schedule.date
    ? `There is no ${schedule.date} in the calendar.`
    : null
}
