import { english } from './en'
import type { Locale } from '../lib/locales'
import type { Dictionary } from './translate'

type Unit = {
  dict: Dictionary
  /** Only in the built program (scripts/vite/start-data.mjs), where `dict` has no more than the first screen shows. */
  loadRest?: () => Promise<{ dict: Dictionary }>
}

/** Every language but English is a chunk of its own, fetched when somebody chooses it. */
const units: Partial<Record<Locale, () => Promise<Unit>>> = {
  ar: () => import('./ar'),
  de: () => import('./de'),
  es: () => import('./es'),
  fr: () => import('./fr'),
  he: () => import('./he'),
  ja: () => import('./ja'),
  ko: () => import('./ko'),
  nl: () => import('./nl'),
  pl: () => import('./pl'),
  'pt-BR': () => import('./pt-BR'),
  tr: () => import('./tr'),
  uk: () => import('./uk'),
  'zh-CN': () => import('./zh-CN'),
  'zh-TW': () => import('./zh-TW'),
}

const loaded = new Map<Locale, Dictionary>([['en', english]])

/** All texts of a language, or nothing while some are still to come. */
export function cachedDictionary(locale: Locale): Dictionary | undefined {
  return loaded.get(locale)
}

/** The texts of the first screen, maybe more. Like the next function it rejects when a load fails, and the next call tries again. */
export async function loadFirstTexts(locale: Locale): Promise<Dictionary> {
  return loaded.get(locale) ?? (await units[locale]?.())?.dict ?? english
}

export async function loadLocaleDictionary(locale: Locale): Promise<Dictionary> {
  const unit = loaded.has(locale) ? null : await units[locale]?.()
  const rest = await unit?.loadRest?.()
  const dictionary = loaded.get(locale) ?? (rest ? { ...unit?.dict, ...rest.dict } : (unit?.dict ?? english))
  loaded.set(locale, dictionary)
  return dictionary
}
