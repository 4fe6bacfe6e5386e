/*
 * Folds the steps and prompts of sessions into one answer: a total, and the same sums split by
 * day, model and folder, with times per tool. A session that passes the folder filters is cut to
 * the asked span, and each step left is added to four sums at once. Those sums are mutable objects
 * that live for one call, are made on first use and become plain lists at the end. Between
 * sessions the loop can give way to other work, so a long history is summed in slices.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { TokenCounts, ToolUsage, UsageStats, UsageSum } from '../../src/contract/usage'
import { isPathWithin } from '../../src/lib/paths'
import { type SessionUsage, toTokenCounts, type UsageStep } from './session-usage'

/**
 * Times are in milliseconds; `from` is included, `to` is not, and a `from` of null asks for
 * everything before `to`.
 */
type UsageQuestion = {
  from: number | null
  to: number
  timezone: string
  /** Empty: all. */
  directories: readonly string[]
  except: readonly string[]
}

/** After so many steps others get their turn: a chat must not wait for a sum. */
const stepsAtOnce = 5_000

export async function sumUsage(sessions: Iterable<SessionUsage>, question: UsageQuestion): Promise<Omit<UsageStats, 'unread'>> {
  const { from, to, directories, except } = question
  const isAsked = (at: number) => at < to && (from === null || at >= from)
  const dayOf = createCalendar(question.timezone)
  const total = emptySum()
  const [days, models, folders] = [new Sums(), new Sums(), new Sums()]
  const modelByKey = new Map<string, UsageStep['model']>()
  const tools = new Map<string, ToolTimes>()
  const counts = { sessions: 0, subagents: 0, prompts: 0 }
  // Starts at the upper end, which every asked time lies below. With nothing found it stays there,
  // and an open range becomes the empty one from `to` to `to`.
  let first = to
  let done = 0

  for (const { directory, isSubagent, prompts, steps } of sessions) {
    const isBelow = (folder: string) => isPathWithin(directory, folder)
    // `except` wins: a folder that is both asked for and excepted is left out.
    if ((directories.length > 0 && !directories.some(isBelow)) || except.some(isBelow)) continue
    const [askedPrompts, askedSteps] = [prompts.filter(isAsked), steps.filter(({ at }) => isAsked(at))]
    // Has to come before the counting, or a session without anything in the span would still count
    // as one.
    if (askedPrompts.length + askedSteps.length === 0) continue
    counts[isSubagent ? 'subagents' : 'sessions'] += 1
    counts.prompts += askedPrompts.length
    for (const at of askedPrompts) first = Math.min(first, at)
    for (const step of askedSteps) {
      first = Math.min(first, step.at)
      const { model } = step
      // As JSON the three parts cannot run into each other, whatever characters they hold. Steps
      // without a model share a key of their own, which ends up as a model of null.
      const key = model ? JSON.stringify([model.providerID, model.id, model.variant]) : ''
      modelByKey.set(key, model)
      for (const sum of [total, days.get(dayOf(step.at)), models.get(key), folders.get(directory)]) addStep(sum, step)
      for (const call of step.calls ?? []) countCall(tools, call)
    }
    // Steps outside the span count too, since filtering them took time as well. A session is never
    // split, so one long session can exceed the limit before the others get their turn.
    done += steps.length
    if (done > stepsAtOnce) {
      done = 0
      await nextTurn()
    }
  }

  // With the year first and all parts padded, the order of the text is the order of time. Each
  // date is there once, so no tie has to be settled.
  const dates = days.entries().toSorted(([one], [other]) => (one < other ? -1 : 1))
  return {
    range: { from: from ?? first, to },
    ...counts,
    total,
    streak: countStreak(new Set(dates.flatMap(([date, { steps }]) => (steps > 0 ? date : []))), dayOf, to),
    days: dates.map(([date, sum]) => ({ date, ...sum })),
    models: models.entries().map(([key, sum]) => ({ model: modelByKey.get(key) ?? null, ...sum })),
    folders: folders.entries().map(([directory, sum]) => ({ directory, ...sum })),
    tools: [...tools].map(([name, times]) => describeTool(name, times)).toSorted((one, other) => other.calls - one.calls),
  }
}

// ---- sums

