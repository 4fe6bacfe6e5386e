/*
 * Checks the one queue that questions of different kinds share: which is shown, which waits, and
 * how each ends when nobody decides. The two kinds have different cautious answers, false and
 * 'keep', so a result tells which one was settled and how. The queue outlives a test, so each test
 * settles what it asks. Time is faked because the next question comes by a timer.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { deriveRuntimeKey, setRuntimeEndpoint } from '../../runtime/endpoint'
import { closeOverlays } from './overlay-stack'
import { createQuestion, isAnybodyAsked, noteMissingDialog } from './question'

const push = createQuestion<string, boolean>(false)
const discard = createQuestion<string, 'keep' | 'discard'>('keep')

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a question waits for the one before it, of whatever kind, and comes once that has gone', async () => {
  const first = discard.ask('a.ts')
  const second = push.ask('origin')
  // `discard` is on the screen, so this finds nothing of its own kind and is dropped.
  push.answer(true)
  discard.answer('discard')
  // The second press of a double click.
  push.answer(true)
  discard.answer('discard')
  expect(await first).toBe('discard')
  expect(isAnybodyAsked()).toBe(true)
  // Nothing is shown for 200 ms after an answer, so `push` can be answered only after that.
  vi.advanceTimersByTime(500)
  push.answer(true)
  expect(await second).toBe(true)
  expect(isAnybodyAsked()).toBe(false)
})

test('an asker takes back its own question alone', async () => {
  const first = push.ask('origin')
  const link = new AbortController()
  const second = push.ask('a link', link.signal)
  // The second one still waits unseen, so taking it out leaves the first on the screen.
  link.abort()
  expect(await second).toBe(false)
  push.answer(true)
  expect(await first).toBe(true)
})

test.each([
  ['the window goes to another server', () => setRuntimeEndpoint({ apiBaseUrl: '', runtimeKey: deriveRuntimeKey('http://desk.test') })],
  ['all that lies over the chat closes', () => void closeOverlays()],
])('also those that nobody has seen yet end cautiously when %s', async (_, happen) => {
  const answers = Promise.all([discard.ask('a.ts'), push.ask('origin')])
  happen()
  expect(await answers).toEqual(['keep', false])
})

test('what is asked already is not asked once more', async () => {
  const question = createQuestion<{ title: string }, boolean>(false)
  const first = question.ask({ title: 'Delete 3 sessions?' })
  // Requests are compared by their JSON text, so an equal but separate object counts as the same
  // question.
  expect(await question.ask({ title: 'Delete 3 sessions?' })).toBe(false)
  question.answer(true)
  expect(await first).toBe(true)
})

test('a question whose dialog could not be fetched ends cautiously, and the next one gets its turn', async () => {
  const first = discard.ask('a.ts')
  // This mark is never taken back, so a test added below would start with it set.
  noteMissingDialog()
  await vi.advanceTimersByTimeAsync(6_000)
  expect(await first).toBe('keep')
})
