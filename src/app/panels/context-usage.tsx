/*
 * Draws the use of the context twice, as a ring for an icon and as lines for a tooltip. Both read
 * the same facts from the rail store themselves, so they need no props for it. Without facts the
 * ring is a bare track and the tooltip gets no lines.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { useRailFacts, type ContextUsageFacts } from '../../shell/context-panel/rail-facts-store'

const radius = 9
const circumference = 2 * Math.PI * radius

/** How full the context of the session on screen is, as a ring that closes. */
export function ContextUsageRing({ className }: { className?: string }) {
  const usage = useRailFacts((state) => state.contextUsage)
  // Unknown or zero use and a limit of 0 give 0; use beyond the limit stays at 1. With 50,000 of
  // 200,000 tokens the share is 0.25, a dash of about 14.1 on a circumference of 56.5.
  const share = usage?.usedTokens && usage.limit > 0 ? Math.min(1, usage.usedTokens / usage.limit) : 0
  return (
    <svg aria-hidden="true" viewBox="0 0 24 24" fill="none" stroke="currentColor" strokeWidth="3" className={className}>
      <circle cx="12" cy="12" r={radius} opacity="0.3" />
      {share > 0 && (
        <circle
          cx="12"
          cy="12"
          r={radius}
          strokeLinecap="round"
          strokeDasharray={`${share * circumference} ${circumference}`}
          transform="rotate(-90 12 12)"
        />
      )}
    </svg>
  )
}

export function ContextUsageTooltipLines() {
  const usage = useRailFacts((state) => state.contextUsage)
  return usage && <UsageLines {...usage} />
}

function UsageLines({ usedTokens, limit, cost }: ContextUsageFacts) {
  const { t, locale } = useI18n()
  const tokens = new Intl.NumberFormat(locale, { notation: 'compact', maximumFractionDigits: 1 })
  // Two digits would show 0.0042 as $0.00, so amounts below one cent get up to four.
  const dollars = new Intl.NumberFormat(locale, { style: 'currency', currency: 'USD', maximumFractionDigits: cost < 0.01 ? 4 : 2 })
  return (
    <div className="mt-1 border-t pt-1 text-muted-foreground tabular-nums">
      <p>
        {usedTokens === null
          ? t('contextUsage.compacted.description')
          : t('contextUsage.tooltip.usedTokens', { tokens: tokens.format(usedTokens) })}
      </p>
      <p>{t('contextUsage.tooltip.contextLimit', { tokens: tokens.format(limit) })}</p>
      {cost > 0 && <p>{t('contextUsage.tooltip.cost', { cost: dollars.format(cost) })}</p>}
    </div>
  )
}
