/*
 * Draws the fill of the context ring and the lines of its tooltip from one reading,
 * useContextUsage. Both render nothing without a reading, and the arc also needs a token count and
 * a limit above zero.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { useFormats } from '../statistics/use-formats'
import { useContextUsage } from './use-context-usage'

/** The colour of a context that is so full, in percent. */
export function toneOfContext(percent: number | null): string {
  // The bounds sit half a percent low to match rounded figures: 49.5 reads as 50 and turns to
  // warning, 79.5 reads as 80 and turns to error.
  if (percent === null || percent < 49.5) return ''
  return percent < 79.5 ? 'text-warning' : 'text-error'
}

/** The filled part of a ring in a picture of 24 by 24. */
export function ContextUsageArc() {
  const usage = useContextUsage()
  const share = usage?.usedTokens && usage.limit ? Math.min(1, usage.usedTokens / usage.limit) : 0
  if (share === 0) return null
  // With pathLength 1 the dash is the share itself: 50,000 of 200,000 tokens gives "0.25 1", a
  // quarter of the ring, which the rotation starts at the top.
  const line = { pathLength: 1, stroke: 'currentColor', strokeLinecap: 'round', strokeDasharray: `${share} 1` } as const
  return <circle cx="12" cy="12" r="9" {...line} transform="rotate(-90 12 12)" className={toneOfContext(share * 100)} />
}

export function ContextUsageTooltipLines() {
  const { t } = useI18n()
  const formats = useFormats()
  const usage = useContextUsage()
  if (!usage) return null
  const { usedTokens, limit, outputLimit, cost } = usage
  return (
    <div className="mt-1 border-t pt-1 text-muted-foreground tabular-nums">
      <p>
        {usedTokens === null
          ? t('contextUsage.compacted.description')
          : t('contextUsage.tooltip.usedTokens', { tokens: formats.compact(usedTokens) })}
      </p>
      {limit !== null && <p>{t('contextUsage.tooltip.contextLimit', { tokens: formats.compact(limit) })}</p>}
      {outputLimit !== null && <p>{t('contextUsage.tooltip.outputLimit', { tokens: formats.compact(outputLimit) })}</p>}
      {cost !== null && <p>{t('contextUsage.tooltip.cost', { cost: formats.cost(cost) })}</p>}
    </div>
  )
}
