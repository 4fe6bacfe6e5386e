import { expect, test } from 'vitest'
import { normalizeLocale } from './locales'

test.each([
  ['zh_Hant_TW', 'zh-TW'],
  ['zh-TW', 'zh-TW'],
  ['zh-Hans-SG', 'zh-CN'],
  ['zh-HK', 'zh-CN'],
  ['PT', 'pt-BR'],
  ['pt_BR', 'pt-BR'],
  ['pt-PT', 'en'],
  ['iw-IL', 'he'],
  ['ua', 'uk'],
  ['de-AT', 'de'],
  ['EN_us', 'en'],
  ['fro', 'en'],
  ['', 'en'],
  [null, 'en'],
])('%s is shown in %s', (tag, locale) => {
  expect(normalizeLocale(tag)).toBe(locale)
})
