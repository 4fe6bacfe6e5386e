/*
 * Turns a session's goal into a small target mark whose colour and label follow the goal's status.
 */
import { useI18n } from '../../i18n/i18n-provider'
import type { SessionRecord } from '../../runtime/opencode/records'
import { readSessionGoal } from '../../sessions/metadata/session-goal'
import { goalLooks } from '../../sessions/metadata/session-goal-looks'
import { useUIStore } from '../../shell/ui-store'
import { Mark } from './session-status'

/** How the goal stands that the session works towards. */
export function SessionGoalMark({ session }: { session: SessionRecord }) {
  const { t } = useI18n()
  const isOn = useUIStore((state) => state.sessionGoalEnabled)
  // With the setting off the session isn't even read, and the row looks as if it had no goal.
  const goal = isOn ? readSessionGoal(session) : null
  if (!goal) return null
  const { label, color } = goalLooks[goal.status]
  // The look's label is a translation key, so it is translated first and then put into the
  // sentence.
  return <Mark icon="target" label={t('chat.goal.mark', { status: t(label) })} className={color} />
}
