/*
 * Pins down the order and limits of the fuzzy search: exact scores where a text holds the query,
 * but only which items come back where Fuse judges the likeness.
 */
import { describe, expect, test } from 'vitest'
import { fuzzyFilter, fuzzyRank, matchesFuzzyQuery } from './fuzzy'

const self = (text: string) => text

describe('fuzzyRank', () => {
  test('what begins with the query comes first, then the earliest place', () => {
    // A hit at index 0 scores -1, any other its index / 1000: `com` stands at 2 in `recompute` and
    // at 6 in `clone command`.
    expect(fuzzyRank(['Clone command', 'Recompute', 'Commit'], 'com', self)).toEqual([
      { item: 'Commit', score: -1 },
      { item: 'Recompute', score: 0.002 },
      { item: 'Clone command', score: 0.006 },
    ])
  })

  test('finds mistyped texts unless it shall not, and cuts the list', () => {
    const names = ['settings', 'sessions', '']
    expect(fuzzyRank(names, 'settngs', self).map(({ item }) => item)).toEqual(['settings'])
    expect(fuzzyRank(names, 'settngs', self, { noFuzzy: true })).toEqual([])
    expect(fuzzyRank(names, 's', self, { limit: 1 })).toHaveLength(1)
    // An empty query returns before the limit applies, so all three come back, even the empty
    // name, which no other query finds.
    expect(fuzzyRank(names, '', self, { limit: 1 })).toHaveLength(3)
  })
})

describe('fuzzyFilter', () => {
  const models = [
    { name: 'Aria 3 mini', about: 'Small and quick' },
    { name: 'Aria 3', about: 'For hard problems' },
    { name: 'Café', about: 'Speaks French' },
  ]
  const search = (query: string) => fuzzyFilter(models, query, ({ name, about }) => [name, about]).map(({ name }) => name)

  test.each([
    ['  ', ['Aria 3 mini', 'Aria 3', 'Café']],
    ['aria', ['Aria 3 mini', 'Aria 3']],
    ['aria 3 hard', ['Aria 3']],
    ['aria french', []],
    ['cafe', ['Café']],
    // Mistyped: only one word of three letters or more is looked for that way.
    ['quikc', ['Aria 3 mini']],
    ['aria quikc', []],
    ['zq', []],
  ])('"%s"', (query, names) => {
    expect(search(query)).toEqual(names)
  })

  test('the exact text goes before one that only begins so', () => {
    expect(fuzzyFilter(['main-old', 'main'], 'main', (name) => [name])).toEqual(['main', 'main-old'])
    // Words may come in any order and from different texts: `api` scores 0.1 after its hyphen,
    // `retry` 0.05 at the beginning.
    expect(matchesFuzzyQuery(['retry-uploads', 'harbor-api'], 'api retry')).toBe(true)
  })
})
