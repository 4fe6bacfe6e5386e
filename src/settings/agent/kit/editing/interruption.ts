import { byCount } from '../../../../i18n/plural-forms'
import type { Translate } from '../../../../i18n/translate'
import { useSessionStatusStore } from '../../../../sync/activity/session-status-store'
import { confirmQuestion } from '../../../../ui/dialogs/confirm-question'

/** OpenCode may start anew to take a change up. What that means for those who are at work; null when nobody is. */
export function describeInterruption(t: Translate): string | null {
  const { size: count } = useSessionStatusStore.getState().activeSessionIds
  return count > 0 ? t(`settings.agent.interruption.${byCount(count, 'one', 'many')}`, { count }) : null
}

/** Before a change that may stop sessions at work. Answers whether to go on. */
export async function mayInterrupt(t: Translate, action: string): Promise<boolean> {
  const message = describeInterruption(t)
  return message === null || confirmQuestion.ask({ title: t('settings.agent.interruption.question'), message, action })
}
