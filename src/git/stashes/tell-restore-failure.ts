import { translateNow } from '../../i18n/translate-now'
import { translateServerWords } from '../../i18n/write-server-text'
import { toast } from '../../ui/toast'

/** An operation is over, and the changes that were stashed for it may still be away. */
export function tellRestoreFailure({ restoreFailure }: { restoreFailure?: string }): void {
  if (restoreFailure) toast.error(translateNow('gitView.stash.restoreFailed'), { description: translateServerWords(restoreFailure) })
}
