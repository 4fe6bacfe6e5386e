/*
 * Tests the message stream over real sockets, with the test itself in the place of OpenCode.
 * Starting a stream captures the listeners it registers, and the tests call these to send events
 * or report a gap. A local WebSocket server hands each connection to the current stream, and
 * `open` collects the frames that a window receives. The stream's own event ids tell a window
 * where to go on, so many tests take an id from one window and open another with it.
 */
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { WebSocket, WebSocketServer } from 'ws'
import { streamQuestion } from '../../../src/contract/opencode'
import { pause } from '../../../src/lib/pause'
import type { OpenCodeEvent } from '../link/open-code-link'
import { eventually } from '../test-opencode'
import { createMessageStream, type WindowStream } from './message-stream'

type Payload = { data?: { text?: string; delta?: string } }
/**
 * One shape for all messages: a single event has `payload`, a bundle has `frames` with events
 * inside.
 */
type Frame = { type: string; eventId?: string; replayReset?: true; directory?: string; payload?: Payload; frames?: Frame[] }

let stream: WindowStream | undefined
let server: WebSocketServer
let hear: (event: OpenCodeEvent, json?: string) => void
let missEvents: (space: string | null) => void

/**
 * Tests that fake the timers call this again afterwards, so that the stream they use is created
 * with the fake ones.
 */
function startStream(): void {
  stream?.close()
  stream = createMessageStream({
    onEvent: (listener) => ((hear = listener), () => {}),
    onGap: (listener) => ((missEvents = listener), () => {}),
    // Only the directory of s-1 is ready, which is what sets the two spaces apart in the test of
    // isolated spaces.
    state: (directory) => ({ running: true, ready: directory === '/spaces/s-1', version: null, lastError: null, port: null }),
  })
}

beforeEach(async () => {
  startStream()
  server = new WebSocketServer({ port: 0, host: '127.0.0.1' })
  server.on('connection', (socket, { url }) => {
    const query = new URL(`http://localhost${url}`).searchParams
    // `stream` is looked up at each connection, so a stream started later in a test takes over
    // without a new server.
    stream?.follow(socket, query.get('lastEventId'), query.has('bundles'))
  })
  await once(server, 'listening')
})
afterEach(() => {
  vi.useRealTimers()
  stream?.close()
  // Closing the server does not end connections that are already open.
  for (const socket of server.clients) socket.terminate()
  server.close()
})

function say(text: string): void {
  // The id is the same each time, so the ids that windows go by can't come from here. With `text`
  // instead of `delta` it is no piece of text and is not bundled.
  hear({ id: 'evt_1', created: 1, type: 'session.text.delta', data: { text } })
}

/** Opens a window that notes every frame; resolves when it is ready. */
async function open(lastEventId?: string, takesBundles = false) {
  const frames: Frame[] = []
  const query = `?${takesBundles ? 'bundles&' : ''}${lastEventId === undefined ? '' : `lastEventId=${lastEventId}`}`
  const socket = new WebSocket(`ws://127.0.0.1:${(server.address() as AddressInfo).port}/${query}`)
  // Listened for from the beginning, or a close that comes before a test waits for it would be
  // missed.
  const closed = once(socket, 'close').then(([code]) => code as number)
  socket.on('message', (text) => frames.push(JSON.parse(String(text))))
  await once(socket, 'message')
  const events = () => frames.filter((frame) => frame.type === 'event')
  const texts = () => events().map((frame) => frame.payload?.data?.text)
  return { socket, frames, events, texts, closed }
}

