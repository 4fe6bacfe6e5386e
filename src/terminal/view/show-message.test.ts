/*
 * Plays stories of terminal messages against a pretended screen and checks the final text and how
 * often the screen was written anew. Each answer of showMessage goes back in as shown for the next
 * message, so a story tests the whole chain and not single calls.
 */
import { expect, test } from 'vitest'
import { notEnded, type TerminalMessage } from '../../contract/terminal'
import { showMessage } from './show-message'

const state = (q: number, history: string): TerminalMessage => {
  return { t: 'snapshot', s: '', q, history, cols: 80, rows: 24, status: 'running', ...notEnded }
}
const output = (q: number, d: string): TerminalMessage => ({ t: 'output', s: '', q, d })

/** "hidden" and "seen" stand between the messages. */
function play(story: readonly (TerminalMessage | 'hidden' | 'seen')[]) {
  // A null shown means the screen has nothing yet, so output is passed over until a snapshot
  // comes.
  let [text, resets, shown, isSeen] = ['', 0, null as number | null, true]
  const screen = {
    write: (more: string) => void (text += more),
    resetAndWrite: (whole: string) => void ([text, resets] = [whole, resets + 1]),
  }
  for (const step of story) {
    if (typeof step === 'string') isSeen = step === 'seen'
    else shown = showMessage(step, isSeen ? screen : null, shown)
  }
  return { text, resets }
}

// In the second row, output 2 arrives unseen and turns shown into null. Output 3 is then dropped,
// and snapshot 3 writes abc as the second reset.
test.each([
  ['a view that comes while the program prints for somebody else', [output(4, 'c'), state(4, 'abc'), output(5, 'd')], 'abcd', 1],
  ['one that comes back then', [state(1, 'a'), 'hidden', output(2, 'b'), 'seen', output(3, 'c'), state(3, 'abc')], 'abc', 2],
  [
    'one that has missed nothing',
    [state(1, 'a'), output(2, 'b'), 'hidden', state(2, 'ab'), 'seen', state(2, 'ab'), output(3, 'c')],
    'abc',
    1,
  ],
  ['one for which somebody else has asked', [state(1, 'a'), output(2, 'b'), state(2, 'ab')], 'ab', 1],
] as const)('shows everything once in %s', (_name, story, text, resets) => {
  expect(play(story)).toEqual({ text, resets })
})
