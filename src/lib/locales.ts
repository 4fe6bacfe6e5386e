export const supportedLocales = ['en', 'de', 'fr', 'nl', 'zh-CN', 'zh-TW', 'uk', 'es', 'pt-BR', 'ko', 'pl', 'ja', 'tr', 'ar', 'he'] as const

export type Locale = (typeof supportedLocales)[number]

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
