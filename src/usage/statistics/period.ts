import type { UsageStats, UsageSum } from '../../contract/usage'

export const usageRanges = ['7d', '30d', '90d', 'all'] as const
export type UsageRange = (typeof usageRanges)[number]

const lengths: Record<UsageRange, number | null> = { '7d': 7, '30d': 30, '90d': 90, all: null }

/** The first moment of that many days, today included. Null: there is none. */
export function startOfRange(range: UsageRange, now = new Date()): number | null {
  const days = lengths[range]
  return days === null ? null : new Date(now.getFullYear(), now.getMonth(), now.getDate() - days + 1).getTime()
}

/** As the server writes the days of its answer: "2024-03-05". */
export function dayKey(day: Date): string {
  const [month, date] = [day.getMonth() + 1, day.getDate()].map((part) => String(part).padStart(2, '0'))
  return `${day.getFullYear()}-${month}-${date}`
}

/** One day, or a week where there would be too many of them. */
export type UsageBar = { start: Date; end: Date; days: readonly UsageSum[] }

const mostDays = 92

/** Without a gap from the first to the last day of the period. */
export function buildUsageBars({ range, days }: Pick<UsageStats, 'range' | 'days'>): UsageBar[] {
  const sums = new Map(days.map((day) => [day.date, day]))
  const last = dayKey(new Date(range.to - 1))
  const all: UsageBar[] = []
  const day = new Date(range.from)
  day.setHours(0, 0, 0, 0)
  do {
    const sum = sums.get(dayKey(day))
    all.push({ start: new Date(day), end: new Date(day), days: sum ? [sum] : [] })
    day.setDate(day.getDate() + 1)
  } while (dayKey(day) <= last)
  if (all.length <= mostDays) return all
  return Array.from({ length: Math.ceil(all.length / 7) }, (_, index) => {
    const week = all.slice(index * 7, index * 7 + 7)
    return { start: week[0]!.start, end: week.at(-1)!.end, days: week.flatMap((one) => one.days) }
  })
}
