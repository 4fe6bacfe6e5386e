import { english } from './en'
import type { Locale } from './locales'

export type TranslationKey = keyof typeof english

export type TranslationParams = Record<string, string | number>

/** The texts of one language. What a language lacks shows in English. */
export type Dictionary = Partial<Record<TranslationKey, string>>

/** What a screen reader reads the page as. A language in which most texts are still missing would be read in its sounds. */
export function languageOf(dictionary: Dictionary, locale: Locale): Locale {
  const keys = Object.keys(english) as TranslationKey[]
  const translated = keys.filter((key) => dictionary[key] && !dictionary[key].startsWith(english[key]))
  return translated.length > keys.length / 2 ? locale : 'en'
}

/** Translates a key; `{name}` in the text is replaced by the parameter of that name. */
export type Translate = (key: TranslationKey, params?: TranslationParams) => string

export function translate(dictionary: Dictionary, key: TranslationKey, params?: TranslationParams): string {
  // A key put together at run time can name a text that was never written: the key itself then tells more than nothing.
  const text: string = dictionary[key] ?? english[key] ?? key
  if (!params) return text
  const isRightToLeft = /[\u0590-\u08ff]/.test(text)
  return text.replace(/\{(\w+)\}/g, (placeholder, name: string) => {
    if (!Object.hasOwn(params, name)) return placeholder
    // Between marks of their own, paths and addresses keep their order inside Arabic and Hebrew.
    return isRightToLeft ? `\u2068${params[name]}\u2069` : String(params[name])
  })
}
