import { expect, test } from 'vitest'
import { english } from './en'
import { type Locale, supportedLocales } from './locales'
import type { Dictionary } from './translate'

// What is missing shows in English (`node scripts/texts.mjs de` lists it). What is here has to be right, or people read
// braces, a number without its noun, or half a sentence.

const files = import.meta.glob<Dictionary>('./*/**/*.json', { eager: true, import: 'default' })
const translations = supportedLocales.filter((locale) => locale !== 'en')

const forms = /\{(\w+), (plural|select),((?:\s*\w+ \{(?:[^{}]|\{\w+\})*\})+)\s*\}/g
const names = /\{(\w+)(?:, number)?\}/g
/** Each sign of an end, in all the writings. */
const ends = { '…': /…$/, '?': /[?？؟]$/, ':': /[:：]$/ }

type Forms = { name: string; kind: string; cases: string[] }

function read(text: string): { names: Set<string>; groups: Forms[]; rest: string } {
  const groups = [...text.matchAll(forms)].map(([, name = '', kind = '', group = '']) => {
    return { name, kind, cases: [...group.matchAll(/(\w+) \{(?:[^{}]|\{\w+\})*\}/g)].map(([, one = '']) => one) }
  })
  const inside = [...text.matchAll(forms)].map(([, , , group = '']) => group).join('')
  const outside = text.replace(forms, '')
  const found = [...`${outside}${inside}`.matchAll(names)].map(([, name = '']) => name)
  return { names: new Set([...found, ...groups.map(({ name }) => name)]), groups, rest: outside.replace(names, '') }
}

/** The forms that a number can ask for in this language. Fractions and millions aren't counted here. */
function neededForms(locale: Locale, hasOne: boolean): Set<string> {
  const rules = new Intl.PluralRules(locale)
  const numbers = Array.from({ length: hasOne ? 999 : 998 }, (_, index) => index + (hasOne ? 1 : 2))
  return new Set(['other', ...numbers.map((number) => rules.select(number))])
}

function findFaults(key: string, text: string, original: string | undefined, locale: Locale): string[] {
  if (original === undefined) return ['there is no such text']
  const [own, its] = [read(text), read(original)]
  const mayMiss = new Set(its.groups.filter(({ kind }) => kind === 'select').map(({ name }) => name))
  const missing = [...its.names].filter((name) => !own.names.has(name) && !mayMiss.has(name))
  const unknown = [...own.names].filter((name) => !its.names.has(name))
  const needed = neededForms(locale, its.groups.some(({ cases }) => cases.includes('one')))
  const known = new Set(new Intl.PluralRules(locale).resolvedOptions().pluralCategories as string[])
  const lacking = own.groups.flatMap(({ kind, cases }) => (kind === 'plural' ? [...needed] : ['other']).filter((one) => !cases.includes(one)))
  const foreign = own.groups.flatMap(({ kind, cases }) => (kind === 'plural' ? cases.filter((one) => !known.has(one)) : []))
  const end = Object.entries(ends).find(([, sign]) => sign.test(original) !== sign.test(text))?.[0]
  return [
    ...(text.trim() === '' && original.trim() !== '' ? ['is empty'] : []),
    ...missing.map((name) => `lacks {${name}}`),
    ...unknown.map((name) => `has {${name}}, which nobody fills`),
    ...(/[{}]/.test(own.rest) ? ['has braces that can’t be read'] : []),
    ...lacking.map((one) => `lacks the form "${one}"`),
    ...foreign.map((one) => `has the form "${one}", which the language doesn’t know`),
    ...(end ? [`ends otherwise than the English one ("${end}")`] : []),
  ]
}

test.each(translations)('the texts in %s can be shown', (locale) => {
  const own = Object.entries(files).filter(([path]) => path.startsWith(`./${locale}/`))
  const faults = own.flatMap(([path, texts]) => Object.entries(texts).flatMap(([key, text]) => {
    const original = (english as Record<string, string>)[key]
    return findFaults(key, text, original, locale).map((fault) => `${path} ${key}: ${fault}: ${text}`)
  }))
  expect(faults.join('\n')).toBe('')
})

test('what can’t be shown is found', () => {
  const faults = (text: string, original: string, locale: Locale = 'pl') => findFaults('', text, original, locale)
  expect(faults('{count, plural, few {# pliki} many {# plików} other {# pliku}}', '{count} files')).toEqual([])
  expect(faults('{count, plural, one {# plik} other {# pliku}}', '{count} files')).toEqual(['lacks the form "few"', 'lacks the form "many"'])
  expect(faults('{count, plural, one {#} two {#} other {#}}', '{count} files', 'de')).toEqual(['has the form "two", which the language doesn’t know'])
  expect(faults('{nombre} {count, plural other {#}}', '{count} files…')).toEqual([
    'lacks {count}', 'has {nombre}, which nobody fills', 'has braces that can’t be read', 'ends otherwise than the English one ("…")',
  ])
  expect(faults('Naprawdę？', 'Really?')).toEqual([])
})
