/*
 * Shows a session's goal as one row of the work status: its objective, its state in the matching
 * tone, and a click that opens the goal dialog. Without a session or a goal there is no row.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { WorkStatusRow, WorkStatusText } from '../../kit/panels/panel-parts'
import { goalLooks } from '../../sessions/metadata/session-goal-looks'
import type { WorkStatusScope } from '../../shell/chat/work-status-parts'
import { openGoalDialog } from './goal-dialog'
import { useObjective, useSessionGoal } from './use-session-goal'

export function GoalStatusRow({ sessionId, directory }: WorkStatusScope) {
  const { t } = useI18n()
  const goal = useSessionGoal(sessionId)
  // Called before the check below because hooks must run on every render; the empty id only fills
  // the gap until then.
  const objective = useObjective({ sessionId: sessionId ?? '', directory }, goal)
  if (!goal || !sessionId) return null
  const { tone, label } = goalLooks[goal.status]
  return (
    <WorkStatusRow
      icon="target"
      iconTone={tone}
      label={objective || t('chat.goal.row.aria')}
      value={<WorkStatusText tone={tone}>{t(label)}</WorkStatusText>}
      actionLabel={t('chat.goal.button.manageAria')}
      onClick={() => openGoalDialog({ sessionId, directory })}
    />
  )
}
