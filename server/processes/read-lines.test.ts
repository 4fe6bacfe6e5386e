/*
 * Writes pieces cut in the middle of words to a stream and checks which lines come out, and how
 * long they may be.
 */
import { PassThrough } from 'node:stream'
import { expect, test } from 'vitest'
import { eventually } from '../opencode/test-opencode'
import { readLines } from './read-lines'

test('lines are told however they are cut, and one without an end fills no memory', async () => {
  const stream = new PassThrough()
  const lines: string[] = []
  readLines(stream, (line) => lines.push(line))
  for (const piece of ['on', 'e\r\ntw', 'o\n\nthree\nfo', 'ur']) stream.write(piece)
  await eventually(() => lines).toEqual(['one', 'two', '', 'three'])
  for (let count = 0; count < 100; count += 1) stream.write('u'.repeat(1000))
  stream.end('\nlast')
  await eventually(() => lines.at(-1)).toBe('last')
  expect(lines[4]).toBe(`four${'u'.repeat(15_996)}`)
})
