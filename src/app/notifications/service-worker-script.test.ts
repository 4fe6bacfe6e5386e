/*
 * Runs the text of `public/sw.js` against a fake worker scope and checks what it does with pushes
 * and with clicks on notifications. `startWorker` collects the handlers that the script registers;
 * `send` calls one of them and waits for the work it hands to `waitUntil`. The tests then look at
 * the recorded calls, such as those that show a notification or open, focus and navigate a window.
 */
import { readFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'

const script = readFileSync(new URL('../../../public/sw.js', import.meta.url), 'utf8')

type Client = {
  visibilityState?: string
  focused?: boolean
  navigate?: (url: string) => Promise<void>
  focus?: () => Promise<void>
  postMessage?: (message: unknown, ports: MessagePort[]) => void
}

/** Runs the script as the browser does, with these windows open. Answers how to send it an event. */
function startWorker(windows: Client[]) {
  const handlers = new Map<string, (event: object) => void>()
  const showNotification = vi.fn()
  const openWindow = vi.fn()
  // `matchAll` gives the windows only to a caller that sets `includeUncontrolled`; a script that
  // leaves it out sees none.
  const worker = {
    addEventListener: (type: string, handler: (event: object) => void) => handlers.set(type, handler),
    clients: { matchAll: ({ includeUncontrolled = false }) => Promise.resolve(includeUncontrolled ? windows : []), openWindow },
    registration: { showNotification },
    location: { origin: 'https://morvalen.test' },
  }
  new Function('self', script)(worker)
  const send = async (type: string, event: object) => {
    let ended: Promise<unknown> = Promise.resolve()
    // `ended` is read as soon as the handler returns, so `waitUntil` has to be called
    // synchronously to be waited for.
    handlers.get(type)?.({ ...event, waitUntil: (work: Promise<unknown>) => (ended = work) })
    await ended
  }
  return { send, showNotification, openWindow }
}

const hidden: Client = { visibilityState: 'hidden', focused: false }
const icons = { icon: '/apple-touch-icon-180x180.png', badge: '/favicon-32.png' }

// The last column holds the expected arguments of `showNotification`, or null for no call.
// `renotify` is true only in the row with a tag.
test.each<[string, Client[], string | null, unknown[] | null]>([
  [
    'tells the user while all windows are hidden',
    [hidden],
    '{"title":"Build is ready","body":"Done","tag":"t"}',
    ['Build is ready', { ...icons, body: 'Done', tag: 't', renotify: true }],
  ],
  [
    'gives a message without a title the name of the application',
    [],
    '{"title":""}',
    ['Morvalen', { ...icons, body: '', renotify: false }],
  ],
  ['is silent while a window is in sight', [hidden, { visibilityState: 'visible' }], '{"title":"Build is ready"}', null],
  ['is silent without a message', [], null, null],
  ['is silent at what it can not read', [], 'ready', null],
  ['is silent at an empty message', [], 'null', null],
])('a push %s', async (_name, windows, text, shown) => {
  const { send, showNotification } = startWorker(windows)
  await send('push', { data: text === null ? null : { json: () => JSON.parse(text) as unknown } })
  expect(showNotification.mock.calls).toEqual(shown ? [shown] : [])
})

// The session id is trimmed and encoded, a `url` wins over the session, and an address of another
// origin falls back to the worker's own.
test.each([
  [{ sessionId: ' ses_a&b ' }, 'https://morvalen.test/?session=ses_a%26b'],
  [{ sessionId: 'ses_a', url: '/?settings=usage' }, 'https://morvalen.test/?settings=usage'],
  [{ url: 'https://elsewhere.test/' }, 'https://morvalen.test'],
  [undefined, 'https://morvalen.test/'],
])('a click on a notification with %j leads to %s', async (data, target) => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const close = vi.fn()
  const click = { notification: { data, close } }
  // Navigation is refused, yet this window still has to be focused once and the second one left
  // where it is.
  const navigate = vi.fn(() => Promise.reject(new Error('not controlled')))
  // The page in it has not started.
  const first = { navigate, focus: vi.fn(), postMessage: () => {} }
  const second = { navigate: vi.fn(), focus: vi.fn() }
  const sent = startWorker([first, second]).send('notificationclick', click)
  // The first window never answers its message; running the timers ends a wait for it without real
  // time passing.
  await vi.runAllTimersAsync()
  await sent
  vi.useRealTimers()
  expect([close, first.focus, second.navigate].map((call) => call.mock.calls.length)).toEqual([1, 1, 0])
  expect(navigate).toHaveBeenCalledWith(target)

  const { send, openWindow } = startWorker([])
  await send('notificationclick', click)
  expect(openWindow).toHaveBeenCalledWith(target)
})

test('a window that opens the session of a notification by itself is not loaded anew', async () => {
  const navigate = vi.fn(() => Promise.resolve())
  // An answer on the port, even null, says that the page opens the session itself.
  const postMessage = vi.fn((_message: unknown, [port]: MessagePort[]) => port!.postMessage(null))
  const data = { sessionId: 'ses_a' }
  await startWorker([{ navigate, focus: vi.fn(), postMessage }]).send('notificationclick', { notification: { data, close() {} } })
  expect(postMessage).toHaveBeenCalledWith({ type: 'morvalen:open-session', detail: data }, expect.anything())
  expect(navigate).not.toHaveBeenCalled()
})
