import { expect, test } from 'vitest'
import { joinPages } from './paged-lists'

const page = (items: string, cursor: string | null = 'more') => ({ items: [...items], cursor })

test.each([
  // [read again, held before, shown]
  ['abc', 'abcdef', 'abcdef'],
  ['nab', 'abcdef', 'nabcdef'],
  // "b" was closed: it has left the list, and doesn't move down.
  ['acd', 'abcdef', 'acdef'],
  // An old one has changed, and stands at the top now.
  ['fab', 'abcdef', 'fabcde'],
  ['fed', 'abcdef', 'fedabc'],
  ['xyz', 'abcdef', 'xyzabcdef'],
])('the first page %s over %s gives %s', (first, held, shown) => {
  expect(joinPages(page(first), page(held, 'later'), (item) => item)).toEqual(page(shown, 'later'))
})

test('a list that ends with its first page has no others', () => {
  expect(joinPages(page('ab', null), page('abcdef'), (item) => item)).toEqual(page('ab', null))
})
