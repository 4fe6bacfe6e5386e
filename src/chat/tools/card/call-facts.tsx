/*
 * Renders the small facts beside a call's title: badges for how it stands and the time it took.
 * Both read the state of the part they are given, so a background call shows what was laid over it
 * and not its bare launch.
 */
import { formatElapsed } from '../../../i18n/durations'
import { useI18n } from '../../../i18n/i18n-provider'
import { isShellTool } from '../../../lib/tool-names'
import type { ToolPart, ToolState } from '../../../runtime/opencode/records'
import { metadataOf } from '../../../runtime/opencode/tool-calls/tool-call-readers'
import { StatusBadge } from '../../../ui/badges'
import { useSecondTick } from '../../../ui/use-ticker'
import type { ToolPartHeader } from './card-props'

/** How a call stands, where that is not simply "done". */
export function CallBadges({ part, label }: { part: ToolPart; label: ToolPartHeader['label'] }) {
  const { t } = useI18n()
  const { state } = part
  const halt = state.status === 'error' ? state.halt : undefined
  // A stop comes either from the header's label or from the halt of a failed state. It returns
  // before the exit code is read, so a stopped shell gets no error badge on top.
  if (label === 'stopped' || halt === 'stopped') return <StatusBadge>{t('chat.toolPart.background.stopped')}</StatusBadge>
  if (halt === 'refused') return <StatusBadge>{t('chat.toolPart.refused')}</StatusBadge>
  // A non-zero code replaces the general failure badge, and shows on a completed call too.
  const code = isShellTool(part.tool) ? metadataOf(part)?.exit : undefined
  return (
    <>
      {label === 'background' && <StatusBadge>{t('chat.toolPart.background.label')}</StatusBadge>}
      {typeof code === 'number' && code !== 0 ? (
        <StatusBadge tone="error">{t('chat.toolPart.exitCode', { code })}</StatusBadge>
      ) : (
        state.status === 'error' && <StatusBadge tone="error">{t('chat.toolPart.failed')}</StatusBadge>
      )}
    </>
  )
}

/** Counts while the call runs. Less than a second is not worth a word. */
export function CallDuration({ state }: { state: ToolState }) {
  const now = useSecondTick(state.status === 'running')
  if (state.status === 'pending') return null
  // Pending calls have returned by now, so a start time is there to count from. At 999 ms nothing
  // shows, at 1000 ms the first figure does.
  const duration = (state.status === 'running' ? now : state.time.end) - state.time.start
  if (duration < 1000) return null
  return <bdi className="shrink-0 text-meta text-faint-foreground tabular-nums">{formatElapsed(duration)}</bdi>
}
