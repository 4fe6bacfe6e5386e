/*
 * Plays the server for a page from data made once in memory: HTTP requests get a file or a JSON
 * answer, and WebSocket connections get the streamed events. `startPlayedServer` keeps one
 * `PlayedAnswer` for each streaming session. `stream` and `flood` both take events from these and
 * hand them to `send`, which passes them to every open socket. The answers keep their position
 * between calls and between pages, so a later stream goes on where the earlier one stopped.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { WebSocket, WebSocketServer } from 'ws'
import { pause } from '../src/lib/pause'

// A server that answers for one large project and streams as fast as it is told to. Its frames have the form and the
// length of the real ones, and cost it so little that the browser's work can be measured beside it.

export const directory = '/bench/project'
/**
 * These are the first sessions of the list. `/api/session/active` reports the same ones as
 * running.
 */
export const streamingSessions = 20
const listedSessions = 2_000
const historyLength = 2_000
/** A model's step: a text of so many words, then the next one. */
const wordsPerStep = 1_500
const word = ' bread'
const wordsAtOnce = 10

export const sessionId = (index: number) => `ses_${String(index).padStart(6, '0')}`
/**
 * The last session of the list, `ses_001999`. It is not among the streaming ones, so its history
 * stays as it is while they grow.
 */
export const longSessionId = sessionId(listedSessions - 1)

/**
 * Far enough back that no listed time lies in the future: the last message begins 19,990 ms after
 * this, and this is 1,000,000 ms ago.
 */
const begin = Date.now() - 1_000_000
const model = { id: 'steady', providerID: 'bench' }
const noTokens = { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } }
const project = { id: 'bench', directory, canonical: directory }
const location = { directory, project }

const sessions = Array.from({ length: listedSessions }, (_, index) => ({
  id: sessionId(index),
  projectID: project.id,
  location: { directory },
  title: `Session ${index}`,
  agent: 'build',
  model,
  cost: 0.1,
  tokens: noTokens,
  time: { created: begin + index, updated: begin + index, idle: begin + index },
  outcome: 'succeeded',
  metadata: {},
}))

/**
 * Every tenth message is the user's, which makes 200 of them and 1,800 answers with a text and a
 * finished tool call each. The padded ids sort as text in the same order as by number.
 */
const messages = Array.from({ length: historyLength }, (_, index) => {
  const id = `msg_${String(index).padStart(8, '0')}`
  const created = begin + index * 10
  if (index % 10 === 0) return { type: 'user', id, time: { created }, text: 'What about the bread?' }
  const call = { type: 'tool', id: `call_${index}`, name: 'edit', executed: true, time: { created, ran: created, completed: created + 5 } }
  const state = { status: 'completed', input: { path: 'oven.ts' }, content: [{ type: 'text', text: 'Changed.' }], metadata: {} }
  const content = [
    { type: 'text', text: word.repeat(100) },
    { ...call, state },
  ]
  return {
    type: 'assistant',
    id,
    time: { created, completed: created + 9 },
    agent: 'build',
    model,
    content,
    cost: 0.01,
    tokens: noTokens,
    finish: 'stop',
  }
})

function answer(path: string, query: URLSearchParams): unknown {
  const limit = Number(query.get('limit')) || 100
  const from = Number(query.get('cursor')) || 0
  // The cursor is simply the offset of the next page. With 2,000 sessions and a limit of 500, the
  // pages start at 0, 500, 1000 and 1500. The last one gets an empty `cursor`, since 1500 + 500 is
  // not below 2,000, and this tells the reader to stop.
  const page = (all: readonly unknown[]) => {
    return { data: all.slice(from, from + limit), cursor: from + limit < all.length ? { next: String(from + limit) } : {} }
  }
  if (path === '/auth/url-token') return { token: 'bench', expiresAt: Date.now() + 3_600_000 }
  if (path === '/api/version') return { version: '0', compatibility: { capabilities: ['message-part-shells'] } }
  if (path === '/api/fs/home') return { home: '/bench' }
  if (path === '/api/location') return location
  if (path === '/api/config') return []
  if (path === '/api/project') return [{ id: project.id, canonical: directory, time: { created: begin, updated: begin }, sandboxes: [] }]
  if (path === '/api/session') return page(sessions)
  if (path === '/api/session/active') {
    return { data: Object.fromEntries(sessions.slice(0, streamingSessions).map(({ id }) => [id, { type: 'running' }])) }
  }
  if (path === '/api/vcs') return { location, data: { branch: { current: 'main' } } }
  // Newest first, so cursor 1900 leads to the 100 oldest messages. The list is copied because
  // `reverse` would turn the shared one around at each request.
  if (path === `/api/session/${longSessionId}/message`) return page([...messages].reverse())
  // Whatever else is asked for, even an unknown path, is answered with an empty list and not with
  // an error.
  return { location, data: [] }
}

export type PlayedServer = {
  address: string
  /** Streams to all sessions at this many words a second each, until the answered function is called. */
  stream(wordsPerSecond: number): () => void
  /** Sends this many words to each session as fast as the page takes them, several at once. */
  flood(words: number): Promise<void>
  close(): void
}

