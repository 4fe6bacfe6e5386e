import { english } from './en'
import type { Locale } from './locales'
import type { Dictionary } from './translate'

/** Every language but English is a chunk of its own, fetched when somebody chooses it. */
const units: Partial<Record<Locale, () => Promise<{ dict: Dictionary }>>> = {
  ar: () => import('./ar'),
  de: () => import('./de'),
}

const loaded = new Map<Locale, Dictionary>([['en', english]])

export function cachedDictionary(locale: Locale): Dictionary | undefined {
  return loaded.get(locale)
}

/** A failed load rejects and is tried again the next time. */
export async function loadLocaleDictionary(locale: Locale): Promise<Dictionary> {
  const cached = loaded.get(locale)
  if (cached) return cached
  const dictionary = (await units[locale]?.())?.dict ?? english
  loaded.set(locale, dictionary)
  return dictionary
}
