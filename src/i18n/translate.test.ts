/*
 * Checks how a key becomes a sentence: the text comes from the dictionary or else from English,
 * then plural forms and values are filled in. The later tests look at the invisible marks that
 * keep order between Arabic words. Most pass a dictionary of a single text under a borrowed key,
 * so they do not depend on real translations.
 */
import { expect, test } from 'vitest'
import type { Locale } from '../lib/locales'
import { translate, type TranslationParams } from './translate'

const key = 'gitView.history.count'
const polish = '{count, plural, one {# zmiana w {folder}} few {# zmiany w {folder}} many {# zmian w {folder}} other {# zmiany w {folder}}}.'

// The language picks the form: in Polish 1 takes "one", 22 "few" and 12345 "many", while French
// counts 0 as "one".
test.each<[Locale, string | undefined, number, string]>([
  ['pl', polish, 1, '1 zmiana w src.'],
  ['pl', polish, 22, '22 zmiany w src.'],
  ['pl', polish, 12345, '12\u00a0345 zmian w src.'],
  // A form that was left out.
  ['ar', '{count, plural, other {# ملف}}', 2, '2 ملف'],
  ['fr', '{count, plural, one {# fichier} other {# fichiers}}', 0, '0 fichier'],
  ['de', '{count, number} Commits', 1234, '1.234 Commits'],
  // Not translated yet: in the forms and the numbers of English.
  ['de', undefined, 1234, '1,234 commits'],
])('in %s “%s” with %i reads “%s”', (locale, text, count, expected) => {
  // An undefined text leaves the dictionary empty, which sends translate to English and its number
  // format even though the locale is German.
  expect(translate(text === undefined ? {} : { [key]: text }, key, { count, folder: 'src' }, locale)).toBe(expected)
})

test('a word that depends on a value is the given one, else the usual one', () => {
  const written = (params?: TranslationParams, usual?: TranslationParams) =>
    translate({}, 'references.picker.empty.pulls', params, 'en', usual)
  // Neither call gives parameters of its own; the text is still filled in because it holds a
  // select.
  expect([written(), written(undefined, { provider: 'gitlab' })]).toEqual(['No pull requests', 'No merge requests'])
  // Given parameters are spread after the usual ones, so github wins over gitlab here.
  expect([written({ provider: 'gitlab' }), written({ provider: 'github' }, { provider: 'gitlab' })]).toEqual([
    'No merge requests',
    'No pull requests',
  ])
})

test('an English sentence keeps its full stop at the end between Arabic ones', () => {
  // The left-to-right mark is added only to an untranslated text in a right-to-left language.
  expect(translate({}, 'common.failure.noAnswer', {}, 'ar')).toBe('The server does not answer.\u200e')
  expect(translate({}, 'common.failure.noAnswer')).toBe('The server does not answer.')
})

test('paths and commands keep their signs in front between Arabic words', () => {
  const written = (text: string, params?: TranslationParams) => translate({ [key]: text }, key, params, 'ar')
  expect(written('في ~/.ssh أو https:// فقط.')).toBe('في \u2066~/.ssh\u2069 أو \u2066https://\u2069 فقط.')
  // The sign and its placeholder are isolated together first, then the value inside them, hence
  // two closing marks.
  expect(written('حذف /{name}؟', { name: 'tidy' })).toBe('حذف \u2066/\u2068tidy\u2069\u2069؟')
  // A slash right after a placeholder, or a point after a digit, begins no path, so only the
  // values are isolated.
  expect(written('فرع {a}/{b}. 1.5', { a: 'x', b: 'y' })).toBe('فرع \u2068x\u2069/\u2068y\u2069. 1.5')
})

test('a name cannot turn round the rest of a sentence', () => {
  const written = (name: string) => translate({ [key]: 'Delete “{name}” now?' }, key, { name })
  expect(written('a\u202e\u2066b‍')).toBe('Delete “a<U+202E><U+2066>b‍” now?')
  expect(written('a\u2067b')).toBe('Delete “a<U+2067>b” now?')
  // The closing mark comes too early to count against the opening one, so one part is still open
  // and both marks are spelled out.
  expect(written('a\u2069\u2067b')).toBe('Delete “a<U+2069><U+2067>b” now?')
  // Here the opened part is also closed, so the name stays as it is.
  expect(written('a \u2067של\u2069')).toBe('Delete “a \u2067של\u2069” now?')
})
