/*
 * Each case gives the file as it is, the new text with plain line ends, and the result, in which
 * lines that were kept have their old ends.
 */
import { expect, test } from 'vitest'
import { withLineEndsOf } from './keep-line-ends'

// In the last case the file has a single line end, so both lines added behind it take that one.
test.each([
  ['a file without any', null, 'a\nb\n', 'a\nb\n'],
  ['plain ones', 'a\nb', 'a\nc\n', 'a\nc\n'],
  ['Windows ones', 'a\r\nb\r\n', 'a\nnew\nb\nlast', 'a\r\nnew\r\nb\r\nlast'],
  ['both, and nothing changed', 'a\r\nb\nc\r\n\nd', 'a\nb\nc\n\nd', 'a\r\nb\nc\r\n\nd'],
  [
    'both, and changes in several places',
    'name: one\r\nIt stays as it is\nIt is taken away\r\nIt stays as well\nThe end is near\n',
    'name: two\nIt stays as it is\nIt stays as well\nThe end is near\nThe end\n',
    'name: two\r\nIt stays as it is\nIt stays as well\nThe end is near\nThe end\n',
  ],
  ['both, and more at the end', 'a line\r\nanother line', 'a line\nanother line\nmore\n', 'a line\r\nanother line\r\nmore\r\n'],
])('keeps the line ends of %s', (_name, present, text, expected) => {
  expect(withLineEndsOf(present, text)).toBe(expected)
})
