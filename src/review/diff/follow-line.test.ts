import { expect, test } from 'vitest'
import { followLine } from './follow-line'

// Has to run before the awaited import, whose library asks for the browser as it loads; a static
// import would be hoisted above it.
globalThis.navigator ??= { userAgent: '' } as Navigator
const { parsePatchFileDiff } = await import('./patch-file-diff')

const added = (...lines: string[]) =>
  parsePatchFileDiff('a.txt', `--- /dev/null\n+++ b/a.txt\n@@ -0,0 +1,${lines.length} @@\n${lines.map((line) => `+${line}\n`).join('')}`)!
const before = added('one', 'two', '', 'three', 'four', '', 'five')

test.each([
  ['above', added('new', 'newer', 'one', 'two', '', 'three', 'four', '', 'five'), 6],
  ['below', added('one', 'two', '', 'three', 'four', '', 'fünf'), 4],
  ['above and below at once', added('new', 'newer', 'one', 'two', '', 'three', 'four', '', 'fünf'), 6],
  ['above and right below at once', added('new', 'one', 'two', '', 'three', 'newer', 'four', '', 'fünf'), 5],
  ['itself', added('one', 'two', '', 'drei', 'four', '', 'five'), 4],
])('a line is found again after a change %s', (_where, after, number) => {
  expect(followLine(before, after, 'additions', 4)).toBe(number)
})

test('so is one in the middle of a file, where only the changes and the lines next to them are known', () => {
  const parse = (...hunks: string[]) => parsePatchFileDiff('a.txt', `--- a/a.txt\n+++ b/a.txt\n${hunks.join('')}`)!
  const first = '@@ -7,3 +7,3 @@\n seven\n-eight\n+acht\n nine\n'
  const changed = parse(first, '@@ -40,3 +40,3 @@\n forty\n-old\n+new\n end\n')
  const more = parse('@@ -40,3 +40,6 @@\n forty\n-old\n+new\n+and\n+much\n+more\n fin\n')
  // The first hunk is missing in `more` and the last lines differ, so the line lists agree at
  // neither end and the search for commented lines has to answer.
  expect(followLine(changed, more, 'additions', 41)).toBe(41)
})
