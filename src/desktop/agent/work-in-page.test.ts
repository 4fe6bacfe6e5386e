/*
 * Checks for which page addresses findUnpermitted asks for permission while a single origin is
 * permitted; null in the second column means that it asks for none. Origins are compared whole, so
 * a longer host or another protocol does not match.
 */
import { expect, it } from 'vitest'
import { findUnpermitted } from './work-in-page'

it.each([
  ['http://localhost:5173/form', null],
  ['http://0.0.0.0:8000/', null],
  ['about:blank', null],
  ['https://shop.test/form', null],
  ['blob:https://shop.test/1b9d6bcd', null],
  ['blob:http://localhost:5173/1b9d6bcd', null],
  ['https://shop.test.evil.test/', 'https://shop.test.evil.test/'],
  ['http://shop.test/form', 'http://shop.test/form'],
  ['blob:https://evil.test/1b9d6bcd', 'https://evil.test/1b9d6bcd'],
])('lets an agent work in %s only with permission for its site', (page, asked) => {
  expect(findUnpermitted(page, ['https://shop.test'])?.unpermitted ?? null).toBe(asked)
})
