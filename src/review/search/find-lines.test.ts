/*
 * Checks the search in diffs on patches and lists written by hand: how lines are found and
 * numbered, how a whole diff is split, and where the search stands when lines vanish from the
 * list.
 */
import { expect, test } from 'vitest'
import { findLines, findNextPlace, followPlace, splitPatches } from './find-lines'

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
  // `torn` has a combined header, `c` is asked for without its old name, `d` was dropped as the
  // last patch of a cut diff, and `x` stands only inside added lines.
  expect(['torn', 'c', 'd', 'x'].map((path) => find({ path }))).toEqual([null, null, null, null])
})

test.each([
  ['one line of its hunk was changed in the file', [1, 1, 1, 1], 1, 3, 1],
  ['its hunk was staged with all lines', [1, 2, 2, 3], 1, 2, 1],
  ['its hunk was staged after the one before it', [1, 2, 3, 4], 1, 2, 0],
])('the search goes on behind a line that has gone: %s', (_case, hunks, place, left, next) => {
  // The second case traced: both lines of hunk 2 are gone and one line stood behind them, so with
  // 2 left the search goes on at 2 - 1 = 1.
  const former = hunks.map((hunk, index) => ({ path: 'a', side: 'additions' as const, lineNumber: index + 1, hunk }))
  expect(findNextPlace(former, former[place]!, left)).toBe(next)
})

test.each([
  ['a later one, then this one', 'ABCD', 'B', ['ABC', 'AC'], 'C'],
  ['this one, then the next', 'ABCD', 'B', ['ACD', 'AD'], 'D'],
  ['this one, then the one before', 'ABCD', 'B', ['ACD', 'CD'], 'C'],
  ['the first two', 'ABCD', 'A', ['BCD', 'CD'], 'C'],
  ['its file together with those before it', '12345', '3', ['45'], '4'],
  ['this one after new ones came', 'ABCD', 'B', ['ABCDEF', 'ACDEF'], 'C'],
])('whoever stages %s while the search stands still leaves no match out', (_case, found, at, later, next) => {
  const list = (names: string) =>
    [...names].map((name, index) => {
      // Each number is a file of its own.
      return { path: name < 'A' ? name : 'list', side: 'additions' as const, lineNumber: name.charCodeAt(0), hunk: index + 1 }
    })
  // The first case traced: in ABC, B is still found at index 1. In AC it is gone, so the place
  // falls back to index 0 with `hasGone`, and index + 1 is C.
  const begin = { lines: list(found), index: found.indexOf(at), hasGone: false }
  const { lines, index, hasGone } = later.map(list).reduce(followPlace, begin)
  expect([String.fromCharCode(lines[index + 1]!.lineNumber), hasGone]).toEqual([next, true])
})
