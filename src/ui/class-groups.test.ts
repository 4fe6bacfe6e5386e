/*
 * Holds the short table behind `mergeClassNames` against the full one of `tailwind-merge`, for the
 * utilities that the views under `src` really use. They are gathered from the source text, sorted
 * into kinds, and then paired in both orders. A pair that the two tables merge differently fails
 * the test and is listed by name.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { extendTailwindMerge } from 'tailwind-merge'
import { expect, test } from 'vitest'
import { mergeClassNames } from './class-names'

/**
 * The theme's own names have to be known here too, or `text-meta` would pass for a colour and the
 * comparison would be off.
 */
const mergeByTheirTable = extendTailwindMerge({
  extend: {
    theme: {
      text: ['title', 'ui-header', 'ui', 'ui-label', 'meta', 'micro', 'code', 'markdown'],
      shadow: ['thumb', 'popup', 'dialog'],
      spacing: ['touch'],
    },
  },
})

/** Whatever stands between quotes in a view and that their table takes for a utility, without modifiers like `hover:`. */
function readUtilities(): string[] {
  const views = readdirSync('src', { recursive: true, encoding: 'utf8' }).filter((path) => path.endsWith('.tsx'))
  const words = views.flatMap(
    (path) => readFileSync(`src/${path}`, 'utf8').match(/(?<=['"`\s:])-?[a-z][\w./%()-]*(\[[^\]\s'"`]+\])?(?=['"`\s])/g) ?? [],
  )
  // A known utility pushes out its own double, so `px-3 px-3` becomes `px-3`, while a word unknown
  // to the table stays twice and is dropped.
  return [...new Set(words)].filter((word) => mergeByTheirTable(`${word} ${word}`) === word)
}

test('utilities push each other aside as in the whole table', () => {
  const utilities = readUtilities()
  // Guards against a pattern that finds next to nothing, with which the comparison below would
  // pass idly.
  expect(utilities.length).toBeGreaterThan(500)
  // One of each kind is enough as the other side.
  const kinds: string[] = []
  // Same kind means that each removes the other. `p-2` removes an earlier `px-2` but not the
  // reverse, so both are kept as kinds.
  for (const name of utilities)
    if (!kinds.some((kind) => mergeByTheirTable(`${kind} ${name}`) === name && mergeByTheirTable(`${name} ${kind}`) === kind))
      kinds.push(name)
  const pairs = utilities.flatMap((name) => kinds.filter((kind) => kind !== name).flatMap((kind) => [`${name} ${kind}`, `${kind} ${name}`]))
  expect(
    pairs.filter((pair) => mergeClassNames(pair) !== mergeByTheirTable(pair)),
    'add their kind to class-groups.ts',
  ).toEqual([])
})
