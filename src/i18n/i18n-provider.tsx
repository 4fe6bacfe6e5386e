import { DirectionProvider } from '@base-ui/react/direction-provider'
import { createContext, use, useContext, useEffect, useInsertionEffect, useMemo, type ReactNode } from 'react'
import { invokeDesktopCommand } from '../runtime/desktop-bridge'
import { isDesktopShell } from '../runtime/platform'
import { initialTexts, useI18nStore } from './i18n-store'
import { languageLabelKeys, textDirectionForLocale, type TextDirection } from './locales'
import { supportedLocales, type Locale } from '../lib/locales'
import { languageOf, translate, type Translate } from './translate'
import { keepForeignOrder } from './translate-now'

export type LocaleContextValue = {
  locale: Locale
  direction: TextDirection
  locales: typeof supportedLocales
  setLocale: (locale: Locale) => void
  /** A language's name in the current language. */
  label: (locale: Locale) => string
  t: Translate
}

const firstLocale = useI18nStore.getState().locale

const LocaleContext = createContext<LocaleContextValue | null>(null)

/** Surrounds everything else of a page: whatever shows a text lies inside it. */
export function LocaleProvider({ children }: { children: ReactNode }) {
  // The first screen waits for its language, instead of showing English for a moment.
  if (firstLocale !== 'en') use(initialTexts)
  const locale = useI18nStore((state) => state.locale)
  const dictionary = useI18nStore((state) => state.dictionary)
  const usual = useI18nStore((state) => state.usual)
  const setLocale = useI18nStore((state) => state.setLocale)
  const direction = textDirectionForLocale(locale)

  // Before anything measures itself.
  useInsertionEffect(() => {
    document.documentElement.lang = languageOf(dictionary, locale)
    document.documentElement.dir = direction
  }, [dictionary, locale, direction])

  useEffect(() => {
    // Only the desktop shell has menus of its own to translate.
    if (isDesktopShell()) invokeDesktopCommand('desktop_set_locale', { locale }).catch(() => {})
  }, [locale])

  useEffect(() => {
    if (direction === 'ltr') return
    document.addEventListener('mouseover', orderTooltip, true)
    return () => document.removeEventListener('mouseover', orderTooltip, true)
  }, [direction])

  const value = useMemo<LocaleContextValue>(() => {
    const t: Translate = (key, params) => translate(dictionary, key, params, locale, usual)
    return { locale, direction, locales: supportedLocales, setLocale, label: (named) => t(languageLabelKeys[named]), t }
  }, [locale, direction, dictionary, usual, setLocale])

  return (
    <LocaleContext value={value}>
      <DirectionProvider direction={direction}>{children}</DirectionProvider>
    </LocaleContext>
  )
}

/** Browsers write tooltips in the direction of their elements, where the dot of ".env" would go behind it. */
function orderTooltip({ target }: MouseEvent): void {
  const element = target instanceof Element && target.closest('[title]')
  const title = element && element.getAttribute('title')
  if (title && !title.includes('\u2068')) element.setAttribute('title', keepForeignOrder(title))
}

export function useI18n(): LocaleContextValue {
  const value = useContext(LocaleContext)
  if (!value) throw new Error('useI18n needs a LocaleProvider around it')
  return value
}
