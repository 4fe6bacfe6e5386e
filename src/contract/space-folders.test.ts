/*
 * Checks that slashes and dots are resolved before a folder is matched to a space's id.
 */
import { expect, test } from 'vitest'
import { spaceIdOfDirectory } from './space-folders'

// In "/spaces/s-4k2/../../home" the two ".." drop both segments before "home", hence null; "s-Web"
// fails by its capital.
test.each([
  ['/spaces/s-4k2', 's-4k2'],
  ['/spaces/s-4k2/src/main.ts', 's-4k2'],
  ['//spaces/./s-4k2/', 's-4k2'],
  ['\\spaces\\s-4k2', 's-4k2'],
  ['/home/../spaces/s-4k2', 's-4k2'],
  ['/spaces/s-4k2/../../home', null],
  ['/spaces/web', null],
  ['/spaces/s-Web', null],
  ['/spaces', null],
  ['/home/spaces/s-4k2', null],
  ['spaces/s-4k2', null],
  ['', null],
  [null, null],
])('%s is in the space %s', (directory, id) => {
  expect(spaceIdOfDirectory(directory)).toBe(id)
})