describe('web socket', () => {
  it('goes on where a window left off, without gap or repetition', async () => {
    const first = await open()
    for (const text of ['a', 'ü', 'c']) say(text)
    await eventually(first.texts).toEqual(['a', 'ü', 'c'])
    first.socket.terminate()
    for (const text of ['d', 'e']) say(text)

    // The id is that of "ü", so "c" is the first one missing. Its two bytes would also reveal a
    // log that counts characters instead of bytes.
    const second = await open(first.events()[1]?.eventId)
    say('f')
    await eventually(second.texts).toEqual(['c', 'd', 'e', 'f'])
    expect(second.frames[0]).toEqual({ type: 'ready' })
    expect(await open().then(({ texts }) => texts())).toEqual([])
  })

  it('passes on what OpenCode wrote, and the directory of the server’s own events', async () => {
    const { events } = await open()
    // The event itself has empty data. The text can only arrive if the written JSON is passed on
    // rather than the event written anew.
    hear({ id: '', created: 1, type: 'x', data: {} }, '{"type":"x",  "data":{"text":"as written"}}')
    stream?.publish({ type: 'morvalen:session-archived', properties: { sessionID: 'ses_1', archivedAt: 5 } }, '/work "a"')
    await eventually(() => events().length).toBe(2)
    expect(events()).toMatchObject([
      { payload: { type: 'x', data: { text: 'as written' } } },
      { directory: '/work "a"', payload: { type: 'morvalen:session-archived', properties: { archivedAt: 5 } } },
    ])
    expect(events()[0]).not.toHaveProperty('directory')
  })

  it('bundles pieces of text for a window that asks for it, and lets nothing overtake them', async () => {
    const { frames } = await open(undefined, true)
    const grow = (...pieces: [ordinal: number, delta: string][]) => {
      for (const [ordinal, delta] of pieces) hear({ id: 'evt_1', created: 1, type: 'session.text.delta', data: { ordinal, delta } })
    }
    const messages = () =>
      frames.slice(1).map((frame) =>
        (frame.frames ?? [frame]).map(({ eventId, payload }) => {
          // The part after the dash is the event's running number.
          return `${eventId?.split('-')[1]} ${payload?.data?.delta ?? payload?.data?.text}`
        }),
      )
    // "a" finds no pause running and goes at once as 0. "b", "x" and "ü" wait as 1, 2 and 3; "ü"
    // joins "b" and moves that text behind "x", so the bundle is 2 x, 3 bü.
    grow([0, 'a'], [0, 'b'], [1, 'x'], [0, 'ü'])
    say('whole')
    grow([0, 'd'], [0, 'e'])
    // "whole" had to push out what waited before it; here "d" and "e" are sent on request, without
    // waiting for the pause to end.
    stream?.sendBundles()
    grow([0, 'f'], [0, 'g'])
    // The id that comes last is the highest: from there a window goes on after a break.
    await eventually(messages).toEqual([['0 a'], ['2 x', '3 bü'], ['4 whole'], ['6 de'], ['8 fg']])
  })

  it('sends every window back to the start after a gap', async () => {
    const window = await open()
    say('a')
    await eventually(window.texts).toEqual(['a'])
    missEvents(null)
    say('b')
    expect(await window.closed).toBe(1012)
    expect((await open(window.events()[0]?.eventId)).frames[0]).toEqual({ type: 'ready', replayReset: true })
    // Even a window without an id is told to start anew, unlike one that opens when there was no
    // gap.
    expect((await open()).frames[0]).toEqual({ type: 'ready', replayReset: true })
  })

  it('only tells of a gap in the events of an isolated space', async () => {
    const window = await open()
    missEvents('s-1')
    missEvents('s-2')
    say('a')
    await eventually(() => window.events().map(({ payload }) => payload)).toMatchObject([
      { type: 'morvalen:space-stream', properties: { spaceId: 's-1', status: 'connected' } },
      { type: 'morvalen:space-stream', properties: { spaceId: 's-2', status: 'disconnected' } },
      { data: { text: 'a' } },
    ])
    expect(window.socket.readyState).toBe(WebSocket.OPEN)
  })

  // The last one has the right form, a prefix and a number, but a prefix the stream never gave
  // out.
  it.each(['nonsense', '-1', 'abc-7'])('reads everything again after the unknown event "%s"', async (eventId) => {
    expect((await open(eventId)).frames[0]).toEqual({ type: 'ready', replayReset: true })
  })

  it('holds a minute of events, and says so when a window was away for longer', async () => {
    vi.useFakeTimers({ toFake: ['performance', 'setInterval', 'clearInterval'] })
    startStream()
    const window = await open()
    // FrameLog drops whole blocks and keeps the newest however old it is. Texts as long as a block
    // keep the small ones in blocks of their own, so that they can age separately.
    const megabyte = 'x'.repeat(1024 * 1024)
    for (const text of ['old', megabyte, 'middle', megabyte, 'new']) {
      say(text)
      vi.advanceTimersByTime(25_000)
    }
    await eventually(() => window.texts().length).toBe(5)
    const [old, , middle] = window.events()
    // The clock is at 125 seconds. What followed "middle" came at 75 and is still held; what
    // followed "old" came at 25 and is gone.
    expect((await open(middle?.eventId)).frames[0]).toEqual({ type: 'ready' })
    expect((await open(old?.eventId)).frames[0]).toEqual({ type: 'ready', replayReset: true })
  })

  it('replays more than a socket should hold, in order', async () => {
    const first = await open()
    say('first')
    await eventually(first.texts).toEqual(['first'])
    first.socket.terminate()
    const expected = Array.from({ length: 40 }, (_, index) => String(index).padEnd(512 * 1024))
    // These are 20 megabytes to catch up on. "live" is said right after the window opens and must
    // still come last.
    expected.forEach(say)
    const second = await open(first.events()[0]?.eventId)
    say('live')
    await eventually(() => second.texts().length).toBe(41)
    expect(second.texts()).toEqual([...expected, 'live'])
  })

  it('warns a slow window, then lets it go, while others go on', async () => {
    // Only the clock is faked. The timers stay real, as the pauses between the texts need them.
    vi.useFakeTimers({ toFake: ['performance'] })
    const slow = await open()
    const quick = await open()
    slow.socket.pause()
    const megabyte = 'x'.repeat(1024 * 1024)
    for (let count = 0; count < 40; count++) {
      say(megabyte)
      await pause(5)
    }
    await eventually(() => quick.texts().length).toBe(40)
    // Until it reads again, the window sees neither the warning nor the close that wait behind the
    // texts.
    slow.socket.resume()
    expect(await slow.closed).toBe(1013)
    expect(slow.frames.filter((frame) => frame.type === 'backpressure')).toHaveLength(1)
    expect(slow.texts().length).toBeLessThan(40)
  })
})

