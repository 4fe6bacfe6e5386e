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

/**
 * Whatever people else shorten thousands to, developers say "200K" of tokens. And the marks that Arabic and Hebrew set between an amount
 * and its "$" turn the two round where the amount stands alone.
 */
export function createNumberFormat(locale: string, options: Intl.NumberFormatOptions): Intl.NumberFormat {
  const isForeign =
    (options.notation === 'compact' && /^(?:ja|ko|tr|zh)/.test(locale)) || (options.style === 'currency' && /^(?:ar|he)/.test(locale))
  return new Intl.NumberFormat(isForeign ? 'en' : locale, { currencyDisplay: 'narrowSymbol', ...options })
}
