import { expect, test } from 'vitest'
import { joinPages } from './paged-lists'

/** A capital letter has changed since. */
const page = (items: string, cursor: string | null = 'more') => {
  return { items: [...items].map((item) => ({ item, updatedAt: item === item.toUpperCase() ? 'new' : 'old' })), cursor }
}

test.each([
  // [read again, held before, shown]
  ['abc', 'abcdef', 'abcdef', 'later'],
  ['Nab', 'abcdef', 'Nabcdef', 'later'],
  // "b" was closed: it has left the list, and doesn't move down.
  ['acd', 'abcdef', 'acdef', 'later'],
  // An old one has changed, and stands at the top now.
  ['Fab', 'abcdef', 'Fabcde', 'later'],
  // Others may have changed that would stand between these and "a".
  ['FED', 'abcdef', 'FED', 'more'],
  ['XYZ', 'abcdef', 'XYZ', 'more'],
])('the first page %s over %s gives %s', (first, held, shown, cursor) => {
  expect(joinPages(page(first), page(held, 'later'), ({ item }) => item.toLowerCase())).toEqual(page(shown, cursor))
})

test('a list that ends with its first page has no others', () => {
  expect(joinPages(page('ab', null), page('abcdef'), ({ item }) => item)).toEqual(page('ab', null))
})
