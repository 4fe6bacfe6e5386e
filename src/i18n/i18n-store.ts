import { create } from 'zustand'
import { cachedDictionary, loadLocaleDictionary } from './dictionaries'
import { english } from './en'
import type { Locale } from './locales'
import { initialLocale, persistLocale } from './stored-locale'
import type { Dictionary } from './translate'

type I18nStore = {
  locale: Locale
  dictionary: Dictionary
  /** The locale whose texts are being fetched. Until they are here the previous ones stay. */
  loadingLocale: Locale | null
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

async function showLocale(locale: Locale): Promise<void> {
  const cached = cachedDictionary(locale)
  if (cached) {
    useI18nStore.setState({ locale, dictionary: cached, loadingLocale: null })
    return
  }
  useI18nStore.setState({ locale, loadingLocale: locale })
  let dictionary: Dictionary = english
  try {
    dictionary = await loadLocaleDictionary(locale)
  } catch (error) {
    console.error(`[i18n] failed to load locale ${locale}`, error)
  }
  if (useI18nStore.getState().locale === locale) useI18nStore.setState({ dictionary, loadingLocale: null })
}

/** Settles when the texts of this window's first language are there. */
export const initialTexts: Promise<void> = showLocale(initialLocale())

/** The language for code that isn't a view, such as number and date formats. */
export function getCurrentLocale(): Locale {
  return useI18nStore.getState().locale
}
