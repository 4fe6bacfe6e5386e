import { expect, test } from 'vitest'
import { english } from '../i18n/en'
import { translate, type TranslationKey } from '../i18n/translate'
import { findSettingsPage, type SettingsPageEntry } from './page-registry'
import { searchSettingsItems } from './search-items'

const key = (text: string) => Object.entries(english).find(([, written]) => written === text)?.[0] as TranslationKey
const pageOf = (slug: string) => findSettingsPage(slug) as SettingsPageEntry
const items = [
  { page: pageOf('general'), id: 'general.one', titleKey: key('Loading'), keywords: 'wait spinner señal' },
  { page: pageOf('chat'), id: 'chat.two', titleKey: key('Open'), descriptionKey: key('Unavailable') },
]

test.each([
  ['  ', []],
  ['LOAD', ['general.one']],
  ['spin general', ['general.one']],
  ['unavail chat', ['chat.two']],
  ['open', ['chat.two']],
  ['open spinner', []],
  ['senal', ['general.one']],
])('%j finds %j', (query, ids) => {
  expect(searchSettingsItems(query, items, (name) => translate({}, name)).map(({ id }) => id)).toEqual(ids)
})
