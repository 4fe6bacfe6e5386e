import { byCount } from '../../i18n/plural-forms'
import type { Translate } from '../../i18n/translate'
import { ServerCallError } from '../../runtime/call-server'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { ManualRestartError, reloadOpenCodeConfiguration } from './reload-configuration'

/** Asks while agents are at work. */
export async function mayRestartOpenCode(t: Translate): Promise<boolean> {
  const { size: count } = useSessionStatusStore.getState().activeSessionIds
  if (count === 0) return true
  const message = t(`settings.morvalen.opencodeCli.restart.atWork.${byCount(count, 'one', 'many')}`, { count })
  const action = t('settings.morvalen.opencodeCli.actions.restart')
  return confirmQuestion.ask({ title: t('settings.morvalen.opencodeCli.restart.question'), message, action })
}

/**
 * The user's own command. Asks while agents are at work, tells what comes of it and never fails. Answers whether OpenCode has
 * started anew. `opencodeBinary`: with this program from now on.
 */
export async function restartOpenCode(t: Translate, opencodeBinary?: string): Promise<boolean> {
  if (!(await mayRestartOpenCode(t))) return false
  try {
    await reloadOpenCodeConfiguration({ message: t('settings.morvalen.opencodeCli.actions.restartingOpenCode'), opencodeBinary })
    return true
  } catch (error) {
    if (error instanceof ManualRestartError) toast.warning(t('settings.morvalen.opencodeCli.restart.external'))
    else {
      const reason = error instanceof ServerCallError ? error : undefined
      toast.failure(t(`settings.morvalen.opencodeCli.restart.${opencodeBinary ? 'programFailed' : 'restartFailed'}`), reason)
    }
    return false
  }
}
