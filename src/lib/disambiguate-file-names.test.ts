/*
 * Each case pairs a list of paths with the folder endings expected for them. The map becomes a
 * plain object first, so that a path without an entry must be absent.
 */
import { expect, test } from 'vitest'
import { disambiguateFileNames } from './disambiguate-file-names'

test.each([
  [['src/app/index', 'lib/app/index', 'docs/readme'], { 'src/app/index': 'src/app', 'lib/app/index': 'lib/app' }],
  [['a/x', 'x', 'a/x'], { 'a/x': 'a' }],
  [['a/b/c', 'a/b/c/'], { 'a/b/c': 'a/b', 'a/b/c/': 'a/b' }],
  [['a/X', 'b/x', '/'], {}],
  [['r/a/x', 'a/x', 'q/b/x'], { 'r/a/x': 'r/a', 'a/x': 'a', 'q/b/x': 'b' }],
])('tells files of one name apart: %j', (paths, expected) => {
  expect(Object.fromEntries(disambiguateFileNames(paths))).toEqual(expected)
})
