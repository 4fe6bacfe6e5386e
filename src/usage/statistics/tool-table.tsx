import { useState } from 'react'
import type { ToolUsage } from '../../contract/usage'
import { useI18n } from '../../i18n/i18n-provider'
import { formatMeasured } from '../../lib/durations'
import { Button } from '../../ui/button'
import { UsageSection } from './usage-section'
import { useFormats } from './use-formats'

const firstRows = 8

export function ToolTable({ tools }: { tools: readonly ToolUsage[] }) {
  const { t } = useI18n()
  const { integer, percent } = useFormats()
  const [isWhole, setWhole] = useState(false)
  if (tools.length === 0) return null
  const headings = ['calls', 'failed', 'duration'] as const
  return (
    <UsageSection title={t('usageStats.tools.title')}>
      <table className="w-full tabular-nums">
        <thead>
          <tr className="border-b text-meta text-muted-foreground">
            <th scope="col" className="py-1 text-start font-normal">{t('usageStats.tools.name')}</th>
            {headings.map((heading) => <th key={heading} scope="col" className="py-1 ps-3 text-end font-normal">{t(`usageStats.tools.${heading}`)}</th>)}
          </tr>
        </thead>
        <tbody>
          {tools.slice(0, isWhole ? undefined : firstRows).map(({ name, calls, succeeded, failed, medianDuration }) => (
            <tr key={name}>
              <th scope="row" className="max-w-0 truncate py-1 text-start font-mono text-code font-normal">{name}</th>
              <td className="w-20 py-1 text-end">{integer(calls)}</td>
              <td className="w-20 py-1 text-end" title={failed > 0 ? percent(failed / (failed + succeeded)) : undefined}>{integer(failed)}</td>
              <td className="w-28 py-1 text-end text-muted-foreground">{medianDuration === null ? '—' : formatMeasured(medianDuration)}</td>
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
