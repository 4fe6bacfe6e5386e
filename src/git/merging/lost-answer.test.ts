/*
 * Runs `bringInOnce` against a scripted row of answers and checks what comes out and how often the
 * merge was begun. Fake timers skip the pauses in the table; the last test waits for real.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { MergeResult } from '../../contract/git-history'
import { ServerCallError } from '../../runtime/call-server'
import { bringInOnce } from './lost-answer'

afterEach(() => vi.useRealTimers())

/**
 * Stands for a call without an answer, the one kind of failure here that leads to another try.
 */
const lost = new TypeError('Failed to fetch')
const refusal = new ServerCallError('Another branch is checked out by now.', 409, 'changed')
const inProgress = new ServerCallError('Finish or abort the merge here first.', 409, 'operation-in-progress')
const fine: MergeResult = { conflict: false, conflictFiles: [] }
const unchanged: MergeResult = { ...fine, isUnchanged: true }

// In the first row the second try finds nothing left to do, which proves that the first had
// worked: `isUnchanged` is dropped.
test.each([
  ['had ended well', [lost, unchanged], fine],
  ['had stopped on conflicts', [lost, inProgress], { conflict: true, conflictFiles: [] }],
  ['never arrived', [lost, lost, fine], fine],
  ['found another branch the second time', [lost, refusal], refusal],
  ['was in progress before', [inProgress], inProgress],
  ['brought nothing', [unchanged], unchanged],
  ['gets no answer at all', [lost, lost, lost, lost], lost],
])('a merge that %s', async (_, answers, outcome) => {
  vi.useFakeTimers()
  const begin = vi.fn()
  for (const answer of answers)
    begin.mockImplementationOnce(() => (answer instanceof Error ? Promise.reject(answer) : Promise.resolve(answer)))
  // Caught before the timers run, so that a rejection is handled in time and compares like a
  // result.
  const result = bringInOnce(begin).catch((error: unknown) => error)
  await vi.runAllTimersAsync()
  expect(await result).toEqual(outcome)
  // Four lost answers are the limit: the first try and one after each of three pauses.
  expect(begin).toHaveBeenCalledTimes(answers.length)
})

test('a merge that was stopped is not begun anew', async () => {
  const begin = vi.fn().mockRejectedValue(lost)
  await expect(bringInOnce(begin, () => true)).rejects.toBe(lost)
  expect(begin).toHaveBeenCalledTimes(1)
})
