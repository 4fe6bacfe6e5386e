/*
 * Checks how chosen lines of a diff get the side and numbers a comment needs, and how far a cut
 * patch can be read.
 */
import { expect, test, vi } from 'vitest'
import { readDiffSide, toOneSide } from './diff-lines'

// Has to come before the `await import` below: static imports are evaluated before this line runs.
globalThis.navigator ??= { userAgent: '' } as Navigator
const { parsePatchFileDiff } = await import('./patch-file-diff')

const diff = parsePatchFileDiff(
  'a.txt',
  `--- a/a.txt
+++ b/a.txt
@@ -1,5 +1,7 @@
 one
+new
+newer
 two
-three
+drei
 four
 five
`,
)!

test.each([
  ['an unchanged line above all changes', { start: 1, end: 1 }, { side: 'additions', start: 1, end: 1 }],
  ['unchanged lines below, chosen upwards', { start: 5, end: 4 }, { side: 'additions', start: 6, end: 7 }],
  ['a removed line', { start: 3, end: 3 }, { side: 'deletions', start: 3, end: 3 }],
  ['a removed line and an unchanged one', { start: 2, end: 3 }, { side: 'deletions', start: 2, end: 3 }],
] as const)('at the left of a diff, %s has its right numbers', (_name, lines, expected) => {
  expect(toOneSide(diff, { ...lines, side: 'deletions' })).toEqual(expected)
})

test('a patch that was cut is read without complaint, as far as it goes', () => {
  const complain = vi.spyOn(console, 'error')
  const cut = parsePatchFileDiff(
    'a.txt',
    '--- a/a.txt\n+++ b/a.txt\n@@ -4 +4 @@\n-four\n+vier\n@@ -7,90 +7,91 @@\n seven\n-eight\n+acht\n+neun\n',
  )!
  // The second header promises 91 new lines, but slicing ends with the three that are there.
  expect(readDiffSide(cut, 'additions')).toEqual([
    { start: 4, lines: ['vier'] },
    { start: 7, lines: ['seven', 'acht', 'neun'] },
  ])
  expect(complain).not.toHaveBeenCalled()
})
