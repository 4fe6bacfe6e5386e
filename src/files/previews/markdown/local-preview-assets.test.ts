/*
 * Runs references from a document in /p/docs/ through `resolveLocalReference` and compares the
 * path, or null for what names no file.
 */
import { expect, it } from 'vitest'
import { resolveLocalReference } from './local-preview-assets'

// The fourth row from a `%` that begins no valid escape: it stays as it is.
it.each<[reference: string, path: string | null]>([
  ['img/a.png?raw=1#x', '/p/docs/img/a.png'],
  [' ../a%20b.md ', '/p/a b.md'],
  ['100%.png', '/p/docs/100%.png'],
  ['/elsewhere/a.png', '/elsewhere/a.png'],
  ['//host/a.png', null],
  ['https://host/a.png', null],
  ['data:image/png;base64,AA', null],
  ['#heading', null],
  ['?query', null],
  ['', null],
])('resolves %j', (reference, path) => {
  expect(resolveLocalReference(reference, '/p/docs/')).toBe(path)
})
