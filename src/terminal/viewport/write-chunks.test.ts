/*
 * Checks what writeChunks sends to a surface and which id it answers, over a list of chunk
 * histories and last written ids.
 */
import { expect, test } from 'vitest'
import { writeChunks } from './write-chunks'

const size = { cols: 120, rows: 40 }
const snapshot = { id: 5, data: 'old\x1b[6n', replayData: 'old', size }

// In the first case nothing was written, so the snapshot resets with `replayData`, and chunk 6
// follows as 'a' without its query, which a replay would have the terminal answer again.
test.each([
  ['a new surface', [snapshot, { id: 6, data: 'a\x1b[c', replayData: 'a' }], null, [['old', size], 'a'], 6],
  ['new output', [snapshot, { id: 6, data: 'a\x1b[c', replayData: 'a' }, { id: 7, data: 'b' }], 5, ['a\x1b[cb'], 7],
  ['output whose beginning was dropped', [{ id: 6, data: 'a' }, { id: 7, data: 'b' }], 6, ['b'], 7],
  ['a new run', [{ id: 9, data: 'fresh' }], 7, [['fresh', undefined]], 9],
  ['nothing new', [snapshot], 5, [], 5],
  ['emptied output', [], 5, [['', undefined]], null],
  ['a tab without output', [], null, [], null],
])('%s', (_name, chunks, written, calls, last) => {
  const done: unknown[] = []
  const surface = {
    write: (text: string) => void done.push(text),
    resetAndWrite: (text: string, grid?: object) => void done.push([text, grid]),
  }
  expect(writeChunks(surface, chunks, written)).toBe(last)
  expect(done).toEqual(calls)
})
