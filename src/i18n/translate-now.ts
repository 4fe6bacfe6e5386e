import { useI18nStore } from './i18n-store'
import { translate, type TranslationKey, type TranslationParams } from './translate'

/** A text in the language of the moment, for code outside of views. */
export function translateNow(key: TranslationKey, params?: TranslationParams): string {
  return translate(useI18nStore.getState().dictionary, key, params)
}
