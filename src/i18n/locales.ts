import type { TranslationKey } from './translate'

export const supportedLocales = [
  'en', 'de', 'fr', 'nl', 'zh-CN', 'zh-TW', 'uk', 'es', 'pt-BR', 'ko', 'pl', 'ja', 'tr', 'ar', 'he',
] as const

export type Locale = (typeof supportedLocales)[number]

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

/** Tags that don't simply begin with the locale they mean. The first rule that fits decides. */
const tagRules: [RegExp, Locale][] = [
  [/^zh-(tw$|hant$|hant-)/, 'zh-TW'],
  [/^zh/, 'zh-CN'],
  [/^en/, 'en'],
  [/^(uk|ua)(-|$)/, 'uk'],
  [/^pt(-br(-|$)|$)/, 'pt-BR'],
  [/^(he|iw)(-|$)/, 'he'],
]

/** The supported locale closest to a language tag such as "de-AT" or "zh_Hant_TW"; English for all others. */
export function normalizeLocale(tag: string | null | undefined): Locale {
  const wanted = (tag ?? '').toLowerCase().replaceAll('_', '-')
  const rule = tagRules.find(([pattern]) => pattern.test(wanted))
  if (rule) return rule[1]
  const language = wanted.split('-')[0]
  return supportedLocales.find((locale) => locale === language) ?? 'en'
}

export function textDirectionForLocale(locale: Locale): TextDirection {
  return locale === 'ar' || locale === 'he' ? 'rtl' : 'ltr'
}

/** Whether an element is laid out from right to left, whatever the language of the rest of the page. */
export function isInRtlContext(element: Element | null): boolean {
  return element?.closest('[dir="rtl"], [dir="ltr"]')?.getAttribute('dir') === 'rtl'
}
