/*
 * Checks on a fake clock in which order the waiting parts of a start get their turns.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { awaitStartTurn, beginStart, endStartStep } from './start-order'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

function queueUp(): string[] {
  const served: string[] = []
  void awaitStartTurn().then(() => served.push('worktrees'))
  void awaitStartTurn('lists').then(() => served.push('lists'))
  void awaitStartTurn('session').then(() => served.push('session'))
  return served
}

test('a start serves what the user needs first, and whatever hangs holds up nobody for long', async () => {
  beginStart()
  const served = queueUp()
  endStartStep('requests')
  await vi.advanceTimersByTimeAsync(1_000)
  expect(served).toEqual(['session'])
  endStartStep('session')
  await vi.advanceTimersByTimeAsync(1_000)
  expect(served).toEqual(['session', 'lists'])
  // Nobody ends the 'lists' step here, so only the passing of time can let the last one through.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(served).toEqual(['session', 'lists', 'worktrees'])

  const later = queueUp()
  // The start is over by now: all three are served without the clock moving.
  await vi.advanceTimersByTimeAsync(0)
  expect(later).toHaveLength(3)
})
