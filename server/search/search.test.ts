/*
 * Runs the search room on a test server against a made-up OpenCode. Its sessions, the addresses
 * asked for and a promise that can hold up one session stand in variables that are set anew before
 * each test. Tests change these, announce changes with `tell`, and look at the answers, at the
 * files on disk and at what was read. Some use MessageIndex or `snippetOf` directly.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { MessageHit, MessageIndexStatus } from '../../src/contract/message-search'
import { serveTestRoom, type TestRoom } from '../files/test-room'
import type { OpenCodeEvent } from '../opencode/link/open-code-link'
import type { Services } from '../services'
import { snippetOf } from './find-hits'
import { MessageIndex } from './message-index'
import { searchRoom } from './routes'

const user = (id: string, created: number, text: string) => ({ id, type: 'user', time: { created }, text })
const answer = (id: string, created: number, text: string, thought: string) => {
  return {
    id,
    type: 'assistant',
    time: { created },
    content: [
      { type: 'reasoning', text: thought },
      { type: 'text', text },
    ],
  }
}

/** What a prompt says about a line of a file. */
const remark = (id: string, created: number, text: string) => {
  // The two texts differ on purpose: the index takes the one in the metadata, without the words in
  // front of it.
  return {
    id,
    type: 'synthetic',
    time: { created },
    text: `Comment on app.ts: ${text}`,
    metadata: { morvalenContext: { kind: 'code-comment', text } },
  }
}

type Session = {
  id: string
  location: { directory: string }
  time: { updated: number }
  revert?: { messageID: string }
  messages: object[]
}

let room: TestRoom
let sessions: Session[]
let asked: string[]
/**
 * As long as this is pending, requests for session b hang; null lets them through.
 */
let isHeld: Promise<void> | null
let tell: (type: string, sessionID: string) => void

beforeEach(async () => {
  asked = []
  isHeld = null
  // These make five texts: m1, the thoughts and the answer of m2, m3, and m4, which is empty but
  // carries both remarks.
  sessions = [
    {
      id: 'a',
      location: { directory: '/app' },
      time: { updated: 1 },
      messages: [user('m1', 1, 'Retry the UPLOAD'), answer('m2', 2, 'Uploads retry now', 'upload?')],
    },
    {
      id: 'b',
      location: { directory: '/web' },
      time: { updated: 1 },
      messages: [
        user('m3', 3, 'An upload (.*) button in İzmir for Marta’s „Möwe“'),
        remark('c4', 4, 'Rename total'),
        remark('c5', 4, 'Say why'),
        user('m4', 4, ''),
      ],
    },
  ]
  const listeners: ((event: OpenCodeEvent) => void)[] = []
  tell = (type, sessionID) => listeners.forEach((listener) => listener({ id: '', created: 0, type, data: { sessionID } }))
  const request = async (address: string) => {
    asked.push(address)
    // Without an id the address asks for the list of sessions, with one for that session, and with
    // `/message` behind it for its messages.
    const [, id, below] = /^\/api\/session(?:\/(\w+))?(\/message)?/.exec(address)!
    // Looked up at each request, so a test can set the promise after the room has been opened.
    if (id === 'b') await isHeld
    const session = sessions.find((known) => known.id === id)
    return id && !session ? new Response(null, { status: 404 }) : Response.json({ data: below ? session?.messages : (session ?? sessions) })
  }
  const openCode = { request, onEvent: (listener: never) => listeners.push(listener), onGap() {} } as unknown as Services['openCode']
  const metadata = (id: string) => (id === 'side' ? { morvalen: { kind: 'btw' } } : {})
  room = await serveTestRoom([searchRoom], { openCode, sessions: { metadata } as Services['sessions'] })
})
afterEach(() => room.close())

const search = (query: Record<string, string>) => {
  return room.call<{ hits: MessageHit[]; next: string }>('GET', '/api/morvalen/message-search', query)
}
/**
 * A question mark tells a hit in the thoughts from one in the answer, as both have the same id.
 */
