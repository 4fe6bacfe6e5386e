/*
 * Drives the real pipeline against a played web socket, a stubbed `fetch` and fake timers. Each
 * test starts a pipeline, takes sockets from `PlayedSocket.opened` in the order they were opened,
 * and speaks or ends them as the server would. The pipeline's callbacks write short strings into
 * `told`, so one comparison checks what was delivered, in which order and in which batches.
 * Sockets, `told` and the answer to server-sent events are shared by the tests and set anew before
 * each one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { pause } from '../../lib/pause'
import { setRuntimeEndpoint } from '../../runtime/endpoint'
import { createEventPipeline, type EventPipeline, type StreamTransport } from './event-pipeline'

// How the stream survives. The tests play the server, and time passes when they say so.

class PlayedSocket {
  static opened: PlayedSocket[] = []
  readonly #listeners = new Map<string, (event: object) => void>()
  readonly lastEventId: string | null
  readonly sent: string[] = []
  isClosed = false

  constructor(address: string) {
    // Null when the address names no last event, as on a first connection.
    this.lastEventId = new URL(address).searchParams.get('lastEventId')
    PlayedSocket.opened.push(this)
  }

  addEventListener(type: string, listener: (event: object) => void): void {
    this.#listeners.set(type, listener)
  }

  send(text: string): void {
    this.sent.push(text)
  }

  /**
   * Only notes the call and raises no close event: the pipeline closing a socket and the server
   * ending one stay apart, the latter being `end`.
   */
  close(): void {
    this.isClosed = true
  }

  say(...frames: object[]): void {
    for (const frame of frames) this.#listeners.get('message')?.({ data: JSON.stringify(frame) })
  }

  /**
   * 1006 is the code for a connection that broke without a closing handshake.
   */
  end(code = 1006): void {
    this.#listeners.get('close')?.({ code, reason: '' })
  }
}

let pipeline: EventPipeline
let told: string[]
/** The answer to who asks for server-sent events. */
let answerStream: (signal: AbortSignal) => Response
/**
 * Awaited inside a generator, it keeps the response open, so that the stream does not end by
 * itself.
 */
const never = () => new Promise<never>(() => {})

function start(transport?: StreamTransport): void {
  pipeline = createEventPipeline({
    transport,
    routeDirectory: (directory) => directory,
    isShown: (_directory, sessionID) => sessionID === 'shown',
    // One entry for each delivery, its types joined by commas: two events in one batch read
    // differently from two batches.
    onEvents: (directory, events) => told.push(`${directory}: ${events.map(({ type }) => type).join()}`),
    onConnect: ({ eventsMissed }) => told.push(eventsMissed ? 'connected, events missed' : 'connected'),
    onDisconnect: (reason) => told.push(reason),
    onSpaceEvent() {},
    onNotice: (notice) => told.push((notice as { type: string }).type),
  })
}

function streamOf(events: AsyncIterable<object>): Response {
  const written = async (stream: ReadableStreamDefaultController<Uint8Array>) => {
    for await (const event of events) stream.enqueue(new TextEncoder().encode(`data: ${JSON.stringify(event)}\n\n`))
    stream.close()
  }
  return new Response(new ReadableStream({ start: (stream) => void written(stream) }), { headers: { 'content-type': 'text/event-stream' } })
}

/**
 * The count must match exactly, so a socket opened too many fails here as well as a missing one.
 */
const connection = async (count: number) => {
  await vi.waitFor(() => expect(PlayedSocket.opened).toHaveLength(count))
  return PlayedSocket.opened[count - 1]!
}
/**
 * The number serves as event id and as branch name. The pipeline compares ids by number within the
 * same run, so `run-7` after `run-7` counts as repeated and `run-8` as new.
 */
const branch = (number: number) => {
  return {
    type: 'event',
    eventId: `run-${number}`,
    directory: '/a',
    payload: { type: 'vcs.branch.updated', data: { branch: `${number}` } },
  }
}

