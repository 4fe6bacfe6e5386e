/*
 * Checks the translated texts against the English ones under the same keys. `read` takes a text
 * apart into the names it uses, its plural and select groups, and what stands outside them;
 * `findFaults` compares two such results and answers with a phrase for each fault. The plural
 * forms come from `Intl.PluralRules`, so no table of languages has to be kept. The last test gives
 * `findFaults` faulty and correct texts, to show that the check itself works.
 */
import { expect, test } from 'vitest'
import { english } from './en'
import { type Locale, supportedLocales } from '../lib/locales'
import type { Dictionary } from './translate'

// What is missing shows in English (`node scripts/texts.mjs de` lists it). What is here has to be right, or people read
// braces, a number without its noun, or half a sentence.

const files = import.meta.glob<Dictionary>('./*/**/*.json', { eager: true, import: 'default' })
const translations = supportedLocales.filter((locale) => locale !== 'en')

/**
 * The patterns for groups and forms are the same as in `plural-forms.ts` and have to stay so, or
 * the check would accept texts that `writeNumbers` can't read.
 */
const forms = /\{(\w+), (plural|select),((?:\s*\w+ \{(?:[^{}]|\{\w+\})*\})+)\s*\}/g
const form = /(\w+) \{((?:[^{}]|\{\w+\})*)\}/g
const names = /\{(\w+)(?:, number)?\}/g
/** Each sign of an end, in all the writings. */
const ends = { '…': /…$/, '?': /[?？؟]$/, ':': /[:：]$/ }

type Forms = { name: string; kind: string; cases: string[] }

function read(text: string): { names: Set<string>; groups: Forms[]; rest: string } {
  const found = [...text.matchAll(forms)].map(([, name = '', kind = '', group = '']) => ({ name, kind, cases: [...group.matchAll(form)] }))
  const groups = found.map(({ cases, ...group }) => ({ ...group, cases: cases.map(([, one = '']) => one) }))
  const outside = text.replace(forms, '')
  // The contents of the forms are searched as well, so a name that stands only inside a form still
  // counts as used.
  const written = [outside, ...found.flatMap(({ cases }) => cases.map(([, , chosen = '']) => chosen))].join(' ')
  const filled = [...written.matchAll(names)].map(([, name = '']) => name)
  // With groups and names taken out, braces that remain in `rest` belong to nothing that gets
  // filled.
  return { names: new Set([...filled, ...groups.map(({ name }) => name)]), groups, rest: outside.replace(names, '') }
}

/**
 * The last two sets differ where a form serves the number 1 alone, as `one` does in German.
 */
type Plurals = { known: Set<string>; fromOne: Set<string>; fromTwo: Set<string> }

/** Which forms the language has, and which of them numbers up to 999 ask for. */
function readPlurals(locale: Locale): Plurals {
  const rules = new Intl.PluralRules(locale)
  // `other` is put in by hand, because whole numbers in Polish never ask for it, yet
  // `writeNumbers` falls back on it.
  const formsFrom = (first: number) =>
    new Set(['other', ...Array.from({ length: 1000 - first }, (_, index) => rules.select(first + index))])
  return { known: new Set(rules.resolvedOptions().pluralCategories), fromOne: formsFrom(1), fromTwo: formsFrom(2) }
}
const plurals = new Map(supportedLocales.map((locale) => [locale, readPlurals(locale)]))

/** Some texts show what somebody is to write, such as "{env:NAME}". */
const bracesIn = (text: string) => text.replace(/[^{}]/g, '')

