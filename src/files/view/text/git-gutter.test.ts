/*
 * Feeds short patches to readGitLineMarks and compares the marks it finds, as pairs of line number
 * and mark.
 */
import { expect, test } from 'vitest'
import { readGitLineMarks } from './git-gutter'

test.each([
  ['a line in the middle is gone', '@@ -2 +1,0 @@\n-b', [[1, 'deleted']]],
  ['the first line is gone', '@@ -1 +0,0 @@\n-a', [[1, 'deletedAbove']]],
  ['a line is new', '@@ -0,0 +1 @@\n+x', [[1, 'added']]],
  [
    'two lines took the place of one',
    '@@ -3 +3,2 @@ function a() {\n-a\n+b\n+c',
    [
      [3, 'modified'],
      [4, 'modified'],
    ],
  ],
  ['git does not know the file', '--- /dev/null\n+++ b/new.ts\n@@ -0,0 +1,2 @@\n+a\n+b', []],
])('%s', (_name, patch, marks) => {
  // Spreading a Map keeps its insertion order, so the order of the pairs counts too.
  expect([...readGitLineMarks(patch)]).toEqual(marks)
})
