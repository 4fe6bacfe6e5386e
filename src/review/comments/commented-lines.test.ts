/*
 * Checks how a comment finds its lines again in a text that has changed. `readCommentedLines`
 * takes the commented code and its surroundings from a sample file, then `findCommentedLines` or
 * `findEditedLines` looks for them in another text, where null means that no place was found.
 */
import { expect, test } from 'vitest'
import { findCommentedLines, findEditedLines, readCommentedLines, type Stretch } from './commented-lines'

const textOf = (...lines: string[]): Stretch[] => [{ start: 1, lines }]
/**
 * The closing brackets and empty lines repeat on purpose of the cases below: only their
 * surroundings tell them apart.
 */
const file = ['function one() {', '  return 1', '}', '', 'function two() {', '  return 2', '}', '', 'function three() {', '  return 3', '}']

/** A comment on these lines of the file above, looked for in another text. */
const follow = (start: number, end: number, text: Stretch[]) =>
  findCommentedLines(text, readCommentedLines(textOf(...file), { start, end })!)

test.each([
  ['nothing has changed', 7, 7, file, [7, 7]],
  ['lines were written above, and the same line stands where it was', 7, 7, ['// 1', '// 2', '// 3', '// 4', ...file], [11, 11]],
  ['lines were removed above', 5, 6, file.slice(4), [1, 2]],
  ['all around it is new, but there is only one such line', 6, 6, ['x', 'y', '  return 2', 'z'], [3, 3]],
  ['the line says something else now', 6, 6, file.with(5, '  return 4'), null],
  ['a bracket is gone, others are left', 7, 7, file.toSpliced(4, 3), null],
  ['one of its lines is gone', 5, 6, file.toSpliced(5, 1), null],
])('%s', (_name, start, end, changed, expected) => {
  expect(follow(start, end, textOf(...changed))).toEqual(expected && { start: expected[0], end: expected[1] })
})

// Two new lines above move the edited line from 6 to 8. Where one line became two, no place is
// given.
test.each([
  ['one line became another', 6, 6, file.with(5, '  return 4'), [6, 6]],
  ['lines were written above, too', 6, 6, ['// 1', '// 2', ...file.with(5, '  return 4')], [8, 8]],
  ['one line became two', 6, 6, file.toSpliced(5, 1, '  look()', '  return 4'), null],
  ['another part of the file is shown', 6, 6, file.slice(0, 4), null],
])('the place of edited lines: %s', (_name, start, end, changed, expected) => {
  const comment = readCommentedLines(textOf(...file), { start, end })!
  expect(findEditedLines(textOf(...changed), comment)).toEqual(expected && { start: expected[0], end: expected[1] })
})

test('a diff shows only parts of the file: what is around the lines may be missing', () => {
  expect(follow(7, 7, [{ start: 7, lines: ['}'] }])).toEqual({ start: 7, end: 7 })
  expect(
    follow(7, 7, [
      { start: 1, lines: file.slice(0, 3) },
      { start: 17, lines: file.slice(5, 8) },
    ]),
  ).toEqual({ start: 18, end: 18 })
})

test('a range given from below ends where lines are left out', () => {
  const parts = [
    { start: 3, lines: ['three', 'four'] },
    { start: 8, lines: ['eight', 'nine'] },
  ]
  expect(readCommentedLines(parts, { start: 8, end: 4 })).toEqual({
    startLine: 8,
    endLine: 8,
    code: 'eight',
    around: { before: [], after: ['nine'] },
  })
})

test('a quote without surroundings is found by its part of a line', () => {
  expect(findCommentedLines(textOf(...file), { startLine: 2, endLine: 2, code: 'return 3' })).toEqual({ start: 10, end: 10 })
})