const emptySum = (): UsageSum => ({
  steps: 0,
  cost: 0,
  withoutTokens: 0,
  withoutCost: 0,
  tokens: { input: 0, output: 0, reasoning: 0, cacheRead: 0, cacheWrite: 0 },
})

/**
 * `get` hands out the stored object itself, not a copy, so that addStep can change it in place.
 * Entries keep the order in which their keys were first asked for.
 */
class Sums {
  readonly #sums = new Map<string, UsageSum>()

  get(key: string): UsageSum {
    const known = this.#sums.get(key)
    if (known) return known
    const sum = emptySum()
    this.#sums.set(key, sum)
    return sum
  }

  entries(): [string, UsageSum][] {
    return [...this.#sums]
  }
}

/**
 * A step without a model adds its cost and tokens but not to `steps`. A cost of 0 counts as
 * unknown if the tokens are missing or one of them is above 0; with all tokens at 0 it is taken as
 * it stands.
 */
function addStep(sum: UsageSum, { model, tokens, cost = 0 }: UsageStep): void {
  if (model) sum.steps += 1
  sum.cost += cost
  const counts = tokens && toTokenCounts(tokens)
  if (counts) for (const kind of Object.keys(counts) as (keyof TokenCounts)[]) sum.tokens[kind] += counts[kind]
  else sum.withoutTokens += 1
  // For a model without a price OpenCode reports a cost of 0.
  if (cost === 0 && (!tokens || tokens.some((count) => count > 0))) sum.withoutCost += 1
}

// ---- days

/** All time zones differ by whole quarters of an hour, so one answer holds for all of it. */
const quarter = 15 * 60_000

/**
 * Looks up a day per quarter of an hour and formats only the first time of each. For example,
 * 1_000_000 falls into slot 1 and is formatted as 900_000, as is all else up to 1_799_999.
 */
function createCalendar(timeZone: string): (at: number) => string {
  // In Canada's English a date is written as the calendar of the application writes it.
  const format = new Intl.DateTimeFormat('en-CA', { timeZone, year: 'numeric', month: '2-digit', day: '2-digit' })
  const known = new Map<number, string>()
  return (at) => {
    const slot = Math.floor(at / quarter)
    const day = known.get(slot) ?? format.format(slot * quarter)
    known.set(slot, day)
    return day
  }
}

/** Today may still begin. */
function countStreak(active: ReadonlySet<string>, dayOf: (at: number) => string, to: number): number {
  // `to` itself is outside the span, so the last day is that of the millisecond before. A bare
  // date is parsed as midnight UTC, where each day has 86_400_000 ms, so a change to summer time
  // cannot skip or repeat one.
  const last = Date.parse(dayOf(to - 1))
  const isActive = (daysAgo: number) => active.has(new Date(last - daysAgo * 86_400_000).toISOString().slice(0, 10))
  // Active today and yesterday only: begin 0, end 2, a streak of 2. Active on the two days before
  // today only: begin 1, end 3, also 2. Neither today nor yesterday: 0.
  const begin = isActive(0) ? 0 : 1
  let end = begin
  while (isActive(end)) end += 1
  return end - begin
}

// ---- tools

type ToolTimes = { calls: number; succeeded: number; failed: number; durations: number[] }

/**
 * A call without an outcome counts only in `calls`, so succeeded and failed may add up to less.
 */
function countCall(tools: Map<string, ToolTimes>, { name, outcome, duration }: NonNullable<UsageStep['calls']>[number]): void {
  const tool = tools.get(name) ?? { calls: 0, succeeded: 0, failed: 0, durations: [] }
  tools.set(name, tool)
  tool.calls += 1
  if (outcome) tool[outcome] += 1
  if (duration !== undefined) tool.durations.push(duration)
}

function describeTool(name: string, { durations, ...counts }: ToolTimes): ToolUsage {
  // Needs the comparison, as a plain sort would order numbers as text. The median is the lower
  // middle: of 4 durations, index 1. Without durations the index is -1, which finds nothing and
  // gives null.
  const sorted = durations.toSorted((one, other) => one - other)
  return { name, ...counts, medianDuration: sorted[Math.floor((sorted.length - 1) / 2)] ?? null }
}
