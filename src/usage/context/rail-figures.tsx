import { useI18n } from '../../i18n/i18n-provider'
import { useFormats } from '../statistics/use-formats'
import { useContextUsage } from './use-context-usage'

/** The filled part of a ring in a picture of 24 by 24. */
export function ContextUsageArc() {
  const usage = useContextUsage()
  const share = usage?.usedTokens && usage.limit ? Math.min(1, usage.usedTokens / usage.limit) : 0
  return share > 0 && <circle cx="12" cy="12" r="9" pathLength="1" strokeLinecap="round" strokeDasharray={`${share} 1`} transform="rotate(-90 12 12)" />
}

export function ContextUsageTooltipLines() {
  const { t } = useI18n()
  const formats = useFormats()
  const usage = useContextUsage()
  if (!usage) return null
  const { usedTokens, limit, cost } = usage
  return (
    <div className="mt-1 border-t pt-1 text-muted-foreground tabular-nums">
      <p>
        {usedTokens === null
          ? t('contextUsage.compacted.description')
          : t('contextUsage.tooltip.usedTokens', { tokens: formats.compact(usedTokens) })}
      </p>
      {limit !== null && <p>{t('contextUsage.tooltip.contextLimit', { tokens: formats.compact(limit) })}</p>}
      {cost !== null && <p>{t('contextUsage.tooltip.cost', { cost: formats.cost(cost) })}</p>}
    </div>
  )
}
