/*
 * Checks with fake timers that followNewSessions gathers a burst into one refresh, that a
 * scheduled run in the burst outweighs its single folders, and that stop drops a refresh that is
 * still waiting.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AppEvent } from '../../sync/events/app-events'
import { followNewSessions } from './session-event-refresh'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const created = (directory: string) => ({ type: 'session-created', directory }) as AppEvent
const ran = { type: 'scheduled-task-ran' } as AppEvent

test('a burst of new sessions reads each folder once, and a scheduled run everything', () => {
  const calls: unknown[] = []
  const { handle, stop } = followNewSessions({
    refreshAll: () => calls.push('all'),
    refreshDirectories: (directories) => calls.push(directories),
  })
  // Steps of 300 ms stay below the quiet time of 500 ms, so each event puts the refresh off; 300 +
  // 500 ms after the last one are enough for it to run. Taking the calls out with splice leaves an
  // empty list for the next burst.
  const send = (...events: AppEvent[]) => {
    for (const event of events) {
      handle(event)
      vi.advanceTimersByTime(300)
    }
    vi.advanceTimersByTime(500)
    return calls.splice(0)
  }
  expect(send(created('/a'), created('/b'), created('/a'))).toEqual([['/a', '/b']])
  expect(send(created('/a'), ran, created('/b'))).toEqual(['all'])
  // What the full reading covered is not read again.
  expect(send(created('/c'))).toEqual([['/c']])
  handle(ran)
  stop()
  vi.advanceTimersByTime(1000)
  expect(calls).toEqual([])
})
