import { afterEach, expect, test, vi } from 'vitest'
import { setRuntimeEndpoint } from '../../runtime/endpoint'
import { installRuntimeSwitchReset } from '../../runtime/switch-reset'
import { createLineParser, dispatchAppEvent, subscribeAppEvents } from './app-event-stream'
import type { AppEvent } from './app-events'

const stops: (() => void)[] = []
afterEach(() => {
  for (const stop of stops.splice(0)) stop()
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

function subscribe(): AppEvent[] {
  const heard: AppEvent[] = []
  stops.push(subscribeAppEvents((event) => heard.push(event)))
  return heard
}

test.each([1, 2, 7, 1_000])('reads events from pieces of %i characters', (size) => {
  const sent = 'data: {"a":\r\ndata: 1}\r\n\r\n: sign of life\n\nevent: x\ndata:2\ndata\n\n'
  const read: string[] = []
  const parse = createLineParser((data) => read.push(data))
  for (let start = 0; start < sent.length; start += size) parse(sent.slice(start, start + size))
  expect(read).toEqual(['{"a":\n1}', '2\n'])
})

test.each<[string, string, object, object | null]>([
  [
    'a new session of which little is told', 'session-created', { sessionId: 's', directory: '/a' },
    { createdAt: 5, promptDispatched: false, dispatchedAsCommand: false },
  ],
  [
    'flags only when they are true', 'session-created',
    { sessionId: 's', directory: '/a', createdAt: 1, promptDispatched: true, dispatchedAsCommand: 'yes' },
    { createdAt: 1, promptDispatched: true, dispatchedAsCommand: false },
  ],
  ['no session without a folder', 'session-created', { sessionId: 's' }, null],
  [
    'an unknown end of a run as a success', 'scheduled-task-ran', { projectId: 'p', taskId: 't', status: 'skipped' },
    { ranAt: 5, status: 'success' },
  ],
  [
    'a request for a page without its parameters', 'browser-control-request',
    { requestId: 'r', action: 'browser.open', parameters: [1] },
    { parameters: {}, context: { sessionId: null, directory: null } },
  ],
  ['no empty list of tracked items', 'tracked-items.changed', { states: [] }, null],
  ['no sign of life', 'heartbeat', {}, null],
  ['nothing unknown', 'constructor', {}, null],
])('hands on %s', (_name, type, properties, expected) => {
  vi.useFakeTimers({ now: 5 })
  const heard = subscribe()
  dispatchAppEvent({ type: `morvalen:${type}`, properties })
  expect(heard).toEqual(expected ? [expect.objectContaining(expected)] : [])
})

/** A server whose streams the test writes and ends. */
function openStreams() {
  const streams: { address: string; send(event: object): void; end(): void; isOver: boolean }[] = []
  vi.stubGlobal('window', new EventTarget())
  vi.stubGlobal('document', Object.assign(new EventTarget(), { visibilityState: 'visible' }))
  vi.stubGlobal('EventSource', class {
    onmessage: ((event: { data: string }) => void) | null = null
    onerror: (() => void) | null = null
    constructor(address: string) {
      streams.push({
        address,
        isOver: false,
        send: (event) => this.onmessage?.({ data: JSON.stringify(event) }),
        end: () => this.onerror?.(),
      })
      this.close = () => void (streams.find((stream) => stream.address === address && !stream.isOver)!.isOver = true)
    }
    close() {}
  })
  vi.stubGlobal('fetch', async () => Response.json({ token: 'token', expiresAt: Date.now() + 1e6 }))
  return streams
}

test('one stream serves all while anybody listens, comes back after it broke off, and moves with the window', async () => {
  const streams = openStreams()
  stops.push(installRuntimeSwitchReset())
  setRuntimeEndpoint({ apiBaseUrl: 'http://one.test' })
  const [heard] = [subscribe(), subscribe()]
  await vi.waitFor(() => expect(streams).toHaveLength(1))
  streams[0]!.send({ type: 'morvalen:event-stream-ready', properties: { connectionId: 'c' } })
  expect(heard).toEqual([{ type: 'event-stream-ready', connectionId: 'c' }])
  streams[0]!.end()
  await vi.waitFor(() => expect(streams).toHaveLength(2), 3_000)

  setRuntimeEndpoint({ apiBaseUrl: 'http://two.test' })
  streams[1]!.send({ type: 'morvalen:project-context-changed', properties: { projectId: 'of the old server' } })
  await vi.waitFor(() => expect(streams[2]?.address).toContain('http://two.test/'))
  expect([heard.length, streams[1]!.isOver]).toEqual([1, true])
  for (const stop of stops.splice(0)) stop()
  await vi.waitFor(() => expect(streams.every(({ isOver }) => isOver)).toBe(true))
})
