/*
 * Says under which key each language has its name and which way it is written. The label table is
 * a `Record` over `Locale`, so a new locale does not compile until it has a label. The direction
 * has no such check: a locale not named there counts as left-to-right.
 */
import type { Locale } from '../lib/locales'
import type { TranslationKey } from './translate'

export type TextDirection = 'ltr' | 'rtl'

export const languageLabelKeys: Record<Locale, TranslationKey> = {
  en: 'common.language.english',
  fr: 'common.language.french',
  nl: 'common.language.dutch',
  'zh-CN': 'common.language.simplifiedChinese',
  'zh-TW': 'common.language.traditionalChinese',
  uk: 'common.language.ukrainian',
  es: 'common.language.spanish',
  'pt-BR': 'common.language.brazilianPortuguese',
  ko: 'common.language.korean',
  pl: 'common.language.polish',
  de: 'common.language.german',
  ja: 'common.language.japanese',
  tr: 'common.language.turkish',
  ar: 'common.language.arabic',
  he: 'common.language.hebrew',
}

export function textDirectionForLocale(locale: Locale): TextDirection {
  return locale === 'ar' || locale === 'he' ? 'rtl' : 'ltr'
}

/** Whether an element is laid out from right to left, whatever the language of the rest of the page. */
export function isInRtlContext(element: Element | null): boolean {
  // The nearest `dir` of "rtl" or "ltr" decides, the element's own included; other values such as
  // "auto" are passed over. Null, or no match, gives false.
  return element?.closest('[dir="rtl"], [dir="ltr"]')?.getAttribute('dir') === 'rtl'
}