const find = async (query: Record<string, string>) => {
  return (await search(query)).body.hits.map(({ id, role }) => `${id}${role === 'reasoning' ? '?' : ''}`)
}

// The newest come first unless asked otherwise, and then the answer stands before its thoughts.
// Every term has to occur in the same text, in whatever order: the thoughts of m2 lack 'retry' and
// drop out of the second case. '(.*)' is taken literally, and 'rename WHY' matches across the two
// remarks of m4.
test.each([
  [{ q: 'pload' }, ['m3', 'm2', 'm2?', 'm1']],
  [{ q: 'upload RETRY', order: 'asc' }, ['m1', 'm2']],
  [{ q: '(.*)' }, ['m3']],
  [{ q: 'İzmir' }, ['m3']],
  [{ q: `izmir marta's "mowe"` }, ['m3']],
  [{ q: 'upload', session: 'a', reasoning: '0' }, ['m2', 'm1']],
  [{ q: 'upload', directory: '/app', role: 'user' }, ['m1']],
  [{ q: 'rename WHY' }, ['m4']],
  [{ q: 'upload', session: 'gone' }, []],
])('%j finds %j', async (query, found) => expect(await find(query)).toEqual(found))

test('a conversation beside a session, which has its messages once more, is searched only by itself', async () => {
  // The copy shares the messages of session a, so m1 would come twice if it were not left out.
  sessions.push({ ...sessions[0]!, id: 'side' })
  expect(await find({ q: 'retry', role: 'user' })).toEqual(['m1'])
  expect((await search({ q: 'retry', role: 'user', session: 'side' })).body.hits).toMatchObject([{ sessionId: 'side' }])
})

test('pages follow one another without a gap', async () => {
  // The four hits are m3, m2, m2? and m1. The first page ends between the answer and the thoughts
  // of m2, which works because a place also contains the role: 'm2.1.a' is followed by 'm2.0.a'.
  const { next } = (await search({ q: 'upload', limit: '2' })).body
  expect(await find({ q: 'upload', limit: '2', before: next })).toEqual(['m2?', 'm1'])
})

test('a search does not wait for a long history, says that more may come, and reads nothing twice', async () => {
  let release = () => {}
  // The function given to a promise runs at once, so `release` is set before the searches begin.
  isHeld = new Promise((resolve) => (release = resolve))
  // Both start while b is held, and answer with session a alone when their second is over.
  const first = await Promise.all([search({ q: 'upload', role: 'user' }), search({ q: 'upload', role: 'user' })])
  expect(first.map(({ body }) => body)).toMatchObject(Array(2).fill({ hits: [{ id: 'm1' }], isReading: true }))
  release()
  const { body } = await search({ q: 'upload', role: 'user' })
  // An undefined `isReading` does not get into the JSON, so the key itself is missing.
  expect([body.hits.map(({ id }) => id), 'isReading' in body]).toEqual([['m3', 'm1'], false])
  // One reading for each session, though three searches asked.
  expect(asked.filter((address) => address.includes('/message'))).toHaveLength(2)
})

test('new messages are found; reverted and deleted ones are not, and leave nothing on disk', async () => {
  await find({ q: 'upload' })
  // The time of the session stays the same; only the event announces the message.
  sessions[0]!.messages.push(user('m4', 4, 'upload again'))
  tell('session.inbox.delivered', 'a')
  expect(await find({ q: 'again' })).toEqual(['m4'])

  // The revert takes m2 itself away and all behind it, m4 included, which leaves m1.
  sessions[0]!.revert = { messageID: 'm2' }
  sessions.pop()
  tell('session.revert.staged', 'a')
  tell('session.deleted', 'b')
  expect(await find({ q: 'upload' })).toEqual(['m1'])
  expect(readdirSync(join(room.disk, 'data', 'message-search'))).toHaveLength(1)
})

