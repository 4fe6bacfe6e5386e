/*
 * Parses small patches and checks whether their last hunk is taken to reach the file's end.
 */
import { expect, test } from 'vitest'
// The library asks what browser it runs in.
globalThis.navigator ??= { userAgent: '' } as Navigator
/**
 * A static import would be hoisted and run before `navigator` is set.
 */
const { parsePatchFileDiff, reachesEndOfFile } = await import('./patch-file-diff')

// Unchanged lines after the last change: 0, 1 and 3. Fewer than 3 mean the end.
test.each([
  ['a line at the end', '@@ -7,3 +7,4 @@\n 7\n 8\n 9\n+10\n', true],
  ['a line shortly before the end', '@@ -5,5 +5,5 @@\n 5\n 6\n 7\n-8\n+eight\n 9\n', true],
  ['a line far from the end', '@@ -1,4 +1,4 @@\n-1\n+one\n 2\n 3\n 4\n', false],
])('a patch of %s tells whether the file goes on', (_name, hunk, isEnd) => {
  expect(reachesEndOfFile(parsePatchFileDiff('lamp', `--- a/lamp\n+++ b/lamp\n${hunk}`)!)).toBe(isEnd)
})
