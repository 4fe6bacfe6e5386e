/*
 * Checks when `followSessionStatuses` loads the sessions again, with fake timers and mocked
 * loaders whose calls are counted. The test is one timeline: each step builds on the clock and the
 * counts of the step before, so none can be moved or dropped alone.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { loadNewestSessions, loadSessions } from '../../sessions/lists/load-sessions'
import { tellStreamFollowers } from '../../sync/events/event-followers'
import { followSessionStatuses } from './follow-session-statuses'

vi.mock('../../sessions/lists/load-sessions', () => ({ loadSessions: vi.fn(), loadNewestSessions: vi.fn() }))
vi.mock('../../sessions/lists/session-catch-up', () => ({ catchUpWithSessions: async () => {} }))

const page = Object.assign(new EventTarget(), { visibilityState: 'visible' })
const runs = () => vi.mocked(loadSessions).mock.calls.length
const smallRuns = () => vi.mocked(loadNewestSessions).mock.calls.length
let isServerThere = false

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('document', page)
  isServerThere = false
  vi.mocked(loadSessions)
    .mockReset()
    .mockImplementation(async () => {
      // The outcome goes into the store's status; the promise resolves even when the server is
      // away.
      useGlobalSessions.setState({ status: isServerThere ? 'ready' : 'error' })
      return { activeSessions: [], archivedSessions: [] }
    })
})
afterEach(() => vi.useRealTimers())

function look(visibilityState: string): void {
  page.visibilityState = visibilityState
  page.dispatchEvent(new Event('visibilitychange'))
}

test('asks soon again until the server has answered, then now and then while somebody looks', async () => {
  const stop = followSessionStatuses()
  // Each time is the wait since the row before. Runs come at 0, 1, 3 and 7 s, so the pauses
  // double; the next one comes 45 s later, at 52 s and not yet at 51.
  for (const [time, expected] of [
    [0, 1],
    [1000, 2],
    [2000, 3],
    [4000, 4],
    [44_000, 4],
    [1000, 5],
  ] as const) {
    await vi.advanceTimersByTimeAsync(time)
    expect(runs()).toBe(expected)
  }
  isServerThere = true
  tellStreamFollowers({ type: 'connected', runtimeKey: '', eventsMissed: false })
  await vi.advanceTimersByTimeAsync(0)
  expect(runs()).toBe(6)
  // From now on events tell what changes.
  tellStreamFollowers({ type: 'connected', runtimeKey: '', eventsMissed: false })

  look('hidden')
  await vi.advanceTimersByTimeAsync(200_000)
  expect(runs()).toBe(6)
  look('visible')
  await vi.advanceTimersByTimeAsync(0)
  // Coming back into view costs one small load and no full one.
  expect([runs(), smallRuns()]).toEqual([6, 1])
  await vi.advanceTimersByTimeAsync(600_000)
  expect(runs()).toBe(7)
  stop()
  // Read after `stop`, as the test doesn't fix how many small loads came before.
  const before = smallRuns()
  await vi.advanceTimersByTimeAsync(900_000)
  expect([runs(), smallRuns()]).toEqual([7, before])
})
