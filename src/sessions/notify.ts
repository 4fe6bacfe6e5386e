import type { TranslationKey, TranslationParams } from '../i18n/translate'

/** Tells the user something from code that is no view. Toasts and texts are loaded when there is first something to tell. */
export async function notify(
  kind: 'info' | 'warning' | 'error',
  title: TranslationKey,
  describe?: { key: TranslationKey; params?: TranslationParams } | string,
): Promise<void> {
  const [{ toast }, { useI18nStore }, { translate }] = await Promise.all([
    import('../ui/toast'), import('../i18n/i18n-store'), import('../i18n/translate'),
  ])
  const { dictionary } = useI18nStore.getState()
  const description = typeof describe === 'object' ? translate(dictionary, describe.key, describe.params) : describe
  toast[kind](translate(dictionary, title), description ? { description } : undefined)
}