function findFaults(key: string, text: string, original: string | undefined, locale: Locale): string[] {
  if (original === undefined) return ['there is no such text']
  const [own, its] = [read(text), read(original)]
  // A name that only chooses between words in English may be missing where a language needs no
  // such choice.
  const mayMiss = new Set(its.groups.filter(({ kind }) => kind === 'select').map(({ name }) => name))
  const missing = [...its.names].filter((name) => !own.names.has(name) && !mayMiss.has(name))
  const unknown = [...own.names].filter((name) => !its.names.has(name))
  const { known, fromOne, fromTwo } = plurals.get(locale)!
  // An English text with a form for `one` can be shown for 1, so the translation needs the forms
  // from 1 on. Otherwise those from 2 on are enough, since a single thing has a text of its own.
  const needed = its.groups.some(({ cases }) => cases.includes('one')) ? fromOne : fromTwo
  // A select has to hold only `other`, the word for values that it doesn't name.
  const lacking = own.groups.flatMap(({ kind, cases }) =>
    (kind === 'plural' ? [...needed] : ['other']).filter((one) => !cases.includes(one)),
  )
  const foreign = own.groups.flatMap(({ kind, cases }) => (kind === 'plural' ? cases.filter((one) => !known.has(one)) : []))
  // The sign has to stand at the end of both texts or of neither. Only the first sign that differs
  // is told.
  const end = Object.entries(ends).find(([, sign]) => sign.test(original) !== sign.test(text))?.[0]
  return [
    ...(text.trim() === '' && original.trim() !== '' ? ['is empty'] : []),
    ...missing.map((name) => `lacks {${name}}`),
    ...unknown.map((name) => `has {${name}}, which nobody fills`),
    ...(!['', bracesIn(its.rest)].includes(bracesIn(own.rest)) ? ['has braces that can’t be read'] : []),
    ...lacking.map((one) => `lacks the form "${one}"`),
    ...foreign.map((one) => `has the form "${one}", which the language doesn’t know`),
    ...(end ? [`ends otherwise than the English one ("${end}")`] : []),
  ]
}

test.each(translations)('the texts in %s can be shown', (locale) => {
  const own = Object.entries(files).filter(([path]) => path.startsWith(`./${locale}/`))
  const faults = own.flatMap(([path, texts]) =>
    Object.entries(texts).flatMap(([key, text]) => {
      // The cast allows a lookup by any key; undefined then means that English has no such text.
      const original = (english as Record<string, string>)[key]
      return findFaults(key, text, original, locale).map((fault) => `${path} ${key}: ${fault}: ${text}`)
    }),
  )
  // Comparing one joined text makes a failure print all the faults, each with its path and key.
  expect(faults.join('\n')).toBe('')
})

test('what can’t be shown is found', () => {
  const faults = (text: string, original: string, locale: Locale = 'pl') => findFaults('', text, original, locale)
  // From 2 on, Polish asks for `few` (2) and `many` (5). `one` may be missing, as the English text
  // has no form for it.
  expect(faults('{count, plural, few {# pliki} many {# plików} other {# pliku}}', '{count} files')).toEqual([])
  expect(faults('{count, plural, one {# plik} other {# pliku}}', '{count} files')).toEqual([
    'lacks the form "few"',
    'lacks the form "many"',
  ])
  expect(faults('{count, plural, one {#} two {#} other {#}}', '{count} files', 'de')).toEqual([
    'has the form "two", which the language doesn’t know',
  ])
  // The comma after `plural` is missing, so the group isn't recognized: {count} counts as lacking,
  // and its braces are left over.
  expect(faults('{nombre} {count, plural other {#}}', '{count} files…')).toEqual([
    'lacks {count}',
    'has {nombre}, which nobody fills',
    'has braces that can’t be read',
    'ends otherwise than the English one ("…")',
  ])
  // The full-width question mark is accepted as the same end.
  expect(faults('Naprawdę？', 'Really?')).toEqual([])
  // The colon keeps `{env:NAME}` from being read as a name. Its braces remain in both texts and
  // agree, so they are no fault.
  expect(
    faults('{kind, select, gitlab {scal} other {pobierz}}: {env:NAME}', '{kind, select, gitlab {merge} other {pull}}: {env:NAME}'),
  ).toEqual([])
})