describe('server-sent events', () => {
  async function read(reader: ReadableStreamDefaultReader<Uint8Array>, count: number): Promise<unknown[]> {
    let text = ''
    // A blank line ends each event, so three complete events split into four parts. One chunk may
    // hold several events or only a piece of one.
    while (text.split('\n\n').length <= count) text += new TextDecoder().decode((await reader.read()).value)
    return text
      .split('\n\n')
      .slice(0, count)
      .map((line) => JSON.parse(line.replace(/^data: /, '')))
  }

  it('begin with a greeting, carry the bare payloads and end at a gap', async () => {
    say('before')
    // "before" must not show up: a new reader starts with the greeting and gets only what comes
    // after it.
    const reader = stream!.open(true).getReader()
    expect(stream!.hasWindows('browser-drivers')).toBe(true)
    say('a')
    say('b')
    expect(await read(reader, 3)).toMatchObject([{ type: 'server.connected' }, { data: { text: 'a' } }, { data: { text: 'b' } }])
    missEvents(null)
    expect((await reader.read()).done).toBe(true)
  })
})

it('gives every window a sign of life, at once where one asks for it', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  startStream()
  const doubtful = await open()
  doubtful.socket.send(streamQuestion)
  // The fake clock has not moved yet, so this heartbeat can only be the answer to the question.
  await eventually(() => doubtful.frames).toEqual([{ type: 'ready' }, { type: 'heartbeat' }])
  const { frames } = await open()
  const reader = stream!.open().getReader()
  // Takes the greeting away, so that the next read gives the heartbeat.
  await reader.read()
  vi.advanceTimersByTime(10_000)
  await eventually(() => frames).toEqual([{ type: 'ready' }, { type: 'heartbeat' }])
  expect(String(Buffer.from((await reader.read()).value!))).toBe('data: {"type":"morvalen:heartbeat","properties":{}}\n\n')
})
