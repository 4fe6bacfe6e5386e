/*
 * Checks which lines get isolating marks, and that none do while the window reads left to right.
 */
import { afterEach, expect, test } from 'vitest'
import { useI18nStore } from './i18n-store'
import { keepForeignOrder } from './translate-now'

// The store outlives a test, so Arabic would otherwise stay set for the next one.
afterEach(() => useI18nStore.setState({ locale: 'en' }))

test('only the lines of others get an order of their own between Arabic ones', () => {
  // Only the second line has Latin letters and no Arabic ones; the third has no letters at all.
  const text = 'Git: لا يوجد فرع.\nfix(api): retry (twice).\n12 (3)'
  expect(keepForeignOrder(text)).toBe(text)
  useI18nStore.setState({ locale: 'ar' })
  expect(keepForeignOrder(text)).toBe('Git: لا يوجد فرع.\n\u2068fix(api): retry (twice).\u2069\n12 (3)')
})
