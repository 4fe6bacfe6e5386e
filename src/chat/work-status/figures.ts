import { formatNumber } from '../../i18n/format-number'
import { translateNow } from '../../i18n/translate-now'

// How the panel writes its figures, and the arithmetic of those that may be unknown: null.

export const unknownFigure = '—'

export function nonNegativeOrNull(value: number | null | undefined): number | null {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : null
}

/** One unknown figure makes the sum unknown. */
export function addNullable(one: number | null, other: number | null): number | null {
  return one === null || other === null ? null : nonNegativeOrNull(one + other)
}

/** No model writes faster: such a rate comes from times that don't fit together. */
const highestRate = 5000

export function tokensPerSecond(tokens: number, milliseconds: number): number | null {
  // A model that wrote nothing had no speed.
  if (milliseconds <= 0 || tokens <= 0) return null
  const rate = nonNegativeOrNull(tokens / (milliseconds / 1000))
  return rate !== null && rate <= highestRate ? rate : null
}

export type Interval = readonly [start: number, end: number]

/** Joins those that overlap or touch. What has no length of time is left out. */
export function mergeIntervals(intervals: readonly Interval[]): Interval[] {
  const merged: [number, number][] = []
  const valid = intervals.filter(([start, end]) => Number.isFinite(start) && Number.isFinite(end) && end >= start)
  for (const [start, end] of valid.sort(([one], [other]) => one - other)) {
    const last = merged.at(-1)
    if (last && start <= last[1]) last[1] = Math.max(last[1], end)
    else merged.push([start, end])
  }
  return merged
}

export function sumIntervals(intervals: readonly Interval[]): number {
  return intervals.reduce((sum, [start, end]) => sum + end - start, 0)
}

export function formatTokensPerSecond(rate: number): string {
  return translateNow('chat.workStatus.tokensPerSecond', { rate: Math.round(rate) })
}

export function formatContextPercent(percent: number): string {
  return formatNumber(Math.min(999, percent) / 100, { style: 'percent', minimumFractionDigits: 1, maximumFractionDigits: 1 })
}

/** In US dollars. OpenCode counts 0 where it doesn't know a model's price, so that is no amount. */
export function formatCost(cost: number | null | undefined): string {
  if (!cost || !(cost > 0)) return unknownFigure
  const amount = formatNumber(Math.max(0.0001, cost), {
    style: 'currency',
    currency: 'USD',
    minimumFractionDigits: 0,
    maximumFractionDigits: 4,
  })
  return cost < 0.0001 ? `<${amount}` : amount
}
