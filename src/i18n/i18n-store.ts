import { create } from 'zustand'
import { cachedDictionary, loadFirstTexts, loadLocaleDictionary } from './dictionaries'
import { english } from './en'
import type { Locale } from '../lib/locales'
import { initialLocale, persistLocale } from './stored-locale'
import type { Dictionary } from './translate'

type I18nStore = {
  locale: Locale
  dictionary: Dictionary
  /** The locale whose texts are being fetched. Until they are here the previous ones stay. */
  loadingLocale: Locale | null
  /** What GitHub calls a pull request is a merge request to somebody who is only at GitLab. */
  usual?: { provider: 'gitlab' }
  setLocale: (locale: Locale) => void
}

export const useI18nStore = create<I18nStore>((_, get) => ({
  locale: 'en',
  dictionary: english,
  loadingLocale: null,
  setLocale(locale) {
    const { locale: current, loadingLocale } = get()
    if (locale === current && !loadingLocale && cachedDictionary(locale)) return
    persistLocale(locale)
    void showLocale(locale)
  },
}))

async function showLocale(locale: Locale, load = loadLocaleDictionary): Promise<void> {
  const cached = cachedDictionary(locale)
  if (cached) {
    useI18nStore.setState({ locale, dictionary: cached, loadingLocale: null })
    return
  }
  useI18nStore.setState({ locale, loadingLocale: locale })
  let dictionary: Dictionary = english
  try {
    dictionary = await load(locale)
  } catch (error) {
    console.error(`[i18n] failed to load locale ${locale}`, error)
  }
  if (useI18nStore.getState().locale === locale) useI18nStore.setState({ dictionary, loadingLocale: null })
}

/** Settles when the first screen's texts are there in this window's first language. */
export const initialTexts: Promise<void> = showLocale(initialLocale(), loadFirstTexts)

/** Settles when all other texts are there as well. It never fails: what can't be fetched shows in English, and the next call tries again. */
export async function fetchOtherTexts(): Promise<void> {
  await initialTexts
  const { locale, loadingLocale } = useI18nStore.getState()
  if (loadingLocale || cachedDictionary(locale)) return
  const dictionary = await loadLocaleDictionary(locale).catch(() => null)
  if (dictionary && useI18nStore.getState().locale === locale) useI18nStore.setState({ dictionary })
}

/** The language for code that isn't a view, such as number and date formats. */
export function getCurrentLocale(): Locale {
  return useI18nStore.getState().locale
}
