/*
 * Undoes patches on the newer text of a file to get the older one, and checks that a text the
 * patch doesn't lead to makes it throw.
 */
import { expect, test } from 'vitest'
// The library asks what browser it runs in.
globalThis.navigator ??= { userAgent: '' } as Navigator
/**
 * A static import would be hoisted above the line that sets `navigator`, so this one is awaited
 * after it.
 */
const { takePatchBack } = await import('./whole-files')

const head = 'diff --git a/lamp b/lamp\n--- a/lamp\n+++ b/lamp\n'

test.each([
  [
    'changes far from each other',
    '1\n2\n3\n4\n5\n6\n7\n8\n9\n',
    '1\ntwo\nand more\n3\n4\n5\n6\n7\n9\n',
    '@@ -1,3 +1,4 @@\n 1\n-2\n+two\n+and more\n 3\n@@ -7,3 +8,2 @@\n 7\n-8\n 9\n',
  ],
  ['lines that are gone without any around them', '1\n2\n3\n4\n', '1\n4\n', '@@ -2,2 +1,0 @@\n-2\n-3\n'],
  ['a last line that has got its end', '1\n2', '1\n2\n', '@@ -1,2 +1,2 @@\n 1\n-2\n\\ No newline at end of file\n+2\n'],
])('a file is known as it was before %s', (_name, before, after, hunks) => {
  expect(takePatchBack(head + hunks, after)).toEqual({ before, after })
})

test('a file of another commit than its patch is refused', () => {
  // The patch adds `two` where the text has `three`.
  expect(() => takePatchBack(`${head}@@ -1,2 +1,2 @@\n 1\n-2\n+two\n`, '1\nthree\n')).toThrow()
})
