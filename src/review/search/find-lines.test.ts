import { expect, test } from 'vitest'
import { findLines } from './find-lines'

test('found lines have the numbers that the diff shows them with', () => {
  const patch = '--- a/word\n+++ b/word\n@@ -3,3 +3,4 @@ word\n one\n-Word\n+a word\n+two\n \n@@ -20 +21 @@\n-x\n+sword\n\\ No newline, no word\n'
  expect(findLines('a', patch, 'word').map(({ side, lineNumber }) => `${side} ${lineNumber}`)).toEqual(['deletions 4', 'additions 4', 'additions 21'])
})
