/*
 * Checks the patterns that sort escape sequences: questions of programs, answers of terminals, and
 * sequences whose end is still to come. The last test is about the history, which must restore
 * modes from output it has dropped.
 */
import { expect, it } from 'vitest'
import { TerminalHistory } from './terminal-history'
import { endOfWholeSequences, isAnswer, withoutQuestions } from './terminal-questions'

it.each([
  ['attributes and cursor', 'a\x1b[cb\x1b[>0c\x1b[6nc', 'abc'],
  ['modes and colours', '\x1b[?2026$p\x1b]11;?\x07\x1b]4;3;?\x1b\\x', 'x'],
  ['the keyboard and the name', '\x1b[?u\x1b[>0q\x1bP+q544e\x1b\\x', 'x'],
  ['colours that are set', '\x1b]11;#fff\x07\x1b[31mx', '\x1b]11;#fff\x07\x1b[31mx'],
])('takes questions out of what is shown again: %s', (_name, output, rest) => {
  expect(withoutQuestions(output).rest).toBe(rest)
})

it.each([
  ['\x1b[?62;22c', true],
  ['\x1b[12;40R', true],
  ['\x1b]11;rgb:ffff/ffff/ffff\x1b\\\x1b[?1;2c', true],
  ['\x1b[A', false],
  ['\x1b[<0;3;4M', false],
  ['\x1b[200~text\x1b[201~', false],
  ['\x1b[97;5u', false],
  ['c', false],
])('tells answers from typing: %j', (input, expected) => expect(isAnswer(input)).toBe(expected))

// The number is where the unfinished sequence begins, here 4, right after "text", or the full
// length when nothing is open.
it.each([
  ['whole\x1b[31m', 10],
  ['text\x1b[3', 4],
  ['text\x1b', 4],
  ['text\x1b]0;title', 4],
  ['text\x1b]0;title\x1b', 4],
  ['text\x1b]0;title\x07', 14],
])('keeps begun sequences together: %j', (output, end) => expect(endOfWholeSequences(output)).toBe(end))

it('begins a cut history with the modes in force', () => {
  const history = new TerminalHistory()
  history.add('\x1b[?25l\x1b[?1049h\x1b[?2004h\x1b[?2004l\x1b[1;20r\x1b[0;31m')
  // 60 pieces of 16,384 characters are 983,040, more than the 524,288 that are kept, so the piece
  // with the modes is dropped.
  for (let line = 0; line < 60; line += 1) history.add('x'.repeat(16 * 1024))
  // The change of screen moves to the front, and of the two changes to mode 2004 only the later is
  // left.
  expect(history.toString().replace(/x+$/, '')).toBe('\x1b[?1049h\x1b[?25l\x1b[?2004l\x1b[1;20r\x1b[0;31m')
  expect(history.toString().length).toBeLessThan(530_000)
})
