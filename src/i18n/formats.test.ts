/*
 * Checks that lists, export dates and capital letters follow the language. The formatters read the
 * locale from the shared store, so a test sets it there, and the hook below puts English back for
 * the next one.
 */
import { afterEach, expect, test } from 'vitest'
import { capitalize } from '../lib/capitalize'
import { formatList } from './format-list'
import { useI18nStore } from './i18n-store'
import type { Locale } from '../lib/locales'
import { formatExportTimestamp } from './message-time'

afterEach(() => useI18nStore.setState({ locale: 'en' }))

test.each<[Locale, string, string]>([
  ['en', 'a, b, c', 'Mar 5, 2024, 09:07'],
  ['de', 'a, b und c', '5. März 2024, 09:07'],
  ['zh-CN', 'a、b、c', '2024年3月5日 09:07'],
])('lists and dates follow the language: %s', (locale, list, date) => {
  useI18nStore.setState({ locale })
  expect(formatList(['a', 'b', 'c'])).toBe(list)
  // Month 2 is March. The date is made and written in local time, so the expected text does not
  // depend on the machine's time zone.
  expect(formatExportTimestamp(new Date(2024, 2, 5, 9, 7).getTime())).toBe(date)
})

test('names in an Arabic list keep their own order, and the list that of the language', () => {
  useI18nStore.setState({ locale: 'ar' })
  // Each name is isolated between U+2068 and U+2069, and U+200F at the front makes the list run
  // from the right.
  expect(formatList(['a (1)', 'b'])).toBe('\u200f\u2068a (1)\u2069 و\u2068b\u2069')
})

test('a Turkish i keeps its dot', () => {
  expect([capitalize('istek', 'tr'), capitalize('istek')]).toEqual(['İstek', 'Istek'])
})
