/*
 * Shows a stopwatch that ticks while the session runs, and the length of its last turn once it
 * rests. The `running` prop decides which of the two values from the activity store is shown, and
 * with it the colour and the label.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { useLastTurnDuration, useTurnStart } from '../../sync/activity/turn-activity-store'
import { mergeClassNames } from '../../ui/class-names'
import { useSecondTick } from '../../ui/use-ticker'
import { formatStopwatch } from './time-labels'

type SessionTurnDurationProps = { sessionId: string; running: boolean; className?: string }

/** How long the session has been at work, or how long its last turn took. */
export function SessionTurnDuration({ sessionId, running, className }: SessionTurnDurationProps) {
  const { t } = useI18n()
  const start = useTurnStart(sessionId)
  const lastDuration = useLastTurnDuration(sessionId)
  const now = useSecondTick(running)
  // Without a known start this is now minus now, so a running session shows 0:00 until the start
  // arrives.
  const time = running ? now - (start ?? now) : lastDuration
  // Reached with undefined when the session rests and no turn was recorded. The hooks stay above
  // this return, since React needs them called in the same order on each render.
  if (time === undefined) return null
  const duration = formatStopwatch(time)
  const label = t(`sessions.sidebar.session.status.${running ? 'activeFor' : 'lastTurnDuration'}`, { duration })
  return (
    <span
      role="timer"
      aria-label={label}
      title={label}
      className={mergeClassNames('tabular-nums', running ? 'text-info' : 'text-success', className)}
    >
      {duration}
    </span>
  )
}
