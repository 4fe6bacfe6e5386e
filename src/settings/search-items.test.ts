import { expect, test } from 'vitest'
import { english } from '../i18n/en'
import { translate, type TranslationKey } from '../i18n/translate'
import type { SettingsItem } from '../shell/settings-pages'
import { searchSettingsItems } from './search-items'

const key = (text: string) => Object.entries(english).find(([, written]) => written === text)?.[0] as TranslationKey
const items: (SettingsItem & { page: 'chat' | 'general' })[] = [
  { page: 'general', id: 'general.one', titleKey: key('Loading'), keywords: 'wait spinner' },
  { page: 'chat', id: 'chat.two', titleKey: key('Open'), descriptionKey: key('Unavailable') },
  { page: 'chat', id: 'chat.three', titleKey: key('Open'), isOffered: () => false },
]

test.each([
  ['  ', []],
  ['LOAD', ['general.one']],
  ['spin general', ['general.one']],
  ['unavail chat', ['chat.two']],
  ['open', ['chat.two']],
  ['open spinner', []],
])('%j finds %j', (query, ids) => {
  const found = searchSettingsItems({ query, items, t: (name) => translate({}, name), getPageTitle: (page) => page })
  expect(found.map(({ id }) => id)).toEqual(ids)
})
