/*
 * Shows a toast whose title, and description if given as a key, are translated at the moment of
 * the call; a plain string appears as it is.
 */
import type { TranslationKey, TranslationParams } from '../i18n/translate'
import { translateNow } from '../i18n/translate-now'
import { toast } from '../ui/toast'

/** Tells the user something from code that is no view. */
export function notify(
  kind: 'info' | 'warning' | 'error',
  title: TranslationKey,
  describe?: { key: TranslationKey; params?: TranslationParams } | string,
): void {
  const description = typeof describe === 'object' ? translateNow(describe.key, describe.params) : describe
  toast[kind](translateNow(title), description ? { description } : undefined)
}
