/*
 * Checks the settings search on small hand-made rows, first in English and then with the real
 * dictionaries of several languages. Queries run through the same translation as in the app, so
 * the second table also fails when a dictionary lacks the everyday word.
 */
import { expect, test } from 'vitest'
import { loadLocaleDictionary } from '../i18n/dictionaries'
import { english } from '../i18n/en'
import { translate, type TranslationKey } from '../i18n/translate'
import type { Locale } from '../lib/locales'
import { findSettingsPage, type SettingsPageEntry } from './page-registry'
import { searchSettingsItems } from './search-items'

/**
 * Finds a key by its English text. If that text is reworded, this gives undefined, which the cast
 * hides from the compiler.
 */
const key = (text: string) => Object.entries(english).find(([, written]) => written === text)?.[0] as TranslationKey
const pageOf = (slug: string) => findSettingsPage(slug) as SettingsPageEntry
const items = [
  { page: pageOf('general'), id: 'general.one', titleKey: key('Loading'), keywords: 'wait spinner señal' },
  { page: pageOf('chat'), id: 'chat.two', titleKey: key('Open'), descriptionKey: key('Unavailable') },
]

// All words must meet in one row: "open" is in the second and "spinner" in the first, so "open
// spinner" finds nothing.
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

// "Ton" must find nothing although "buttons" contains it, since keywords count only from their
// beginning.
test.each<[Locale, string, string[]]>([
  ['en', 'colour', ['dark']],
  ['de', 'Schriftgröße', ['size']],
  ['de', 'dunkelm', ['dark']],
  ['de', 'Ton', []],
  ['fr', 'touche entree', ['send']],
  ['tr', 'yazı boyutu', ['size']],
  ['ar', 'مظلم', ['dark']],
  ['ja', 'フォントサイズ', ['size']],
  ['zh-CN', '夜间', ['dark']],
])('in %s the everyday word %j finds %j', async (locale, query, ids) => {
  const rows = [
    { page: pageOf('appearance'), id: 'size', titleKey: key('Text size'), keywords: 'font text' },
    { page: pageOf('appearance'), id: 'dark', titleKey: key('Dark theme'), keywords: 'colors buttons' },
    { page: pageOf('chat'), id: 'send', titleKey: key('Send with'), keywords: 'enter to send' },
  ]
  const texts = await loadLocaleDictionary(locale)
  expect(searchSettingsItems(query, rows, (name) => translate(texts, name, undefined, locale)).map(({ id }) => id)).toEqual(ids)
})
