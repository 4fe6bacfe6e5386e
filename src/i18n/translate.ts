import { english } from './en'
import { revealHiddenCharacters } from '../lib/hidden-characters'
import type { Locale } from '../lib/locales'
import { textDirectionForLocale } from './locales'
import { writeNumbers } from './plural-forms'

export type TranslationKey = keyof typeof english

export type TranslationParams = Record<string, string | number>

/** The texts of one language. What a language lacks shows in English. */
export type Dictionary = Partial<Record<TranslationKey, string>>

/** What a screen reader reads the page as. A language in which most texts are still missing would be read in its sounds. */
export function languageOf(dictionary: Dictionary, locale: Locale): Locale {
  return dictionary !== english && Object.keys(dictionary).length > Object.keys(english).length / 2 ? locale : 'en'
}

/** Translates a key; `{name}` in the text is replaced by the parameter of that name. */
export type Translate = (key: TranslationKey, params?: TranslationParams) => string

/** "/{name}", "~/.ssh", "https://": between Arabic or Hebrew words the signs in front would move behind the rest. */
const code = /(?<![\w}])(?:https?:\/\/|\w+@(?=[\w{])|\w+=(?=\{)|[~$@./#]+(?=[\w{]))[\w./~:-]*(?:\{\w+\}[\w./~:-]*)*(?<![.:])/g

/** How many parts these marks begin and none ends. */
const countOpenParts = (text: string) =>
  [...text.matchAll(/[\u2066-\u2069]/g)].reduce((open, [mark]) => (mark === '\u2069' ? Math.max(0, open - 1) : open + 1), 0)

/** Branches, titles and the names of extensions come from anywhere. With such marks in them the rest of a question would read backwards. */
const turnsTheRest = (text: string) => /[\u202a-\u202e]/.test(text) || countOpenParts(text) > 0

/** `locale` is the language of the dictionary; `usual`: parameters for when none of that name are given. */
export function translate(
  dictionary: Dictionary,
  key: TranslationKey,
  given?: TranslationParams,
  locale: Locale = 'en',
  usual?: TranslationParams,
): string {
  const isTranslated = dictionary !== english && dictionary[key] !== undefined
  // A key put together at run time can name a text that was never written: the key itself then tells more than nothing.
  const text: string = dictionary[key] ?? english[key] ?? key
  // Without a mark behind it, the full stop of an English sentence would stand in front of it.
  const isInRightToLeft = textDirectionForLocale(locale) === 'rtl'
  const end = !isTranslated && isInRightToLeft && /[.?:…]$/.test(text) ? '\u200e' : ''
  const ordered = isTranslated && isInRightToLeft ? text.replace(code, '\u2066$&\u2069') : text
  if (!given && !text.includes(', select,')) return ordered + end
  const params = { ...usual, ...given }
  const isRightToLeft = /[\u0590-\u08ff]/.test(text)
  return (
    writeNumbers(ordered, params, isTranslated ? locale : 'en').replace(/\{(\w+)\}/g, (placeholder, name: string) => {
      if (!Object.hasOwn(params, name)) return placeholder
      const written = String(params[name])
      const value = turnsTheRest(written) ? revealHiddenCharacters(written) : written
      // Between marks of their own, paths and addresses keep their order inside Arabic and Hebrew.
      return isRightToLeft ? `\u2068${value}\u2069` : value
    }) + end
  )
}
