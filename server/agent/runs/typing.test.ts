/*
 * Checks how text is cut into pieces and paced, and how the words after a stream command become
 * its length and rate. The pacing test runs on the real clock, so its bounds leave some room.
 */
import { expect, test } from 'vitest'
import { readStreamParameters, textOfPieces } from '../scripts/stream'
import { piecesOf, type } from './typing'

test.each(['', '  \n', 'A short text.\n\n- with a list\n', 'Bread 🍞🍞🍞🍞🍞🍞🍞 and שלום עולם', 'verylongwordwithoutanybreakinit'])(
  'the pieces of %j are the whole text, with no character cut in two',
  (text) => {
    const pieces = piecesOf(text)
    expect(pieces.join('')).toBe(text)
    // Encoding throws on half a surrogate pair, which is what a cut emoji would leave.
    for (const piece of pieces) expect(() => encodeURIComponent(piece)).not.toThrow()
  },
)

test.each([1, 45, 46, 999, 6000])('a stream of %i pieces has exactly as many', (count) => {
  expect(piecesOf(textOfPieces(count))).toHaveLength(count)
})

// Words that make no sense leave the defaults of 30 and 200 in place.
test.each([
  [[], { seconds: 30, rate: 200 }],
  [['10'], { seconds: 10, rate: 200 }],
  [['rate=50', 'seconds=2'], { seconds: 2, rate: 50 }],
  [['-1', 'x'], { seconds: 30, rate: 200 }],
])('stream parameters %j', (words, expected) => expect(readStreamParameters(words)).toEqual(expected))

test('keeps its pace over the whole text', async () => {
  const times: number[] = []
  const started = performance.now()
  await type(textOfPieces(101), 200, new AbortController().signal, () => times.push(performance.now() - started))
  // 100 breaks of 5 ms; a late piece does not delay the ones after it.
  expect(times).toHaveLength(101)
  // The last piece has index 100 and is due at 100 * 1000 / 200 = 500 ms; `type` may send up to 1
  // ms early.
  expect(times.at(-1)).toBeGreaterThan(495)
  expect(times.at(-1)).toBeLessThan(800)
})
