/*
 * Sends one notice per row through the stream and compares what a subscriber hears with the fields
 * expected of it. Null means that nothing may arrive.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { dispatchAppEvent, subscribeAppEvents } from './app-event-stream'
import type { AppEvent } from './app-events'

/**
 * Subscribers live in the module and outlast a test, so each subscription is ended afterwards.
 */
const stops: (() => void)[] = []
afterEach(() => {
  // Emptying the list while reading it keeps a later test from stopping the same ones again.
  for (const stop of stops.splice(0)) stop()
  vi.useRealTimers()
})

function subscribe(): AppEvent[] {
  const heard: AppEvent[] = []
  stops.push(subscribeAppEvents((event) => heard.push(event)))
  return heard
}

// The columns are the name, the type without its prefix, the properties sent and the expected
// fields.
test.each<[string, string, object, object | null]>([
  [
    'a new session of which little is told',
    'session-created',
    { sessionId: 's', directory: '/a' },
    { createdAt: 5, promptDispatched: false, dispatchedAsCommand: false },
  ],
  [
    'flags only when they are true',
    'session-created',
    { sessionId: 's', directory: '/a', createdAt: 1, promptDispatched: true, dispatchedAsCommand: 'yes' },
    { createdAt: 1, promptDispatched: true, dispatchedAsCommand: false },
  ],
  ['no session without a folder', 'session-created', { sessionId: 's' }, null],
  [
    'an unknown end of a run as a success',
    'scheduled-task-ran',
    { projectId: 'p', taskId: 't', status: 'skipped' },
    { ranAt: 5, status: 'success' },
  ],
  [
    'a request for a page without its parameters',
    'browser-control-request',
    { requestId: 'r', action: 'browser.open', parameters: [1] },
    { parameters: {}, context: { sessionId: null, directory: null } },
  ],
  ['no sign of life', 'heartbeat', {}, null],
  ['nothing unknown', 'constructor', {}, null],
])('hands on %s', (_name, type, properties, expected) => {
  // The clock stands at 5, which is where `createdAt: 5` and `ranAt: 5` come from when a notice
  // gives no time.
  vi.useFakeTimers({ now: 5 })
  const heard = subscribe()
  dispatchAppEvent({ type: `morvalen:${type}`, properties })
  // Only the named fields are compared; the event may hold more.
  expect(heard).toEqual(expected ? [expect.objectContaining(expected)] : [])
})
