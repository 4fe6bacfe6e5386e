/*
 * Shows the context usage as a status row with a progress bar, and opens the context surface on a
 * click. The row tells an unknown percentage from 0, while the bar draws both as empty.
 */
import { formatContextPercent, unknownFigure } from '../../chat/work-status/figures'
import { useSurfaceOpener } from '../../chat/work-status/section-props'
import { useI18n } from '../../i18n/i18n-provider'
import { WorkStatusNote, WorkStatusProgressBar, WorkStatusRow } from '../../kit/panels/panel-parts'
import { formatTokenCount } from '../../i18n/token-count'
import { useContextUsage } from './use-context-usage'

/** How full the context of the window's session is. */
export function ContextRow() {
  const { t } = useI18n()
  const context = useContextUsage()
  const open = useSurfaceOpener('context')
  const { usedTokens = null, limit = null } = context ?? {}
  const percent = usedTokens !== null && limit !== null ? (usedTokens / limit) * 100 : null
  // The bar has its place from the start, so that the rows below keep theirs.
  const full = percent ?? 0

  // The order matters: first no usage at all, then tokens unknown after a compaction, then a limit
  // that is unknown. Only past these checks are both numbers there to format.
  const describe = () => {
    if (!context) return t('chat.workStatus.context.unknown')
    if (usedTokens === null) return t('contextUsage.compacted.description')
    const used = { tokens: formatTokenCount(usedTokens) }
    if (limit === null) return t('chat.workStatus.context.usedOfUnknown', used)
    return t('chat.workStatus.context.used', { ...used, limit: formatTokenCount(limit) })
  }
  // The higher threshold is asked first, as 80 would also pass the lower one. 84,200 of 200,000 is
  // 42.1 and stays `success`, 100,000 is 50 and gives `warning`, 160,000 is 80 and gives `error`.
  return (
    <>
      <WorkStatusRow
        icon="donut-chart"
        label={t('chat.workStatus.context.label')}
        value={percent === null ? unknownFigure : formatContextPercent(percent)}
        tooltip={describe()}
        onClick={open}
        actionLabel={t('chat.workStatus.action.openContext')}
      />
      {context && usedTokens === null && <WorkStatusNote>{t('contextUsage.compacted.description')}</WorkStatusNote>}
      <WorkStatusProgressBar percent={full} tone={full >= 79.5 ? 'error' : full >= 49.5 ? 'warning' : 'success'} />
    </>
  )
}
