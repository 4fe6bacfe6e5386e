import type { CatalogueWriteResult } from '../../../config/catalogues/catalogue-store'
import type { Translate } from '../../../i18n/translate'
import { toast } from '../../../ui/toast'

/** `text` says what was done. An OpenCode that this server didn't start may only know of it after a restart. */
export function tellSaved(t: Translate, text: string, { requiresManualRestart }: CatalogueWriteResult): void {
  if (requiresManualRestart) toast.warning(text, { description: t('settings.item.restartFirst') })
  else toast.success(text)
}
