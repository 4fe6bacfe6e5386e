import { expect, test } from 'vitest'
import { followLine } from './follow-line'

globalThis.navigator ??= { userAgent: '' } as Navigator
const { parsePatchFileDiff } = await import('./patch-file-diff')

const added = (...lines: string[]) =>
  parsePatchFileDiff('a.txt', `--- /dev/null\n+++ b/a.txt\n@@ -0,0 +1,${lines.length} @@\n${lines.map((line) => `+${line}\n`).join('')}`)!
const before = added('one', 'two', '', 'three', 'four', '', 'five')

test.each([
  ['above', added('new', 'newer', 'one', 'two', '', 'three', 'four', '', 'five'), 6],
  ['below', added('one', 'two', '', 'three', 'four', '', 'fünf'), 4],
  ['above and below at once', added('new', 'newer', 'one', 'two', '', 'three', 'four', '', 'fünf'), 6],
  ['itself', added('one', 'two', '', 'drei', 'four', '', 'five'), 4],
])('a line is found again after a change %s', (_where, after, number) => {
  expect(followLine(before, after, 'additions', 4)).toBe(number)
})
