import { useI18nStore } from './i18n-store'
import { textDirectionForLocale } from './locales'
import { translate, type TranslationKey, type TranslationParams } from './translate'

/** A text in the language of the moment, for code outside of views. */
export function translateNow(key: TranslationKey, params?: TranslationParams): string {
  const { dictionary, locale, usual } = useI18nStore.getState()
  return translate(dictionary, key, params, locale, usual)
}

/** The same for how the window is read. */
export function isRightToLeft(): boolean {
  return textDirectionForLocale(useI18nStore.getState().locale) === 'rtl'
}

/** What a program or a server says in English. In an Arabic or Hebrew window its full stops would go to the front. */
export function keepOwnOrder(text: string): string {
  return isolate(text, /.+/g)
}

/** The same for lines that may also be translated: those that begin with the name of a program are not for its order. */
export function keepForeignOrder(text: string): string {
  return isolate(text, /^[^\u0590-\u08ff\n]*[a-z][^\u0590-\u08ff\n]*$/gim)
}

function isolate(text: string, lines: RegExp): string {
  return isRightToLeft() ? text.replace(lines, '\u2068$&\u2069') : text
}
