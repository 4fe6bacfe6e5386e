/*
 * Sums up the steps of a plan in one badge: none without progress, a success badge once all are
 * done, else a count.
 */
import type { ProjectPlan } from '../../contract/project-context'
import { useI18n } from '../../i18n/i18n-provider'
import { StatusBadge } from '../../ui/badges'

/** How many check boxes of a plan are ticked. */
export function PlanProgress({ progress }: { progress: ProjectPlan['progress'] }) {
  const { t } = useI18n()
  if (!progress) return null
  const { done, total } = progress
  if (done >= total) return <StatusBadge tone="success">{t('rightSidebar.contextNotesTodo.plans.progress.done')}</StatusBadge>
  const label = t('rightSidebar.contextNotesTodo.plans.progress.title', { done, total })
  // As an image with a label, "3/7" is read out in the words of the label.
  return (
    <StatusBadge title={label} aria-label={label} role="img" className="tabular-nums">
      {done}/{total}
    </StatusBadge>
  )
}
