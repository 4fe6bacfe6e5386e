/*
 * Checks `findConflicts` on small texts, with the lines of both sides read back and joined by
 * commas, followed by the bounds of the whole conflict.
 */
import { Text } from '@codemirror/state'
import { expect, test } from 'vitest'
import { findConflicts } from './conflicts'

const sidesIn = (text: string) => {
  const lines = text.split('\n')
  // Lines count from 1 and `to` is exclusive: in the first case the current side is 3 to 5, so
  // `slice(2, 4)` gives 'one' and 'two'.
  const read = ({ from, to }: { from: number; to: number }) => lines.slice(from - 1, to - 1).join()
  return findConflicts(Text.of(lines)).map(({ current, incoming, from, to }) => [read(current), read(incoming), from, to])
}

test.each([
  ['both sides', 'a\n<<<<<<< HEAD\none\ntwo\n=======\nthree\n>>>>>>> topic\nb', [['one,two', 'three', 2, 8]]],
  ['with what both began with, and an empty side', '<<<<<<< HEAD\n||||||| 1a2b\nold\n=======\nnew\n>>>>>>> topic', [['', 'new', 1, 7]]],
  ['none where a heading looks like the middle', '<<<<<<< HEAD\nTitle\n=======\nText\n=======\nnew\n>>>>>>> topic', []],
  ['marks with line ends of their own', '<<<<<<< HEAD\r\none\r\n=======\r\ntwo\r\n>>>>>>> topic\r\nb', [['one\r', 'two\r', 1, 6]]],
  ['the lines of a heading, and a side without its end', 'Title\n=======\n>>>>>>> quoted\n<<<<<<< HEAD\none\n=======\ntwo', []],
])('finds %s', (_name, text, sides) => {
  expect(sidesIn(text)).toEqual(sides)
})
