/*
 * Checks how typed text becomes a path with an optional line and column: a place counts only where
 * it ends the text, and the folder itself stays whole.
 */
import { expect, test } from 'vitest'
import { readFileQuery } from './use-found-files'

test.each([
  [' use store ', { path: 'use store' }],
  ['menu.ts:12', { path: 'menu.ts', line: 12, column: 1 }],
  ['./src/menu.ts:12:5', { path: 'src/menu.ts', line: 12, column: 5 }],
  ['/home/me/app/src/menu.ts(12,5)', { path: 'src/menu.ts', line: 12, column: 5 }],
  ['/home/me/app', { path: '/home/me/app' }],
  ['menu.ts:12 and', { path: 'menu.ts:12 and' }],
])('%j looks for %j', (query, expected) => {
  expect(readFileQuery(query, '/home/me/app')).toEqual(expected)
})
