/*
 * Shows a session's goal as a strip with its text, its state and either the latest reason or the
 * usage. The main part opens the goal dialog; the button beside it pauses, resumes or clears the
 * goal, depending on its status. The state shown is not always the stored one: an active goal
 * whose session has come to rest is shown as being checked. Pausing, resuming and clearing share
 * one busy flag and one failure message.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { StripButton, StripCloseButton, stripMainClasses, useStripAction } from '../../kit/panels/strip-parts'
import { StripRow } from '../../kit/panels/strip-row'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { goalLooks } from '../../sessions/metadata/session-goal-looks'
import { useSessionSpace } from '../../sessions/spaces/session-spaces'
import type { StripProps } from '../../shell/chat/session-strips'
import { useSessionBusy } from '../../sync/sync-hooks'
import { Icon } from '../../ui/icons/icon'
import { keepFocus } from '../../ui/keep-focus'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { removeGoal, setGoalStatus } from './goal-actions'
import { openGoalDialog } from './goal-dialog'
import { describeReason, describeUsage, useObjective, useSessionGoal } from './use-session-goal'

/** What the session works towards, and how that stands. */
export function GoalStrip({ sessionId, directory }: StripProps) {
  const { t } = useI18n()
  const place = { sessionId, directory }
  const goal = useSessionGoal(sessionId)
  const objective = useObjective(place, goal)
  const isWorking = useSessionBusy(sessionId)
  // Compared with false, so a session without a known space isn't taken for one that is stopped.
  const isStill = useSessionSpace(directory)?.isRunning === false
  // A session that isn't listed, or has no idle time, gives 0, which is earlier than any goal's
  // creation.
  const lastRest = useGlobalSessions(({ entityById }) => entityById.get(sessionId)?.time.idle ?? 0)
  const [isBusy, run] = useStripAction((error) => toast.failure(t('chat.goal.toast.actionFailed'), error))
  if (!goal) return null
  const { color, label } = goalLooks[goal.status]
  // The first turn counts only once it has been checked.
  const hasRested = goal.turnsUsed > 0 || lastRest > goal.createdAt
  // With no turns counted and a goal created at 1000, a last rest at 900 belongs to earlier work,
  // so the plain status shows. A rest at 1500 means a turn has ended since, and the spinner shows
  // until work goes on or the status changes.
  const isBeingChecked = goal.status === 'active' && !isWorking && !isStill && hasRested
  const isUsedUp = goal.tokenBudget !== null && goal.tokensUsed >= goal.tokenBudget
  const text = objective || t('chat.goal.dialog.titleManage')
  const reason = describeReason(goal, t)
  // A goal whose budget is spent can't just be set active: at 200,000 of 200,000 used the dialog
  // opens instead, where the limit can be raised or switched off.
  const resume = () => (isUsedUp ? openGoalDialog(place) : run(() => setGoalStatus(place, goal, 'active')))
  // The statuses divide the buttons so that one shows at a time: pause while active, clear once
  // complete, resume for the rest.
  return (
    <StripRow role="group" aria-label={t('chat.goal.row.aria')}>
      <button
        type="button"
        title={[text, reason].filter(Boolean).join('\n\n')}
        className={stripMainClasses}
        onMouseDown={keepFocus}
        onClick={() => openGoalDialog(place)}
      >
        <Icon name="target" className={`size-3.5 shrink-0 ${color}`} />
        <bdi className="min-w-0 truncate text-foreground">{text}</bdi>
        <span className={`flex shrink-0 items-center gap-1.5 ${color}`}>
          {isBeingChecked && <Spinner className="size-3" />}
          {t(isBeingChecked ? 'chat.goal.status.evaluating' : label)}
        </span>
        <bdi className={`truncate text-meta tabular-nums max-sm:hidden ${reason ? 'min-w-1/4' : 'shrink-0'}`}>
          {reason || describeUsage(goal, t)}
        </bdi>
      </button>
      {goal.status === 'active' && (
        <StripButton disabled={isBusy} onClick={() => run(() => setGoalStatus(place, goal, 'paused'))}>
          {t('chat.goal.action.pause')}
        </StripButton>
      )}
      {goal.status !== 'active' && goal.status !== 'complete' && (
        <StripButton disabled={isBusy} onClick={resume}>
          {t('chat.goal.action.resume')}
        </StripButton>
      )}
      {goal.status === 'complete' && (
        <StripCloseButton label={t('chat.goal.action.clear')} disabled={isBusy} onClick={() => run(() => removeGoal(place, goal))} />
      )}
    </StripRow>
  )
}
