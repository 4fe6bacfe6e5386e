/*
 * Plays through what becomes of requests whose connection has died, with a fake clock and a
 * `fetch` that at first leaves two calls hanging. `renewWaitingRequests` marks the moment when a
 * new way is found: it cuts off a request that has had its usual time, or does so once that time
 * is up. What may safely arrive twice then goes out again; the rest fails. `sent` is both the
 * record and the switch that decides when `fetch` starts to answer.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { setRuntimeEndpoint } from './endpoint'
import { createFilesApi } from './files/files-api'
import { createApiClient } from './opencode/api-client'
import { isTransientNetworkError, toOpenCodeApiError } from './opencode/errors'
import { runtimeFetch } from './request'
import { renewWaitingRequests } from './waiting-requests'

const sent: string[] = []

/** The first connection is dead: what goes over it is never answered. */
beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('fetch', (input: string, { method, signal }: RequestInit) => {
    sent.push(`${method} ${new URL(input).pathname}`)
    if (sent.length > 2) return Promise.resolve(new Response('answered'))
    // Rejecting with the signal's own reason matters: by it a lost way is told from an abort by
    // the caller.
    return new Promise((_, reject) => signal?.addEventListener('abort', () => reject(signal.reason)))
  })
  setRuntimeEndpoint({ apiBaseUrl: 'https://server.test' })
  sent.length = 0
})

afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

test('reads that waited on a dead connection go out again, changes do not', async () => {
  void runtimeFetch('/api/rename', { method: 'POST' })
  const read = runtimeFetch('/api/config')
  // The read has 5 seconds. Renewed at 3, it is still left alone at 4 and cut off at 5, so the
  // second GET is there by 5.5.
  await vi.advanceTimersByTimeAsync(3_000)
  renewWaitingRequests()
  // It may just be slow.
  await vi.advanceTimersByTimeAsync(1_000)
  expect(sent).toEqual(['POST /api/rename', 'GET /api/config'])
  await vi.advanceTimersByTimeAsync(1_500)
  await expect(read.then((response) => response.text())).resolves.toBe('answered')
  expect(sent).toEqual(['POST /api/rename', 'GET /api/config', 'GET /api/config'])
})

test.each([
  ['text', 'x'],
  ['long text', 'x'.repeat(1_000_001)],
])(
  'the %s of a file goes out again by the new way, but not to another server, and not where it would undo what others wrote',
  async (_, text) => {
    const files = createFilesApi({ getDirectory: () => '/work' })
    const expected = { size: 1, mtimeMs: 2 }
    void files.writeFile('/new', text)
    const saved = files.writeFile('/boats', text, { expected })
    await vi.waitFor(() => expect(sent).toHaveLength(2))
    // The long text is allowed 5 seconds plus 1,000,001 / 50,000, about 20 more, so after 30 a
    // renewal cuts it off without further delay.
    await vi.advanceTimersByTimeAsync(30_000)
    renewWaitingRequests()
    await vi.advanceTimersByTimeAsync(10)
    expect(sent).toHaveLength(3)
    await saved

    // With the list empty, `fetch` leaves the next write hanging again.
    sent.length = 0
    const left = expect(files.writeFile('/boats', text, { expected })).rejects.toMatchObject({ code: 'server-changed' })
    await vi.waitFor(() => expect(sent).toHaveLength(1))
    await vi.advanceTimersByTimeAsync(30_000)
    setRuntimeEndpoint({ apiBaseUrl: 'https://other.test' })
    renewWaitingRequests()
    await vi.advanceTimersByTimeAsync(10)
    await left
  },
)

test('a read that its caller gave up stays given up', async () => {
  const caller = new AbortController()
  const read = runtimeFetch('/api/config', { signal: caller.signal })
  // Attached before the abort, so that the rejection finds a handler.
  const failure = expect(read).rejects.toThrow('not needed')
  await vi.advanceTimersByTimeAsync(10_000)
  caller.abort(new Error('not needed'))
  renewWaitingRequests()
  await failure
  expect(sent).toHaveLength(1)
})

test('a prompt on a dead connection goes out once, and counts as unconfirmed when there is a new way', async () => {
  const client = createApiClient()
  const outcomes: Record<string, boolean> = {}
  const note = (name: string) => (error: unknown) => void (outcomes[name] = isTransientNetworkError(toOpenCodeApiError(name, error)))
  void client.session.prompt({ sessionID: 'ses_1', text: 'Hello' }).catch(note('prompt'))
  // A model may take its time, by a way that still works.
  void client.session.wait({ sessionID: 'ses_1' }).catch(note('wait'))
  await vi.advanceTimersByTimeAsync(60_000)
  // Waiting alone ends nothing, however long: the limit takes effect only after a renewal.
  expect(outcomes).toEqual({})
  renewWaitingRequests()
  // The prompt is past its 15 seconds and fails instead of being repeated.
  await vi.advanceTimersByTimeAsync(60_000)
  expect(outcomes).toEqual({ prompt: true })
  expect(sent).toHaveLength(2)
})

test('a message that the server knows again goes out by the new way, and also after the phone was in no network', async () => {
  const client = createApiClient()
  const prompt = client.session.prompt({ sessionID: 'ses_1', id: 'msg_1', text: 'Hello' })
  await vi.advanceTimersByTimeAsync(0)
  // The request has to be out before the clock moves on, because its 5 seconds count from the
  // sending.
  await vi.dynamicImportSettled()
  await vi.advanceTimersByTimeAsync(6_000)
  renewWaitingRequests()
  await vi.advanceTimersByTimeAsync(0)
  expect(sent).toEqual(Array(2).fill('POST /api/session/ses_1/prompt'))
  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')))
  // The second sending has only just begun, so it is cut off some 5 seconds later, and the next
  // one meets a network that is gone. `sendWaitingRead` repeats only after a lost way and passes
  // this `TypeError` on, so the attempt that succeeds is made by its caller.
  renewWaitingRequests()
  await vi.advanceTimersByTimeAsync(6_000)
  vi.stubGlobal('fetch', () => Promise.resolve(Response.json({ data: { id: 'msg_1' } })))
  await vi.advanceTimersByTimeAsync(5_000)
  await expect(prompt).resolves.toMatchObject({ id: 'msg_1' })
})
