/*
 * Holds the rules for what counts as a file reference, in three forms: plain text, the address of
 * a link, and paths within longer code. The tables pair each input with its parts, or with null
 * where the text is something else. The last two tests cover the search in code, its running time
 * and its exact positions.
 */
import { expect, test } from 'vitest'
import { type FileReference, findPathsInCode, parseFileAddress, parseFileReference } from './file-reference'

test.each<[string, FileReference | null]>([
  ['src/app.ts', { path: 'src/app.ts' }],
  [' "./src/app.ts" ', { path: './src/app.ts' }],
  ['app.ts:12', { path: 'app.ts', line: 12 }],
  ['src/app.ts:7:2; and more', { path: 'src/app.ts', line: 7, column: 2 }],
  ['src/app.ts:10-12', { path: 'src/app.ts', line: 10, endLine: 12 }],
  ['src/app.ts:10-5', null],
  ['src/app.ts#l5c3', { path: 'src/app.ts', line: 5, column: 3 }],
  ['C:\\work\\app.ts:3', { path: 'C:\\work\\app.ts', line: 3 }],
  ['file:///home/me/app.ts', { path: '/home/me/app.ts' }],
  ['file:///C:/code/app.ts', { path: 'C:/code/app.ts' }],
  ['src/', { path: 'src/' }],
  ['src/app.ts#L5-L10', { path: 'src/app.ts', line: 5, endLine: 10 }],
  ...['übung.md', '说明.md', 'src/ü/a.ts', 'My notes.md', 'docs/My notes.md'].map((path): [string, FileReference] => [path, { path }]),
  ...['.env', '.gitignore', 'Makefile', '[id].tsx', 'app/(auth)/[id]/page.tsx', 'routes/$user.tsx'].map((path): [string, FileReference] => [
    path,
    { path },
  ]),
  ...['', ';', 'npm test', '1.2.3', 'list[0].name', 'call(a.b)', 'https://x.test/a.ts', '#12', '--flag', 'a/b c', 'word', '/'].map(
    (text): [string, null] => [text, null],
  ),
])('%j', (text, reference) => {
  // The parser also returns keys whose value is undefined. toEqual ignores those, so the tables
  // list only what is set.
  expect(parseFileReference(text)).toEqual(reference)
})

// "Makefile" and "docs/my%20file.md#usage" differ from plain text: addresses are decoded, and what
// follows "#" is a heading unless it is a line.
test.each<[string, FileReference | null]>([
  ['Makefile', { path: 'Makefile' }],
  ['docs/my%20file.md#usage', { path: 'docs/my file.md', heading: 'usage' }],
  ['src/app/%5Bid%5D/page.tsx#L5-L10', { path: 'src/app/[id]/page.tsx', line: 5, endLine: 10 }],
  ['./package.json:3', { path: 'package.json', line: 3 }],
  ...[
    '',
    '#usage',
    'https://x.test/a.ts',
    'mailto:a@x.test',
    'editor://open/a.ts',
    '/?session=ses_1',
    '//host/a.ts',
    '%5C%5Chost%5Ca.ts',
  ].map((address): [string, null] => [address, null]),
])('the address %j', (address, reference) => {
  expect(parseFileAddress(address)).toEqual(reference)
})

// Each part could be split into names in many ways, and without an ending no match succeeds, so
// the search has to give up everywhere.
test.each(['$', '(a)', '$$/', '(a)(a)/', '[a'])('finds the end of a text that repeats %j', (part) => {
  const start = performance.now()
  // repeat cuts fractions off: a part of 7 characters comes 2,857 times.
  expect(findPathsInCode(part.repeat(20_000 / part.length))).toEqual([])
  expect(performance.now() - start).toBeLessThan(1_000)
})

test('finds paths in what programs print', () => {
  // The web address, "and/or" and "1/2" stand among real paths and must not be found; the last two
  // have no ending.
  const output =
    'src/a.ts:12:5 error\n  at run (./lib/b.js:3)\nhttps://x.test/c.ts and/or 1/2 C:\\d\\e.cs, "f/g.h" (app/(auth)/[id].tsx) prüfen/Maß.c'
  const found = findPathsInCode(output)
  expect(found.map(({ raw }) => raw)).toEqual([
    'src/a.ts:12:5',
    './lib/b.js:3',
    'C:\\d\\e.cs',
    'f/g.h',
    'app/(auth)/[id].tsx',
    'prüfen/Maß.c',
  ])
  // Callers cut the code at these offsets, so they must enclose exactly the raw text, without
  // quotes or brackets around it.
  expect(found.every(({ start, end, raw }) => output.slice(start, end) === raw)).toBe(true)
})
