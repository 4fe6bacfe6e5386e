/*
 * Draws one metric over time as bars, a day or a week each, and tells the value of the marked bar
 * in words. `bars` and `values` run in parallel, and `marked` is an index into both. Pointer,
 * focus and arrow keys all set that one index, which dims the other bars and fills the status text
 * beside the title.
 */
import { type KeyboardEvent, useMemo, useState } from 'react'
import type { UsageStats } from '../../contract/usage'
import { useI18n } from '../../i18n/i18n-provider'
import { mergeClassNames } from '../../ui/class-names'
import { addUsage, type UsageMetric, valueOf } from './figures'
import { buildUsageBars, type UsageBar } from './period'
import { UsageSection } from './usage-section'
import { useFormats } from './use-formats'

/** Less could not be seen. */
const leastHeight = 4
/** In rem. The dates below two of them have room side by side. */
const widestBar = 6

export function UsageChart({ stats, metric }: { stats: UsageStats; metric: UsageMetric }) {
  const { t } = useI18n()
  const formats = useFormats()
  const bars = useMemo(() => buildUsageBars(stats), [stats])
  const [marked, setMarked] = useState<number | null>(null)
  // Null is kept for periods whose amount is unknown, so that the status can say so; the drawing
  // treats it as 0.
  const values = bars.map(({ days }) => valueOf(addUsage(days), metric))
  const highest = Math.max(...values.map((value) => value ?? 0))
  // Caps the width for short periods: one bar takes at most 6rem, while 30 could take 180rem and
  // normally just fill the row. The dates below use the same width to stay under the outer bars.
  const width = { maxWidth: `${bars.length * widestBar}rem` }
  // `buildUsageBars` returns at least one bar, so the first exists. A daily bar starts and ends on
  // the same day; a weekly one ends later.
  const isWeekly = bars[0]!.end > bars[0]!.start
  const title = t(isWeekly ? 'usageStats.activity.titleWeekly' : 'usageStats.activity.titleDaily')

  // Decided for each bar, since the last week can be short: 99 days make 15 bars, and the last
  // holds one day and gets a single date.
  const nameOf = ({ start, end }: UsageBar) => (end > start ? `${formats.day(start)} – ${formats.day(end)}` : formats.day(start))
  const describe = (index: number) => {
    const value = values[index] ?? null
    const text = formats.metric(value, metric)
    const amount = value === null ? t('usageStats.unknown') : metric === 'cost' ? text : t(`usageStats.activity.${metric}`, { count: text })
    return t('common.labelled', { label: nameOf(bars[index]!), value: amount })
  }

  // Without a mark, moving starts from the last bar. Left and right stop at the ends instead of
  // wrapping around.
  const moveMark = (event: KeyboardEvent) => {
    const last = bars.length - 1
    const at = marked ?? last
    const next = { ArrowLeft: Math.max(0, at - 1), ArrowRight: Math.min(last, at + 1), Home: 0, End: last }[event.key]
    // Compared with undefined because 0 is a valid target. Other keys return before
    // `preventDefault`, so Tab still leaves the chart.
    if (next === undefined) return
    event.preventDefault()
    setMarked(next)
  }
  // A mark can outlast its bars when new stats bring fewer of them, so the bar is looked up before
  // it is described. Focus marks the last bar only if none is marked yet.
  return (
    <UsageSection title={title} aside={<span role="status">{marked !== null && bars[marked] && describe(marked)}</span>}>
      <div
        role="group"
        tabIndex={0}
        aria-label={title}
        // Time goes to the right in every language.
        dir="ltr"
        className="flex h-36 items-stretch rounded-md outline-offset-4"
        style={width}
        onKeyDown={moveMark}
        onFocus={() => setMarked((held) => held ?? bars.length - 1)}
        onBlur={() => setMarked(null)}
        // A finger that is lifted leaves, too, but its bar is to stay marked.
        onPointerLeave={({ pointerType }) => pointerType === 'mouse' && setMarked(null)}
      >
        {bars.map((bar, index) => {
          // A value of 1 beside a highest of 200 would be 0.5% high and is raised to 4%. The
          // division runs only for values above 0, so `highest` can't be 0 there.
          const value = values[index] ?? 0
          return (
            <div
              key={bar.start.getTime()}
              className={mergeClassNames(
                'flex min-w-0 flex-1 flex-col justify-end px-px',
                marked !== null && marked !== index && 'opacity-40',
              )}
              onPointerEnter={() => setMarked(index)}
            >
              <div
                className={mergeClassNames('min-h-px rounded-t-sm', value > 0 ? 'bg-primary' : 'bg-border-strong')}
                style={{ height: value > 0 ? `${Math.max(leastHeight, (value / highest) * 100)}%` : 0 }}
              />
            </div>
          )
        })}
      </div>
      <div dir="ltr" className="flex justify-between text-meta text-faint-foreground" style={width}>
        <bdi>{formats.day(bars[0]!.start)}</bdi>
        {bars.length > 1 && <bdi>{formats.day(bars.at(-1)!.end)}</bdi>}
      </div>
    </UsageSection>
  )
}