/** `files` are the pages and their scripts, by path. */
export async function startPlayedServer(files: Readonly<Record<string, string>>): Promise<PlayedServer> {
  // `files` come before the played answers. A request's `url` has no host, so `URL` needs some
  // base to parse it; only path and query are used.
  const server = createServer(({ url = '/' }, response) => {
    const { pathname, searchParams } = new URL(url, 'http://bench')
    const file = files[pathname]
    const type = file === undefined ? 'application/json' : pathname.endsWith('.js') ? 'text/javascript' : 'text/html'
    response.setHeader('content-type', type)
    response.end(file ?? JSON.stringify(answer(pathname, searchParams)))
  })
  const sockets = new WebSocketServer({ server })
  sockets.on('connection', (socket) => socket.send('{"type":"ready"}'))
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  // `address` below relies on this wait.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))

  const answers = Array.from({ length: streamingSessions }, (_, index) => new PlayedAnswer(sessionId(index)))
  let sent = 0
  // Each event is turned into text once, however many sockets receive it. `sent` runs on for the
  // life of the server, so no two events share an `eventId`.
  const send = (events: readonly object[]) => {
    for (const event of events) {
      const frame = JSON.stringify({ type: 'event', eventId: `bench-${sent++}`, payload: event })
      for (const socket of sockets.clients) if (socket.readyState === WebSocket.OPEN) socket.send(frame)
    }
  }
  const isBehind = () => [...sockets.clients].some(({ bufferedAmount }) => bufferedAmount > 4_000_000)

  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    stream(wordsPerSecond) {
      const started = performance.now()
      let words = 0
      const timer = setInterval(() => {
        // Timers fire late, so each tick sends what is due by the clock and not a fixed amount. At
        // 200 words a second, a tick after 2 ms has 0.4 due and sends the first word, one at 4 ms
        // has 0.8 due and sends nothing, and one at 6 ms has 1.2 due and sends the second.
        for (const due = ((performance.now() - started) / 1000) * wordsPerSecond; words < due; words++) {
          for (const one of answers) send(one.next(1))
        }
      }, 2)
      return () => clearInterval(timer)
    },
    async flood(words) {
      for (let sentWords = 0; sentWords < words; sentWords += wordsAtOnce) {
        for (const one of answers) send(one.next(wordsAtOnce))
        // Holds back while a socket has more than 4 MB waiting. Without this the whole flood would
        // pile up in this process's memory.
        while (isBehind()) await pause(5)
        // Lets the event loop have a turn every 50 rounds, even when no socket is behind;
        // otherwise the loop could run on without the sockets being served.
        if (sentWords % 500 === 0) await new Promise((resolve) => setImmediate(resolve))
      }
      // Ends when nothing waits here any more. The page may still have frames to work through
      // after that.
      while ([...sockets.clients].some(({ bufferedAmount }) => bufferedAmount > 0)) await pause(20)
    },
    // Closing the HTTP server does not end connections that have become WebSockets, so these are
    // cut first.
    close() {
      for (const socket of sockets.clients) socket.terminate()
      server.close()
    },
  }
}

/** One session's answers, word after word and step after step. */
class PlayedAnswer {
  /**
   * Shared by all sessions, so that event ids differ between them too.
   */
  static #events = 0
  readonly #sessionID: string
  #step = 0
  /** Of the step. */
  #words = 0

  constructor(sessionID: string) {
    this.#sessionID = sessionID
  }

  /** So many words more, or as many as the step still has. */
  next(wanted: number): object[] {
    // The position is read before it moves on, because the last words of a step also reset it for
    // the next one. At 1,495 words, a wish for 10 yields 5 and ends the step; the other 5 are not
    // carried over.
    const isFirst = this.#words === 0
    const words = Math.min(wanted, wordsPerStep - this.#words)
    this.#words += words
    const isLast = this.#words === wordsPerStep
    const step = this.#step
    if (isLast) {
      this.#step += 1
      this.#words = 0
    }
    // Built from the step as it was before the reset, so the closing events name the same message
    // as the deltas. Session `ses_000003` in its first step gives `msg_000003_00000`.
    const assistantMessageID = `msg_${this.#sessionID.slice(4)}_${String(step).padStart(5, '0')}`
    const event = (type: string, data: object) => {
      const id = `evt_${String(PlayedAnswer.#events++).padStart(26, '0')}`
      return { id, created: Date.now(), type, data: { sessionID: this.#sessionID, assistantMessageID, ...data }, location: { directory } }
    }
    // A step opens before its first delta and closes after its last, and the closing text event
    // repeats the whole text. In between, a call yields a single delta.
    return [
      ...(isFirst ? [event('session.step.started', { agent: 'build', model }), event('session.text.started', { ordinal: 0 })] : []),
      event('session.text.delta', { ordinal: 0, delta: word.repeat(words) }),
      ...(isLast
        ? [
            event('session.text.ended', { ordinal: 0, text: word.repeat(wordsPerStep) }),
            event('session.step.ended', { finish: 'tool-calls', cost: 0.01, tokens: noTokens }),
          ]
        : []),
    ]
  }
}