test('after a restart only the sessions that changed are read again', async () => {
  await find({ q: 'upload' })
  sessions[1]!.time.updated = 2
  asked = []
  // A second index on the same disk stands for the restarted server.
  await new MessageIndex(room.services).refreshAll()
  // The fourth piece of '/api/session/b/message', counting the empty one before the first slash,
  // is the id.
  expect(asked.filter((address) => address.includes('/message')).map((address) => address.split('/')[3])).toEqual(['b'])
})

test('memory lets go of the texts once nobody searches, and the next search reads them from disk, without deleted sessions', async () => {
  // Only these two are replaced, so reading and writing files goes on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  try {
    const index = new MessageIndex(room.services)
    await index.refreshAll()
    expect(index.sessions.size).toBe(2)
    vi.advanceTimersByTime(10 * 60_000)
    expect(index.sessions.size).toBe(0)
    // No event tells of this; the index has to notice it from the list of sessions.
    sessions.pop()
    asked = []
    await index.refreshAll()
    expect([...index.sessions.keys()]).toEqual(['a'])
    // No messages were asked for, so the texts of a came from the disk.
    expect(asked.filter((address) => address.includes('/message'))).toEqual([])
    expect(readdirSync(join(room.disk, 'data', 'message-search'))).toHaveLength(1)
  } finally {
    vi.useRealTimers()
  }
})

test('the index tells what it holds and how far it is, is built anew, and deleted while searching is off', async () => {
  const ask = async (method: string) => (await room.call<MessageIndexStatus>(method, '/api/morvalen/message-search/index')).body
  let release = () => {}
  isHeld = new Promise((resolve) => (release = resolve))
  // Session b is held, so the call returns after a second with one of two sessions done.
  expect(await ask('GET')).toMatchObject({ state: 'on', index: { backfill: { state: 'running', done: 1, total: 2 } } })
  release()
  const whole = { state: 'on', index: { sessions: 2, messages: 5, backfill: { state: 'done', done: 2, total: 2 } } }
  // The reading ends some time after the release, hence the repeated asking.
  await expect.poll(() => ask('GET')).toMatchObject(whole)

  asked = []
  expect(await ask('POST')).toMatchObject(whole)
  expect(asked.filter((address) => address.includes('/message'))).toHaveLength(2)
  await room.services.settings.change({ messageSearchEnabled: false })
  // Switching off deletes nothing by itself: the size is still above 0, until the POST below
  // clears it.
  expect(await ask('GET')).toEqual({ state: 'off', sizeBytes: expect.toSatisfy((size: number) => size > 0) })
  expect(await ask('POST')).toEqual({ state: 'off', sizeBytes: 0 })
})

test('a query that is too short, and a search that is off, say so', async () => {
  expect((await search({ q: ' 😀 ' })).body).toEqual({ status: 'query-too-short' })
  await room.services.settings.change({ messageSearchEnabled: false })
  expect((await search({ q: 'upload' })).status).toBe(503)
})

test('a snippet is one line around the first match, and no text can forge a mark', () => {
  // The line break, the forged mark and the space become one space. 'Upload' then begins at 64,
  // after 60 units of emoji, so the cut at 64 - 40 = 24 leaves 36 units, which are 18 emoji.
  const snippet = snippetOf(`${'😀'.repeat(30)}\n\u0002 An Upload\n\nloads`, ['load', 'upload'])
  expect(snippet).toBe(`…${'😀'.repeat(18)} An \u0002Upload\u0003 \u0002load\u0003s`)
  // The ten sentences take 240 characters and have both words apart. Beginning at the first match,
  // the 180 characters shown would end before the place where the words stand together.
  const apart = 'An upload has no limit. '.repeat(10)
  expect(snippetOf(`${apart}Mind the upload limit.`, ['upload', 'limit'])).toContain('Mind the \u0002upload\u0003 \u0002limit\u0003.')
})
