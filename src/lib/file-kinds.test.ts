/*
 * Checks that the extension, the grammar and the binary flag of a path fit together, and where
 * text ends and bytes begin.
 */
import { expect, it } from 'vitest'
import { fileExtension, isBinaryFileName, looksBinaryText } from './file-kinds'
import { getLanguageForPath } from './languages'

it.each([
  ['src/Makefile', '', 'makefile', false],
  ['.env', '', 'bash', false],
  ['docs.old/README', '', null, false],
  ['tsconfig.json', 'json', 'jsonc', false],
  ['C:\\Photos\\A.PNG', 'png', null, true],
  ['archive.tar.gz', 'gz', null, true],
  ['logo.svg', 'svg', 'xml', false],
  ['a.constructor', 'constructor', null, false],
])('knows what %s is', (path, extension, language, isBinary) => {
  expect([fileExtension(path), getLanguageForPath(path), isBinaryFileName(path)]).toEqual([extension, language, isBinary])
})

// One odd character in ten is exactly 0.1 and still text, two in ten are not. The NUL behind 8192
// letters lies outside the sample, so it isn't seen.
it.each([
  ['\t\r\n', false],
  ['123456789\x01', false],
  ['12345678\x01\ufffd', true],
  ['%PDF-1.7', true],
  [`${'a'.repeat(8192)}\0`, false],
])('tells text from bytes: case %#', (text, isBinary) => expect(looksBinaryText(text)).toBe(isBinary))
