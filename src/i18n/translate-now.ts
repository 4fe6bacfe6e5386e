import { useI18nStore } from './i18n-store'
import { textDirectionForLocale } from './locales'
import { translate, type TranslationKey, type TranslationParams } from './translate'

/** A text in the language of the moment, for code outside of views. */
export function translateNow(key: TranslationKey, params?: TranslationParams): string {
  const { dictionary, locale, usual } = useI18nStore.getState()
  return translate(dictionary, key, params, locale, usual)
}

/** What a program or a server says in English. In an Arabic or Hebrew window its full stops would go to the front. */
export function keepOwnOrder(text: string): string {
  return textDirectionForLocale(useI18nStore.getState().locale) === 'rtl' ? text.replace(/.+/g, '\u2068$&\u2069') : text
}
