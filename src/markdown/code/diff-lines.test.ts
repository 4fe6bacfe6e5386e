/*
 * Checks how the lines of a patch are told apart, with one sign a line for its kind.
 */
import { expect, test } from 'vitest'
import { readDiffLines } from './diff-lines'

const signs = { added: '+', removed: '-', context: ' ', header: '#' }
const kindsOf = (diff: string) =>
  readDiffLines(diff)
    .map(({ kind }) => signs[kind])
    .join('')

// In the second row the hunk promises two old and two new lines. `--- note` is one of them and
// counts as removed; `--- a/y` comes after all four, as a header.
test.each([
  ['a patch', 'diff --git a/x b/x\n--- a/x\n+++ b/x\n@@ -1,2 +1,2 @@ f()\n a\n-b\n+c\n', '#### -+'],
  ['lines that look like headers', '@@ -1,2 +1,2 @@\n--- note\n-b\n+++ c\n+@@ d\n--- a/y', '#--++#'],
  ['no line feed at the end', '@@ -1 +1 @@\n-a\n\\ No newline at end of file\n+++b\n\\ No newline at end of file', '#-#+#'],
  ['hunks without numbers', '*** Update File: x\n@@\n a\n-b\n+c', '## -+'],
  ['a hunk that breaks off', '@@ -1,9 +1,9 @@\n a\ndiff --git a/y b/y\n--- a/y', '# ##'],
  ['no patch at all', 'hello\n\nworld', '   '],
  ['nothing', '', ' '],
])('tells the lines apart: %s', (_, diff, expected) => {
  expect(kindsOf(diff)).toBe(expected)
})
