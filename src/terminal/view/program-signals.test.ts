/*
 * Feeds raw output with control sequences to readSignals and compares the title and the bell it
 * reports.
 */
import { expect, test } from 'vitest'
import { readSignals } from './program-signals'

// The last title wins, so one gives way to two. A title in the form user@host: counts as a prompt
// and empties the earlier one.
test.each([
  ['make\x07', { hasRung: true }],
  ['\x1b]0;vim notes.txt\x07text', { title: 'vim notes.txt', hasRung: false }],
  ['\x1b]2;one\x1b\\\x1b]2;two\x1b\\\x07', { title: 'two', hasRung: true }],
  ['\x1b]2;vim\x07\x1b]0;ann@desk: ~/project\x07$ ', { title: '', hasRung: false }],
  ['\x1b]2;vim\x07\x1b[23;0t', { title: '', hasRung: false }],
  ['\x1b]8;;https://example.com/\x07link\x1b]8;;\x07\x1b]11;#fff\x07\x1bPq\x07\x1b\\', { hasRung: false }],
])('reads title and bell in %j', (output, expected) => {
  expect(readSignals(output)).toEqual({ title: undefined, ...expected })
})

// The long sequence is never closed, as another escape follows its digits; only the bell at the
// end matches.
test('reads output that was made to keep the window busy', () => {
  expect(readSignals(`\x1b]${'1'.repeat(400_000)}\x1b[m\x07`)).toEqual({ title: undefined, hasRung: true })
})
