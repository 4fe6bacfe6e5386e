import { getCurrentLocale } from './i18n-store'

/** Making a format takes far longer than using it, and lists write hundreds of dates. */
const formats = new Map<string, Intl.DateTimeFormat>()

/** In the language of the interface. */
export function formatDate(date: Date | number, options: Intl.DateTimeFormatOptions): string {
  const key = JSON.stringify([getCurrentLocale(), options])
  const known = formats.get(key) ?? new Intl.DateTimeFormat(getCurrentLocale(), options)
  formats.set(key, known)
  return known.format(date)
}
