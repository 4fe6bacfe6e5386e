import { expect, test } from 'vitest'
import { findLines, splitPatches } from './find-lines'

test('found lines have the numbers that the diff shows them with', () => {
  const patch =
    '--- a/word\n+++ b/word\n@@ -3,3 +3,4 @@ word\n one\n-Word\n+a word\n+two\n \n@@ -20 +21 @@\n-x\n+swörd\n\\ No newline, no word\n'
  expect(findLines('a', patch, 'word').map(({ side, lineNumber }) => `${side} ${lineNumber}`)).toEqual([
    'deletions 4',
    'additions 4',
    'additions 21',
  ])
})

test('each file gets its own patch of a whole diff, and what is cut or told in another way is left to be asked for', () => {
  const patch = (name: string) => `diff --git a/${name} b/${name}\n--- a/${name}\n+++ b/${name}\n@@ -1 +1 @@\n-one\n+diff --git a/x b/x\n`
  const diff = `${patch('a b')}diff --cc torn\n@@@ -1,1 -1,1 +1,5 @@@\n++<<<<<<< HEAD\n${patch('c').replace('a/c b/c', 'a/old b/c')}${patch('d')}`
  const find = splitPatches({ diff, isCut: true })
  expect(findLines('a b', find({ path: 'a b' }) ?? '', 'e')).toEqual([{ path: 'a b', side: 'deletions', lineNumber: 1, hunk: 1 }])
  expect(find({ path: 'c', from: 'old' })).toContain('+++ b/c')
  expect(['torn', 'c', 'd', 'x'].map((path) => find({ path }))).toEqual([null, null, null, null])
})
