import type { Locale } from '../lib/locales'

// A text about a number may hold the forms that its language has for it, as translators know them:
// `{count, plural, one {# plik} few {# pliki} many {# plików} other {# pliku}}`. `#` is the number itself, and so is
// `{count, number}`, which groups the digits of large ones. In the same way it may hold a word for each of several values:
// `{provider, select, gitlab {merge} other {pull}} request`.

const forms = /\{(\w+), (plural|select),((?:\s*\w+ \{(?:[^{}]|\{\w+\})*\})+)\s*\}/g
const number = /\{(\w+), number\}/g
const form = /(\w+) \{((?:[^{}]|\{\w+\})*)\}/g

/** Making a format takes far longer than using it. */
const languages = new Map<Locale, { rules: Intl.PluralRules; numbers: Intl.NumberFormat }>()

function languageOf(locale: Locale) {
  const known = languages.get(locale) ?? { rules: new Intl.PluralRules(locale), numbers: new Intl.NumberFormat(locale) }
  languages.set(locale, known)
  return known
}

/** Leaves of each group of forms the one for the number given, and writes the numbers. */
export function writeNumbers(text: string, values: Record<string, string | number>, locale: Locale): string {
  if (!/, (plural|select|number)[,}]/.test(text)) return text
  const { rules, numbers } = languageOf(locale)
  return text
    .replace(forms, (_, name: string, kind: string, group: string) => {
      const texts = new Map([...group.matchAll(form)].map(([, category = '', chosen = '']) => [category, chosen]))
      if (kind === 'select') return texts.get(String(values[name])) ?? texts.get('other') ?? ''
      const value = Number(values[name])
      return (texts.get(rules.select(value)) ?? texts.get('other') ?? '').replaceAll('#', numbers.format(value))
    })
    .replace(number, (_, name: string) => numbers.format(Number(values[name])))
}

/**
 * Many texts stand under two keys: one for exactly one thing, and one for any other number, in which a language writes all its
 * forms. Answers the first of the two words for a count of one.
 */
export function byCount<One extends string, Several extends string>(count: number, one: One, several: Several): One | Several {
  return count === 1 ? one : several
}
