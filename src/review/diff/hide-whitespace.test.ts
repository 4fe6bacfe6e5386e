/*
 * Parses small patches, hides their white space changes and writes the result out as a patch
 * again, so that runs, line lists and headers are checked against each other in one comparison.
 * The later tests cover what the hiding builds on: which patches the parser reads, when it calls a
 * diff partial, and where each hunk has its anchor.
 */
import { expect, test } from 'vitest'
import type { ParsedFileDiff } from './patch-file-diff'

// The library asks what browser it runs in.
globalThis.navigator ??= { userAgent: '' } as Navigator
const { getHunkAnchors, parsePatchFileDiff } = await import('./patch-file-diff')
const { hideWhitespaceChanges } = await import('./hide-whitespace')

const parse = (...hunks: string[]) => parsePatchFileDiff('a.ts', `--- a/a.ts\n+++ b/a.ts\n${hunks.join('')}`, { pairsLines: false })!

/** The diff as a patch again, from nothing but its line lists and runs. */
function write({ hunks, deletionLines, additionLines }: ParsedFileDiff): string {
  // Lines keep their own line ends and a header brings its own, so everything is joined without
  // separators. No hunks give an empty string.
  return hunks
    .map(
      ({ hunkSpecs = '', hunkContent }) =>
        hunkSpecs +
        hunkContent
          .map((run) => {
            const mark = (sign: string, lines: string[]) => lines.map((line) => sign + line).join('')
            const fresh = (count: number) => additionLines.slice(run.additionLineIndex, run.additionLineIndex + count)
            // Unchanged lines are taken from the new side, so a line that was only indented shows
            // its new indent: `-a` and `+ a` become `  a`.
            if (run.type === 'context') return mark(' ', fresh(run.lines))
            return (
              mark('-', deletionLines.slice(run.deletionLineIndex, run.deletionLineIndex + run.deletions)) + mark('+', fresh(run.additions))
            )
          })
          .join(''),
    )
    .join('')
}

const context = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, index) => ` ${from + index}\n`).join('')

test.each([
  ['a file that was only indented has no hunk left', ['@@ -1,2 +1,2 @@\n-a\n-b\n+  a\n+\tb\n'], ''],
  ['other line ends are hidden', ['@@ -1 +1 @@\n-a\r\n+a\n'], ''],
  [
    'of three lines only the one that says something else stays',
    ['@@ -4,5 +4,5 @@ f()\n 4\n-a\n-b\n-c\n+ a\n+B\n+ c\n 8\n'],
    '@@ -4,5 +4,5 @@ f()\n 4\n  a\n-b\n+B\n  c\n 8\n',
  ],
  [
    'more than six unchanged lines part a hunk',
    [`@@ -1,11 +1,11 @@\n 1\n-x\n+y\n${context(3, 5)}-6\n+ 6\n${context(7, 9)}-x\n+y\n 11\n`],
    `@@ -1,5 +1,5 @@\n 1\n-x\n+y\n${context(3, 5)}@@ -7,5 +7,5 @@\n${context(7, 9)}-x\n+y\n 11\n`,
  ],
  [
    'up to six do not',
    [`@@ -1,9 +1,9 @@\n-x\n+y\n${context(2, 4)}-5\n+ 5\n${context(6, 7)}-x\n+y\n 9\n`],
    `@@ -1,9 +1,9 @@\n-x\n+y\n${context(2, 4)}  5\n${context(6, 7)}-x\n+y\n 9\n`,
  ],
  [
    'a hunk goes, the next one keeps its place',
    ['@@ -1 +1 @@\n-a\n+ a\n', '@@ -20 +20,2 @@\n-b\n+c\n+d\n'],
    '@@ -20,1 +20,2 @@\n-b\n+c\n+d\n',
  ],
])('%s', (_name, hunks, expected) => {
  const diff = parse(...hunks)
  const shown = hideWhitespaceChanges(diff)
  expect(write(shown)).toBe(expected)
  // The count has to fit the lists that are left, also after lines of vanished hunks were dropped.
  expect(shown.additionLines.join('').length).toBe(shown.additionCharacterCount)
  // Asking again must give the very same object, not an equal one.
  expect(hideWhitespaceChanges(diff)).toBe(shown)
})

test('a diff without such changes stays the same record', () => {
  const diff = parse('@@ -1,2 +1,2 @@\n a\n-b\n+c\n')
  expect(hideWhitespaceChanges(diff)).toBe(diff)
})

test('patches of every origin are read: with and without a head, with empty lines that lost their blank', () => {
  // The second line is wholly empty, without the blank that marks an unchanged line, and must
  // still be read as one.
  const hunk = '@@ -1,4 +1,4 @@\n a\n\n-b\n+c\n d\n'
  for (const head of [
    '',
    '--- a/x\n+++ b/x\n',
    'diff --git "a/\\303\\274" "b/\\303\\274"\nindex 1..2\n--- "a/\\303\\274"\n+++ "b/\\303\\274"\n',
  ]) {
    expect(parsePatchFileDiff('ü.ts', head + hunk)).toMatchObject({
      name: 'ü.ts',
      type: 'change',
      additionLines: ['a\n', '\n', 'c\n', 'd\n'],
    })
  }
  // The marker after the last line takes the line end off it: `a`, not `a\n`.
  expect(parsePatchFileDiff('x', '--- /dev/null\n+++ b/x\n@@ -0,0 +1 @@\n+a\n\\ No newline at end of file\n')).toMatchObject({
    type: 'new',
    additionLines: ['a'],
  })
  // A patch that only changes the mode has no hunks and gives null.
  expect(parsePatchFileDiff('x', 'diff --git a/x b/x\nold mode 100644\nnew mode 100755\n')).toBeNull()
})

test.each([
  ['@@ -1,3 +1,3 @@\n a\n-b\n+c\n d\n', false],
  ['@@ -1,4 +1,4 @@\n-b\n+c\n d\n e\n f\n', true],
  ['@@ -2,3 +2,3 @@\n a\n-b\n+c\n d\n', true],
])('more lines are offered only where there can be some: %s', (hunk, isPartial) => {
  expect(parse(hunk).isPartial).toBe(isPartial)
})

test('buttons stand at the last changed line of each hunk', () => {
  const anchors = getHunkAnchors(parse('@@ -3,3 +3,4 @@\n a\n-b\n+c\n+d\n e\n', '@@ -20,3 +21,2 @@\n a\n-b\n c\n'))
  expect(anchors).toMatchObject([
    { index: 0, side: 'additions', lineNumber: 5 },
    { index: 1, side: 'deletions', lineNumber: 21 },
  ])
})
