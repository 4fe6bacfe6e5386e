import type { Translate } from '../i18n/translate'
import { toast } from '../ui/toast'
import { ManualRestartError, reloadOpenCodeConfiguration } from './reload-configuration'

/** The user's own command. Tells what comes of it and never fails. Answers whether OpenCode has started anew. */
export async function restartOpenCode(t: Translate): Promise<boolean> {
  try {
    await reloadOpenCodeConfiguration({ message: t('settings.morvalen.opencodeCli.actions.restartingOpenCode') })
    return true
  } catch (error) {
    if (error instanceof ManualRestartError) toast.warning(t('settings.morvalen.opencodeCli.restart.external'))
    else toast.error(t('settings.morvalen.opencodeCli.restart.restartFailed'))
    return false
  }
}
