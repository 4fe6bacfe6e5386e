import { useI18nStore } from './i18n-store'
import { translate, type TranslationKey, type TranslationParams } from './translate'

/** A text in the language of the moment, for code outside of views. */
export function translateNow(key: TranslationKey, params?: TranslationParams): string {
  const { dictionary, locale, usual } = useI18nStore.getState()
  return translate(dictionary, key, params, locale, usual)
}
