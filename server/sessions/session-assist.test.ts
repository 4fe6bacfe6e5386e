/*
 * Plays a finished turn to the recap room with faked services, lets every request fail with the
 * given status, and counts the warnings.
 */
import { Hono } from 'hono'
import { afterEach, expect, test, vi } from 'vitest'
import type { OpenCodeEvent } from '../opencode/link/open-code-link'
import type { Services } from '../services'
import { sessionAssistRoom } from './session-assist'

afterEach(() => vi.useRealTimers())

test.each([
  ['was deleted meanwhile is no cause for a warning', 404, 0],
  ['cannot be read is', 500, 1],
])('the recap of a session that %s', async (_name, status, warnings) => {
  // Must come before the event, since the room sets its timer on hearing it.
  vi.useFakeTimers()
  let hear: (event: OpenCodeEvent) => void = () => {}
  const warn = vi.fn()
  const request = vi.fn(async () => new Response(null, { status }))
  sessionAssistRoom({ http: new Hono(), socket: () => {} }, {
    openCode: { request, state: () => ({ ready: true }), onEvent: (listener: typeof hear) => (hear = listener) },
    sessions: { metadata: () => ({}), onMetadata() {} },
    settings: { read: () => ({}) },
    log: { warn },
  } as unknown as Services)
  hear({ id: 'evt', created: 1, type: 'session.execution.succeeded', data: { sessionID: 'a' } })
  // Well past the quiet time of 1,500 ms; the async form also lets the promises behind the timer
  // settle before the counts are checked.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(request).toHaveBeenCalled()
  expect(warn).toHaveBeenCalledTimes(warnings)
})
