import type { ConfigWriteResult } from '../../../../config/config-writes'
import type { Translate } from '../../../../i18n/translate'
import { toast } from '../../../../ui/toast'

/** A saved change that isn't in force yet would look as if it had no effect. */
export function tellWriteResult({ requiresManualRestart, reloadFailed, message, warning }: Partial<Omit<ConfigWriteResult, 'ok'>>, t: Translate): void {
  if (reloadFailed) toast.warning(message ?? t('settings.agent.reloadFailed'), { description: warning })
  else if (requiresManualRestart) toast.warning(message ?? t('settings.agent.manualRestart'), { description: warning })
}
