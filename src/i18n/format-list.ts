import { getCurrentLocale } from './i18n-store'
import { textDirectionForLocale } from './locales'

/** Making a format takes far longer than using it. */
const formats = new Map<string, Intl.ListFormat>()

/** "a, b, c", joined as the language of the interface does. For people: what programs read keeps its commas. */
export function formatList(items: Iterable<string>): string {
  const locale = getCurrentLocale()
  // The plainest form there is. That of units leaves out the commas in Chinese.
  const format = formats.get(locale) ?? new Intl.ListFormat(locale, { type: 'conjunction', style: 'narrow' })
  formats.set(locale, format)
  if (textDirectionForLocale(locale) === 'ltr') return format.format(items)
  // The list itself runs from the right, whatever its first item is written in.
  return `\u200f${format.format(Array.from(items, (item) => `\u2068${item}\u2069`))}`
}
