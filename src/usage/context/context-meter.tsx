/*
 * Shows the context usage as a small ring with a figure beside it, and more lines in a tooltip.
 * One percentage, or null if it can't be worked out, sets the ring's tone, the visible text and
 * the accessible name, so these agree.
 */
import { formatContextPercent, unknownFigure } from '../../chat/work-status/figures'
import { useI18n } from '../../i18n/i18n-provider'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/popups/tooltip'
import { ContextUsageArc, ContextUsageTooltipLines, toneOfContext } from './rail-figures'
import { useContextUsage } from './use-context-usage'

/** How full the context of the session on screen is, where there is no panel that tells. Nothing before the first answer. */
export function ContextMeter() {
  const { t } = useI18n()
  const usage = useContextUsage()
  if (!usage) return null
  const { usedTokens, limit } = usage
  // On a scale of 100: 84,200 of 200,000 gives 42.1. Null is kept apart from 0, so an unknown
  // limit doesn't look like an empty context.
  const percent = usedTokens !== null && limit !== null ? (usedTokens / limit) * 100 : null
  const label = t('chat.workStatus.context.label')
  const value = percent === null ? unknownFigure : formatContextPercent(percent)
  // The span can take focus, so the tooltip is within reach of the keyboard too. Its label holds
  // the value, which therefore stays readable when a narrow window hides the text.
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <span
          role="img"
          tabIndex={0}
          aria-label={t('common.labelled', { label, value })}
          className="app-region-no-drag flex shrink-0 items-center gap-1 rounded-md px-1 text-meta text-muted-foreground tabular-nums"
        >
          <svg
            aria-hidden="true"
            viewBox="0 0 24 24"
            fill="none"
            stroke="currentColor"
            strokeWidth="3"
            className={`size-4 ${toneOfContext(percent)}`}
          >
            <circle cx="12" cy="12" r="9" opacity="0.3" />
            <ContextUsageArc />
          </svg>
          {/* In the narrowest windows the title needs the room. */}
          <span className="max-[30rem]:hidden">{value}</span>
        </span>
      </TooltipTrigger>
      <TooltipContent>
        {label}
        <ContextUsageTooltipLines />
      </TooltipContent>
    </Tooltip>
  )
}
