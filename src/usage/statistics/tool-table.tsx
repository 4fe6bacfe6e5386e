/*
 * Sums up tool calls in four figures and lists the tools in a table below them. The figures cover
 * the whole list, also while the table shows only its first rows. Rows keep the order in which
 * they are passed in, so the caller decides which tools are seen first.
 */
import { useState } from 'react'
import type { ToolUsage } from '../../contract/usage'
import { formatMeasured } from '../../i18n/durations'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { ratio } from './figures'
import { Figure, Figures } from './usage-figures'
import { UsageSection } from './usage-section'
import { useFormats } from './use-formats'

const firstRows = 8

export function ToolTable({ tools }: { tools: readonly ToolUsage[] }) {
  const { t } = useI18n()
  const { integer, percent } = useFormats()
  // Goes one way only: once the table is whole, the button disappears and nothing folds it up
  // again while the component stays mounted.
  const [isWhole, setWhole] = useState(false)
  // Placed after the hooks, so that their number stays the same when the list goes from empty to
  // filled.
  if (tools.length === 0) return null
  const sum = (count: (tool: ToolUsage) => number) => tools.reduce((total, tool) => total + count(tool), 0)
  // Three passes over `tools`, one for each count, each starting from 0.
  const [calls, succeeded, failed] = [sum((tool) => tool.calls), sum((tool) => tool.succeeded), sum((tool) => tool.failed)]
  // Each word is also the end of a translation key, and the order must match the cells of the body
  // rows.
  const headings = ['calls', 'failed', 'duration'] as const
  // Calls that neither succeeded nor failed count as unfinished and stay out of the success share:
  // of 10 calls with 7 succeeded and 2 failed, 1 is unfinished and the share is 7 / 9, about 78%.
  // Failed cells carry their share as a tooltip only above zero, which also keeps the divisor from
  // being zero. `max-w-0` lets the name cell shrink, so long names are cut instead of widening the
  // table.
  return (
    <UsageSection title={t('usageStats.tools.title')}>
      <Figures className="@xl:grid-cols-4">
        <Figure label={t('usageStats.tools.calls')} value={integer(calls)} />
        <Figure label={t('usageStats.tools.succeeded')} value={percent(ratio(succeeded, succeeded + failed))} />
        <Figure label={t('usageStats.tools.failed')} value={integer(failed)} />
        <Figure label={t('usageStats.tools.unfinished')} value={integer(calls - succeeded - failed)} />
      </Figures>
      <table className="w-full tabular-nums">
        <thead>
          <tr className="border-b text-meta text-muted-foreground">
            <th scope="col" className="py-1 text-start font-normal">
              {t('usageStats.tools.name')}
            </th>
            {headings.map((heading) => (
              <th key={heading} scope="col" className="py-1 ps-3 text-end font-normal">
                {t(`usageStats.tools.${heading}`)}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {tools.slice(0, isWhole ? undefined : firstRows).map((tool) => (
            <tr key={tool.name}>
              <th scope="row" className="max-w-0 truncate py-1 text-start font-mono text-code font-normal">
                <bdi>{tool.name}</bdi>
              </th>
              <td className="w-20 py-1 text-end">{integer(tool.calls)}</td>
              <td
                className="w-20 py-1 text-end"
                title={tool.failed > 0 ? percent(tool.failed / (tool.failed + tool.succeeded)) : undefined}
              >
                {integer(tool.failed)}
              </td>
              <td className="w-28 py-1 text-end text-muted-foreground">
                {tool.medianDuration === null ? '—' : formatMeasured(tool.medianDuration)}
              </td>
            </tr>
          ))}
        </tbody>
      </table>
      {!isWhole && tools.length > firstRows && (
        <Button variant="ghost" size="sm" className="self-start" onClick={() => setWhole(true)}>
          {t('usageStats.tools.showAll', { count: tools.length })}
        </Button>
      )}
    </UsageSection>
  )
}
