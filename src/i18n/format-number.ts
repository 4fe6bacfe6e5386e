import { getCurrentLocale } from './i18n-store'

/** Making a format takes far longer than using it, and lists write hundreds of numbers. */
const formats = new Map<string, Intl.NumberFormat>()

/** In the language of the interface. */
export function formatNumber(value: number, options: Intl.NumberFormatOptions = {}): string {
  const key = JSON.stringify([getCurrentLocale(), options])
  const known = formats.get(key) ?? createNumberFormat(getCurrentLocale(), options)
  formats.set(key, known)
  return known.format(value)
}

/** Whatever people else shorten thousands to, developers say "200K" of tokens. */
export function createNumberFormat(locale: string, options: Intl.NumberFormatOptions): Intl.NumberFormat {
  const writing = options.notation === 'compact' && /^(?:ja|ko|tr|zh)/.test(locale) ? 'en' : locale
  return new Intl.NumberFormat(writing, { currencyDisplay: 'narrowSymbol', ...options })
}