beforeEach(() => {
  // The clock also moves with real time, so that waiting for a socket does not stall between the
  // explicit steps.
  vi.useFakeTimers({ shouldAdvanceTime: true })
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  vi.stubGlobal('WebSocket', PlayedSocket)
  // Any other address is answered with a token that lasts an hour, which the web socket needs
  // before it opens.
  vi.stubGlobal('fetch', async (url: string, { signal }: { signal: AbortSignal }) => {
    return url.endsWith('/api/event') ? answerStream(signal) : Response.json({ token: 'token', expiresAt: Date.now() + 3_600_000 })
  })
  setRuntimeEndpoint({ apiBaseUrl: 'https://stream.test' })
  PlayedSocket.opened = []
  told = []
  answerStream = () =>
    streamOf(
      (async function* () {
        yield { type: 'server.connected', data: {} }
        await never()
      })(),
    )
})

afterEach(() => {
  // Goes first, while the fake clock and the stubs still stand, because it ends the running
  // connection and delivers what waits.
  pipeline.cleanup()
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

test('a broken connection goes on where it ended, and tells when that was not possible', async () => {
  start()
  const first = await connection(1)
  first.say({ type: 'ready' }, branch(7))
  // Longer than the 2 s within which a closing socket counts as unfit; sooner, the pipeline would
  // turn to server-sent events instead of opening a second socket.
  await vi.advanceTimersByTimeAsync(3_000)
  first.end()
  // The delay after a first failure is 1,000 ms. The count begins anew with each connection, so
  // the second outage below waits no longer.
  await vi.advanceTimersByTimeAsync(1_000)
  const second = await connection(2)
  expect(second.lastEventId).toBe('run-7')
  // Event 7 comes again in the replay and is dropped, which is why `told` has just one delivery
  // after the second `connected`.
  second.say({ type: 'ready' }, branch(7), branch(8))
  await vi.advanceTimersByTimeAsync(3_000)
  second.end(1012)
  await vi.advanceTimersByTimeAsync(1_000)
  const third = await connection(3)
  third.say({ type: 'ready', replayReset: true })
  expect(told).toEqual([
    'connected',
    '/a: vcs.branch.updated',
    'ws_closed:code=1006',
    'connected',
    '/a: vcs.branch.updated',
    'ws_closed:code=1012',
    'connected, events missed',
  ])
})

test('a text that nobody sees grows in long steps, and holds back nothing else', async () => {
  const piece = (sessionID: string, directory: string) => {
    const data = { sessionID, assistantMessageID: `msg_${sessionID}`, ordinal: 0, delta: 'word' }
    return { type: 'event', directory, payload: { type: 'session.text.delta', data } }
  }
  const toldAfter = async (time: number, ...frames: object[]) => {
    told = []
    socket.say(...frames)
    await vi.advanceTimersByTimeAsync(time)
    return told
  }
  start()
  const socket = await connection(1)
  const bundle = { type: 'events', frames: [piece('unseen', '/a'), piece('shown', '/b')] }
  const [unseen, shown] = ['/a: message.part.delta', '/b: message.part.delta']
  // Nothing was delivered to either folder before, so their intervals have long passed and even
  // the unseen text goes out at once.
  expect(await toldAfter(5, { type: 'ready' }, bundle)).toEqual(['connected', unseen, shown])
  // The shown text is due 56 ms after its last delivery, the unseen one after 500 ms, so 100 ms
  // bring only the first.
  expect(await toldAfter(100, bundle)).toEqual([shown])
  // A branch event is due within 16 ms and takes the waiting text of its folder along, in the
  // order of arrival.
  expect(await toldAfter(5, branch(1))).toEqual([`${unseen},vcs.branch.updated`])
  expect(await toldAfter(600, piece('unseen', '/a'))).toEqual([unseen])
})

test('a web socket that does not work here gives way to server-sent events without an outage', async () => {
  answerStream = (signal) =>
    streamOf(
      (async function* () {
        yield { type: 'server.connected', data: {} }
        // The 61 s steps below exceed the 30 s of silence that the pipeline bears, so the stream
        // has to keep talking.
        for (; !signal.aborted; await pause(500)) yield { type: 'morvalen:heartbeat', properties: {} }
      })(),
    )
  start()
  const socket = await connection(1)
  socket.say({ type: 'ready' })
  // Less than 2 s after `ready`, so the closing is blamed on web sockets: the pipeline changes
  // over without delay and reports no outage.
  await vi.advanceTimersByTimeAsync(1_500)
  socket.end()
  await vi.waitFor(() => expect(told).toEqual(['connected', 'connected, events missed', 'global: server.connected']))
  expect(PlayedSocket.opened).toHaveLength(1)

  // The fallback holds one of the few connections that all tabs share, so the window goes back when it can.
  await vi.advanceTimersByTimeAsync(61_000)
  const refused = await connection(2)
  refused.end()
  await vi.advanceTimersByTimeAsync(61_000)
  const tried = await connection(3)
  tried.say({ type: 'ready' })
  await vi.advanceTimersByTimeAsync(2_500)
  const regained = await connection(4)
  // Clears what the fallback told, so that only the return to the web socket is compared.
  // Server-sent events leave no last event id, hence `events missed`.
  told = []
  regained.say({ type: 'ready' })
  expect(told).toEqual(['connected, events missed'])
})

test.each<StreamTransport>(['ws', 'sse'])("the server's own notices come over the same connection, once (%s)", async (transport) => {
  const notice = (projectId: string) => ({ type: 'morvalen:project-context-changed', properties: { projectId } })
  answerStream = () =>
    streamOf(
      (async function* () {
        yield notice('one')
        await never()
      })(),
    )
  start(transport)
  if (transport === 'ws') {
    const first = await connection(1)
    const frame = { type: 'event', eventId: 'run-1', payload: notice('one') }
    first.say({ type: 'ready' }, frame)
    await vi.advanceTimersByTimeAsync(3_000)
    first.end()
    await vi.advanceTimersByTimeAsync(1_000)
    const second = await connection(2)
    // The same id as the last one seen, so the replayed notice must not be told twice.
    second.say({ type: 'ready' }, frame)
  }
  await vi.waitFor(() => expect(told.filter((one) => one.startsWith('morvalen:'))).toEqual(['morvalen:project-context-changed']))
})

test('a silent connection is asked, and gives way to the next one without an outage, unless both keep silent', async () => {
  const silenceUntil = async (count: number) => {
    // Moves in steps of 500 ms, at most 30 s in all, and lets dynamic imports settle in between,
    // since the code that watches a socket is loaded on demand.
    for (let waited = 0; PlayedSocket.opened.length < count && waited < 60; waited += 1) {
      await vi.advanceTimersByTimeAsync(500)
      await vi.dynamicImportSettled()
    }
    return connection(count)
  }
  start('ws')
  const first = await connection(1)
  first.say({ type: 'ready' }, branch(7))
  // The line is slow: the answer comes when the next connection is on its way already.
  const needless = await silenceUntil(2)
  expect(first.sent).toHaveLength(1)
  first.say({ type: 'heartbeat' })
  // The late answer saves the first socket, and the one opened to replace it is closed.
  expect([needless.isClosed, first.isClosed]).toEqual([true, false])

  const next = await silenceUntil(3)
  expect([next.lastEventId, first.isClosed]).toEqual(['run-7', false])
  // The third socket resumes after event 7 with no outage reported, so no second `connected` is
  // told and only event 8 is delivered.
  next.say({ type: 'ready' }, branch(7), branch(8))
  await vi.advanceTimersByTimeAsync(100)
  expect(first.isClosed).toBe(true)
  // Nobody has noticed anything.
  expect(told).toEqual(['connected', '/a: vcs.branch.updated', '/a: vcs.branch.updated'])

  // Sockets three and four both stay silent, so now the outage is told and a fifth is opened.
  await silenceUntil(5)
  expect(told.slice(3)).toEqual(['ws_heartbeat_timeout'])
})

// A 401 is a refusal and waits 60 s, so 59 s see one attempt. A 429 is tried again after 1 s, 2 s
// and then 4 s: attempts fall at 0, 1 and 3 s, and the next at 7 s lies beyond the 4 s.
test.each([
  [401, 1, 59_000],
  [429, 3, 4_000],
])('a refusal with status %i is followed by %i attempts within %i ms', async (status, attempts, time) => {
  let count = 0
  answerStream = () => {
    count += 1
    return new Response(null, { status })
  }
  start('sse')
  await vi.waitFor(() => expect(count).toBe(1))
  await vi.advanceTimersByTimeAsync(time)
  expect(count).toBe(attempts)
  // However many attempts fail in a row, the outage is told once.
  expect(told).toEqual([`sse_error:status ${status}`])
})
