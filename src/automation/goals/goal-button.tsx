/*
 * Offers the goal control in a composer's footer, in one of two forms. If the session has a goal
 * that isn't complete and the composer isn't armed, a click opens the goal dialog. Otherwise a
 * click arms or disarms the composer, by setting or clearing the goal kept with its text. Nothing
 * is sent from here.
 */
import { useSmallModelAvailability } from '../../config/models/small-model-availability'
import type { Composer } from '../../chat/composer/composer-types'
import { changeComposerText, useComposerText } from '../../chat/composer/content/composer-texts'
import { FooterButton } from '../../chat/composer/footer/footer-button'
import { useI18n } from '../../i18n/i18n-provider'
import { goalLooks } from '../../sessions/metadata/session-goal-looks'
import { Icon } from '../../ui/icons/icon'
import { openGoalDialog } from './goal-dialog'
import { usualBudget } from '../../kit/pickers/goal-offer'
import { useSessionGoal } from './use-session-goal'

/** Makes the next message a goal, or shows the one that the session has. */
export function GoalButton({ composer: { target } }: { composer: Composer }) {
  const { t } = useI18n()
  const { identity, sessionId, directory } = target
  const goal = useSessionGoal(sessionId)
  const isArmed = useComposerText(identity, (text) => text.goal !== undefined)
  // Only the exact answer 'unavailable' blocks arming; any other state leaves the button usable.
  const isUnavailable = useSmallModelAvailability(directory, true) === 'unavailable'
  // After a goal that was reached the next one can be set.
  if (goal && goal.status !== 'complete' && !isArmed) {
    // An armed composer doesn't get here even if the session has a running goal, so it can still
    // be disarmed.
    return (
      <FooterButton
        label={t('chat.goal.button.manageAria')}
        hint={t(goalLooks[goal.status].label)}
        onClick={() => openGoalDialog({ sessionId: sessionId!, directory })}
      >
        <Icon name="target-fill" className={goalLooks[goal.status].color} />
      </FooterButton>
    )
  }
  // Undefined is what marks the composer as not armed, so disarming writes that and drops the
  // budget along with it.
  const toggle = () => changeComposerText(identity, { goal: isArmed ? undefined : { tokenBudget: usualBudget() } })
  // The button is marked with aria-disabled, which doesn't stop clicks by itself, so onClick
  // repeats the condition. Without a small model, arming is refused, but a composer that is
  // already armed can still be disarmed.
  return (
    <FooterButton
      label={t(isArmed ? 'chat.goal.button.disarmAria' : isUnavailable ? 'chat.goal.button.noSmallModel' : 'chat.goal.button.armAria')}
      hint={isUnavailable ? undefined : t(isArmed ? 'chat.goal.button.disarmHint' : 'chat.goal.button.armHint')}
      aria-pressed={isArmed}
      aria-disabled={(isUnavailable && !isArmed) || undefined}
      className="aria-disabled:pointer-events-auto aria-disabled:hover:bg-transparent"
      onClick={() => (isArmed || !isUnavailable) && toggle()}
    >
      <Icon name={isArmed ? 'target-fill' : 'target'} className={isArmed ? 'text-info' : ''} />
    </FooterButton>
  )
}
