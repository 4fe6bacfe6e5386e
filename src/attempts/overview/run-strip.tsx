/*
 * Shows a strip for a session that belongs to a run, with a button to the comparison page.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { StripButton } from '../../kit/panels/strip-parts'
import { StripRow } from '../../kit/panels/strip-row'
import { useMultiRunIndex } from '../../sessions/attempts/run-index'
import type { StripProps } from '../../shell/chat/session-strips'
import { useUIStore } from '../../shell/ui-store'

/** The way from an attempt to the others. */
export function RunStrip({ sessionId }: StripProps) {
  const { t } = useI18n()
  const { groups, runKeyBySessionId } = useMultiRunIndex()
  // Two lookups: session to run key, then key to group. A miss in either one means no strip. The
  // count below covers lanes, not fused results.
  const run = groups.get(runKeyBySessionId.get(sessionId) ?? '')
  if (!run) return null
  return (
    <StripRow icon="git-fork">
      <span className="grow truncate">{t('multirun.strip.text', { count: run.lanes.length })}</span>
      <StripButton onClick={() => useUIStore.getState().setRunOverviewKey(run.key)}>{t('multirun.strip.compare')}</StripButton>
    </StripRow>
  )
}
