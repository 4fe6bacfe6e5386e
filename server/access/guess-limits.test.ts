/*
 * Checks how long guessers must wait, who shares a count with whom, and what a right password
 * clears. The tests pass their own clock to `begin`, so no real time goes by.
 */
import { expect, test } from 'vitest'
import type { HttpFailure } from '../http/failure'
import type { Arrival } from './caller'
import { type Guesser, GuessLimits } from './guess-limits'

const from = (address: string, way: Arrival['way'] = 'network') => ({ address, way })

// The fifth try is still let through but sets a wait of one minute, which the sixth runs into. The
// clock then jumps to the end of each wait, where one more try passes and sets the next: 2, 4, 8,
// then 15 instead of 16.
test('the wait doubles with each further guess up to a quarter of an hour, and ends with the right password', () => {
  const limits = new GuessLimits()
  const waits: number[] = []
  let now = 0
  while (waits.length < 6) {
    const seconds = guess(limits, from('10.0.0.1'), now)
    if (seconds > 0) waits.push(seconds / 60)
    now += seconds * 1000
  }
  expect(waits).toEqual([1, 2, 4, 8, 15, 15])
  limits.succeed(from('10.0.0.1'))
  expect([0, 0, 0, 0, 0].map(() => guess(limits, from('10.0.0.1'), now))).toEqual([0, 0, 0, 0, 0])
})

test.each([
  ['two addresses', from('10.0.0.1'), from('10.0.0.2'), false],
  ['addresses of one network', from('2001:db8:0:7::1'), from('2001:db8::7:a:b:c:d'), true],
  ['neighbouring networks', from('2001:db8:0:7::1'), from('2001:db8:0:8::1'), false],
  ['channels of the relay', from('one', 'relay'), from('two', 'relay'), true],
  ['addresses of this machine', from('127.0.0.1', 'machine'), from('127.0.0.2', 'machine'), true],
  ['addresses of another account here', from('127.0.0.1'), from('127.0.0.2'), true],
])('%s are one stranger or two', (_name, first, second, isOne) => {
  const limits = new GuessLimits()
  // Five tries use up what one key has free, so the second address is refused only if it falls
  // under the same key.
  for (let count = 0; count < 5; count += 1) guess(limits, first, 0)
  expect(guess(limits, second, 0) > 0).toBe(isOne)
})

test('neither those who came before nor neighbours behind the same proxy are locked out, until too many of these guess', () => {
  const limits = new GuessLimits()
  const proxy = from('127.0.0.1')
  const isLetThrough = (guesser: Guesser) => guess(limits, guesser, 0) === 0
  const owner = { ...proxy, source: '203.0.113.9' }
  for (let tries = 0; tries < 5; tries += 1) expect(isLetThrough({ ...proxy, source: '198.51.100.1' })).toBe(true)
  expect(isLetThrough({ ...proxy, source: '198.51.100.1' })).toBe(false)
  expect(isLetThrough(owner)).toBe(true)
  limits.succeed(owner)

  // One who makes up where they come from.
  const guesses = Array.from({ length: 100 }, (_, index) => isLetThrough({ ...proxy, source: `10.9.8.${index}` }))
  // The shared count stands at 5 here: five tries of the neighbour and one of the owner, less the
  // one that succeeded. The refused try was never counted. So 45 more pass until the fiftieth sets
  // the wait for all.
  expect(guesses.filter(Boolean)).toHaveLength(45)
  // A known browser has a key of its own and doesn't touch the shared count.
  expect([isLetThrough(owner), isLetThrough({ ...owner, known: 'my browser' })]).toEqual([false, true])
})

/** Answers how many seconds the next one has to wait; 0: this one was let through. */
function guess(limits: GuessLimits, guesser: Guesser, now: number): number {
  try {
    limits.begin(guesser, now)
    return 0
  } catch (error) {
    return (error as HttpFailure).fields.retryAfter as number
  }
}
