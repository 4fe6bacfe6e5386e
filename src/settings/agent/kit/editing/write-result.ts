import type { ConfigWriteResult } from '../../../../config/config-writes'
import type { Translate } from '../../../../i18n/translate'
import { translateServerWords } from '../../../../i18n/write-server-text'
import { toast } from '../../../../ui/toast'

/** A saved change that isn't in force yet would look as if it had no effect. */
export function tellWriteResult(
  { requiresManualRestart, reloadFailed, message, warning }: Partial<Omit<ConfigWriteResult, 'ok'>>,
  t: Translate,
): void {
  const words = message && translateServerWords(message)
  // A page saves after each field.
  const options = { id: 'config-write', description: warning }
  if (reloadFailed) toast.warning(words ?? t('settings.agent.reloadFailed'), options)
  else if (requiresManualRestart) toast.warning(words ?? t('settings.agent.manualRestart'), options)
}
