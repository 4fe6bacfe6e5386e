/*
 * Checks the changes between two texts in two ways: by exact positions for chosen cases, and by
 * applying them to many generated pairs. The exact cases show that unchanged parts stay out of the
 * changes, the generated ones that the result is the new text.
 */
import { expect, it } from 'vitest'
import { findChanges, findWordChanges } from './text-changes'

/**
 * Positions refer to the old text, so the changes are applied from the last to the first. The
 * other way round, an insertion would shift all positions behind it.
 */
const apply = (text: string, changes: ReturnType<typeof findChanges>) =>
  changes.toReversed().reduce((result, { from, to, insert }) => result.slice(0, from) + insert + result.slice(to), text)

/**
 * 16 characters times 10000 make 160000, enough for the comparison in stretches of 65536 to skip
 * two of them.
 */
const long = 'a line of a log\n'.repeat(10_000)

it.each([
  ['a changed word', 'one\ntwo words\nthree', 'one\ntwo other words\nthree', [{ from: 8, to: 8, insert: 'other ' }]],
  [
    'two places far apart',
    'a\nb\nc\nd\ne\n',
    'A\nb\nc\nd\nE\n',
    [
      { from: 0, to: 1, insert: 'A' },
      { from: 8, to: 9, insert: 'E' },
    ],
  ],
  [
    'a line that moved',
    'x\na\nb\nc\n',
    'a\nb\nc\nx\n',
    [
      { from: 0, to: 2, insert: '' },
      { from: 8, to: 8, insert: 'x\n' },
    ],
  ],
  ['a last line feed', 'a', 'a\n', [{ from: 1, to: 1, insert: '\n' }]],
  ['more at the end of a long text', long, `${long}new\n`, [{ from: long.length, to: long.length, insert: 'new\n' }]],
  ['nothing', 'a\nb', 'a\nb', []],
])('leaves what stays the same alone: %s', (_name, text, newText, changes) => {
  expect(findChanges(text, newText)).toEqual(changes)
})

it('makes the new text out of any old one', () => {
  let seed = 7
  // A fixed seed gives the same texts in every run, so a failure can be repeated. The product
  // stays below 2^53 and is therefore exact.
  const pick = (count: number) => (seed = (seed * 48_271) % 2_147_483_647) % count
  // Up to eleven lines of few kinds, so that blank and repeated lines, which are easily matched
  // wrongly, come up often.
  const write = () => Array.from({ length: pick(12) }, () => ['', 'a', 'ab', 'b', '}', `line ${pick(6)}`][pick(6)]).join('\n')
  for (let round = 0; round < 2_000; round++) {
    const [text, newText] = [write(), write()]
    expect(apply(text, findChanges(text, newText)), JSON.stringify([text, newText])).toBe(newText)
    expect(apply(text, findWordChanges(text, newText)), JSON.stringify([text, newText])).toBe(newText)
  }
})

it('leaves the words of a text alone that was formatted anew', () => {
  const [text, newText] = ['f(a) {\n  b = c\n  return  b\n}\n', 'f( a ) {\n    b = c;\n    return b;\n}\n']
  // Pairs of old and new text: just white space and semicolons may appear, never a word such as
  // `return`.
  expect(findWordChanges(text, newText).map(({ from, to, insert }) => [text.slice(from, to), insert])).toEqual([
    ['', ' '],
    ['', ' '],
    ['', '  '],
    ['', ';'],
    ['', '  '],
    [' ', ''],
    ['', ';'],
  ])
})
