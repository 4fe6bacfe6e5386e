/*
 * Runs the session routes, the session book and the activity view together against a temporary
 * folder and a hand-made OpenCode, with no network. openServer wires them up; a test then posts
 * through call, feeds events through tell, or edits answers to change what OpenCode replies.
 * Results are read from HTTP answers, the book, the activity view or the published payloads.
 * Events give no promise to await, so tests poll where an effect may come later. A second
 * openServer in one test reads the same folder and so plays a restart. Metadata merging and
 * forking are also tested directly, as plain functions.
 */
import type { SessionInfo } from '@opencode/client'
import { Hono } from 'hono'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { MorvalenMetadata } from '../../src/contract/sessions'
import type { HttpFailure } from '../http/failure'
import type { OpenCodeEvent } from '../opencode/link/open-code-link'
import type { MessageStream } from '../opencode/stream/message-stream'
import type { AllServices, Services } from '../services'
import { metadataOfFork } from './fork-metadata'
import { mergeMetadata } from './merge-metadata'
import { sessionsRoom } from './routes'
import { SessionActivityView } from './session-activity'
import { openSessionBook } from './session-book'

/**
 * Shared by the tests and not reset between them, so calls from earlier tests add up here.
 */
const log = { info: vi.fn(), warn: vi.fn() }
let folder: string

beforeEach(async () => {
  // The random suffix gives each test a folder of its own, while servers opened within one test
  // share it.
  folder = await mkdtemp(join(tmpdir(), 'sessions-'))
})

afterEach(async () => {
  // Nothing closes the books, so a late write may still hold the folder: the retries cover that,
  // and force accepts a folder that is already gone.
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
})

/** The room beside an OpenCode that knows the sessions "a" and "b". */
async function openServer() {
  // Filled while the parts below subscribe. The functions returned for unsubscribing do nothing,
  // so a listener stays as long as its server.
  const eventListeners: ((event: OpenCodeEvent) => void)[] = []
  const gapListeners: (() => void)[] = []
  // The directory follows from the id, "a" lying in "/a"; expectations on published directories
  // build on that.
  const sessions = ['a', 'b'].map((id) => ({ id, location: { directory: `/${id}` }, time: { created: 1 } }) as SessionInfo)
  // Looked up at the time of each request, so a test may add, replace or delete an entry midway
  // and the next request sees it.
  const answers: Record<string, unknown> = Object.fromEntries(sessions.map((session) => [`/api/session/${session.id}`, session]))
  answers['/api/session/active'] = {}
  const openCode: Services['openCode'] = {
    async request(path) {
      // A path without an entry answers 404. That is what makes "nobody" an unknown session and a
      // missing message a deleted one.
      return path in answers ? Response.json({ data: answers[path] }) : new Response(null, { status: 404 })
    },
    state: () => ({ running: true, ready: true, version: null, lastError: null, port: null }),
    spaceOf: () => null,
    endAgent() {},
    waitUntilReady: async () => true,
    onEvent(listener) {
      eventListeners.push(listener)
      return () => {}
    },
    onGap(listener) {
      gapListeners.push(() => listener(null))
      return () => {}
    },
  }
  const published: { type: string; properties: Record<string, unknown>; directory?: string }[] = []
  // The directory is put beside the payload's own fields, so that one comparison covers both.
  const stream = { publish: (payload: (typeof published)[number], directory?: string) => void published.push({ ...payload, directory }) }
  const book = await openSessionBook(folder, stream, log)
  // Routes throw their refusals; this turns them into responses, so that tests can compare 400,
  // 404 and 409 as statuses.
  const http = new Hono().onError((error) => (error as HttpFailure).toResponse())
  const activity = new SessionActivityView(openCode, { list: () => [] }, log)
  const notices = { publish: () => {} }
  const environment = { dataDirectory: folder }
  // The cast hides that just these services exist. A route that reaches for another one gets
  // undefined.
  sessionsRoom({ http, socket: () => {} }, {
    openCode,
    activity,
    stream,
    log,
    sessions: book,
    environment,
    notices,
    spaces: { isDeleted: () => false },
  } as unknown as AllServices)

  const call = async (path: string, body?: string | object) => {
    // A string is sent as it stands. The prototype cases need this: in an object literal,
    // __proto__ would set the prototype and JSON.stringify would leave it out.
    const text = typeof body === 'string' ? body : JSON.stringify(body)
    const response = await http.request(path, body === undefined ? {} : { method: 'POST', body: text })
    // A 204 has no body, and json() would reject on it.
    return { status: response.status, answer: response.status === 204 ? null : await response.json() }
  }
  const tell = (type: string, data: Record<string, unknown>, id = 'evt') => {
    // Listeners are called synchronously, but the work they start may outlast this call.
    for (const listener of eventListeners) listener({ id, created: 1, type, data })
  }
  return { activity, book, call, answers, published, tell, breakLink: () => gapListeners.forEach((listener) => listener()) }
}

// Null removes a key, and an object left empty goes with it: removing c empties b, then a, which
// leaves { d: 1 }. Lists are replaced whole. A zero is a value, so e survives and keeps c alive.
test.each([
  ['objects key by key', { a: { b: 1, c: 2 }, d: [1] }, { a: { b: 3 }, d: [2] }, { a: { b: 3, c: 2 }, d: [2] }],
  ['null, with the object it empties', { a: { b: { c: 1 } }, d: 1 }, { a: { b: { c: null } } }, { d: 1 }],
  ['nulls and empty objects that were never there', {}, { a: null, b: {}, c: { d: null, e: 0 } }, { c: { e: 0 } }],
  ['an object over a text and a text over an object', { a: 'x', b: { c: 1 } }, { a: { c: 1 }, b: 'x' }, { a: { c: 1 }, b: 'x' }],
])('metadata merges %s', (_name, stored, patch, expected) => {
  expect(mergeMetadata(stored, patch)).toEqual(expected)
})

test('keeps metadata over a restart, tells the windows, and puts it into session records', async () => {
  const server = await openServer()
  // Sent together, but they must take effect in this order and each on the result of the one
  // before. If the null came before the true, pinned would remain; if they overwrote each other,
  // kind could be lost.
  const patches = [{ morvalen: { pinned: true } }, { morvalen: { kind: 'review' } }, { morvalen: { pinned: null } }]
  await Promise.all(patches.map((patch) => server.call('/api/morvalen/sessions/a/metadata', { patch })))
  const metadata = { morvalen: { kind: 'review' } }
  // The last notice carries the merged metadata, not the patch that caused it.
  expect(server.published.at(-1)).toEqual({
    type: 'morvalen:session-metadata',
    properties: { sessionID: 'a', metadata },
    directory: '/a',
  })
  // This book knows just what the first server wrote to the folder.
  const { book } = await openServer()
  expect(book.complete({ id: 'a' })).toMatchObject({ id: 'a', metadata })
  expect(book.complete({ id: 'b' })).toMatchObject({ id: 'b', metadata: {} })
  expect(book.knownDirectories()).toEqual(['/a'])
})

// The forbidden keys sit one level down and inside a list, so checking the top level of a patch is
// not enough.
test.each([
  ['an unknown session', 'nobody', '{"patch":{"a":1}}', 404],
  ['a key that reaches the prototype', 'a', '{"patch":{"a":{"__proto__":{"b":1}}}}', 400],
  ['such a key in a list', 'a', '{"patch":{"a":[{"constructor":1}]}}', 400],
  ['a patch that is no object', 'a', '{"patch":[1]}', 400],
])('refuses metadata with %s', async (_name, id, body, status) => {
  const { book, call } = await openServer()
  expect(await call(`/api/morvalen/sessions/${id}/metadata`, body)).toMatchObject({ status, answer: { error: expect.any(String) } })
  // A refusal must leave nothing stored, and asking for the metadata of an unknown session gives
  // an empty object.
  expect(book.metadata(id)).toEqual({})
})

test('archives what exists, keeps the first time, and restores', async () => {
  const { book, call, published } = await openServer()
  const archive = (ids: string[], archivedAt: number) => call('/api/morvalen/sessions/archive', { directory: '/a', ids, archivedAt })
  expect((await archive(['a'], 10)).answer).toEqual({ archived: [{ id: 'a', archivedAt: 10 }], failedIds: [] })
  // One unknown id does not fail the others. "a" keeps 10 although 20 is sent, and "b", sent
  // twice, is listed once.
  expect((await archive(['a', 'nobody', 'b', 'b'], 20)).answer).toEqual({
    archived: [
      { id: 'a', archivedAt: 10 },
      { id: 'b', archivedAt: 20 },
    ],
    failedIds: ['nobody'],
  })
  expect(book.complete({ id: 'a', time: { created: 1 } })).toMatchObject({ time: { created: 1, archived: 10 } })

  // Emptied in place, because the server's stream keeps pushing into this same array.
  published.length = 0
  const { answer } = await call('/api/morvalen/sessions/unarchive', { ids: ['a', 'nobody'] })
  expect(answer).toEqual({
    restored: [{ id: 'a', location: { directory: '/a' }, time: { created: 1 }, metadata: {} }],
    failedIds: ['nobody'],
  })
  // The length is compared too, so "nobody" causes no notice. The title is an empty text because
  // the session has none.
  expect(published).toMatchObject([
    { type: 'session.created', properties: { info: { id: 'a', title: '', directory: '/a' } }, directory: '/a' },
    { type: 'morvalen:session-status', properties: { sessionID: 'a', status: 'idle' }, directory: '/a' },
  ])
  expect([book.archivedAt('a'), book.archivedAt('b')]).toEqual([null, 20])
})

test('what is archived in a terminal is archived here, too, and comes back', async () => {
  const { book, tell, published } = await openServer()
  // Taken before the event. The event's own created is 1, so a time at or after this one cannot
  // have come from there.
  const before = Date.now()
  tell('session.archived', { sessionID: 'a' })
  await vi.waitFor(() => expect(book.archivedAt('a')).toBeGreaterThanOrEqual(before))
  tell('session.unarchived', { sessionID: 'a' })
  // Once this notice is out, the book must already have let go of the archive time: the next line
  // checks it without waiting.
  await vi.waitFor(() => expect(published).toContainEqual(expect.objectContaining({ type: 'session.created', directory: '/a' })))
  expect(book.archivedAt('a')).toBeNull()
})

test('of two sessions that make room for each other at the same time one stays', async () => {
  const { book, call } = await openServer()
  // Archives one session on the condition that the other one stays.
  const keep = (keptId: string, other: string) =>
    call('/api/morvalen/sessions/archive', { directory: '/a', ids: [other], archivedAt: 10, keptId })
  // The two requests contradict each other. Whichever is carried out second finds the session it
  // wants to keep archived, and is refused with 409; sorting the statuses leaves open which one
  // that is.
  const answers = await Promise.all([keep('a', 'b'), keep('b', 'a')])
  expect(answers.map(({ status }) => status).sort()).toEqual([200, 409])
  expect(answers.find(({ status }) => status === 409)!.answer).toMatchObject({ code: 'CHANGED' })
  expect([book.archivedAt('a'), book.archivedAt('b')].filter((time) => time === null)).toHaveLength(1)
})

test('what is known of the sessions comes back from its copy when the files hold something else', async () => {
  const { book } = await openServer()
  book.noteDirectory('a', '/harbor')
  await book.archive(['a'], 10)
  const files = ['sessions.json', 'session-directories.json'].map((name) => join(folder, name))
  // noteDirectory gives nothing to wait for. Without this wait, its write could still land on top
  // of the odd content below.
  await vi.waitFor(async () => expect(await readFile(`${files[1]}.copy`, 'utf8')).toContain('/harbor'))
  // Valid JSON of the wrong shape, so parsing succeeds and the check of the values has to turn it
  // down.
  for (const file of files) await writeFile(file, '{"a":["odd"]}')
  // One silenced warning for each of the two files; a third would reach the console.
  vi.spyOn(console, 'warn')
    .mockImplementationOnce(() => {})
    .mockImplementationOnce(() => {})
  const again = await openSessionBook(folder, { publish: () => {} } as unknown as MessageStream, log)
  expect([again.archivedAt('a'), again.knownDirectories()]).toEqual([10, ['/harbor']])
})

test('a session keeps what its messages are about, until they are taken back', async () => {
  const { book, tell } = await openServer()
  const context = { provider: 'gitlab', instance: 'https://gitlab.com', accountId: '7', owner: 'harbor', repo: 'quay' }
  const url = 'https://gitlab.com/harbor/quay/-/merge_requests/12'
  const pull = {
    kind: 'change-request',
    provider: 'gitlab',
    number: 12,
    title: 'Lamps',
    url,
    reference: { kind: 'pull', number: 12, title: 'Lamps', url, context },
  }
  const issue = { kind: 'linear-issue', identifier: 'ENG-3', title: 'Gulls', url: 'https://linear.app/harbor/issue/ENG-3' }
  // A message enters the inbox and then leaves it as delivered or cancelled. Both events carry the
  // same inboxID, which later shows up as the messageID of the link.
  const send = (inboxID: string, morvalenContext: object, end = 'delivered') => {
    tell('session.inbox.enqueued', {
      sessionID: 'a',
      inboxID,
      item: { type: 'synthetic', payload: { text: '', metadata: { morvalenContext } } },
    })
    tell(`session.inbox.${end}`, { sessionID: 'a', inboxID })
  }
  const labels = () =>
    Object.values((book.metadata('a') as { morvalen?: MorvalenMetadata }).morvalen?.linkedWork ?? {}).map(({ label, messageID }) => [
      label,
      messageID,
    ])
  tell('session.created', { sessionID: 'a' })
  send('msg_1', pull)
  // What was linked before this step is expected with isBeginning, what comes after it without.
  tell('session.step.started', { sessionID: 'a' })
  send('msg_2', { kind: 'chat-quote', quote: 'Not an issue', text: '' })
  // This one skips the inbox. Its event id evt_3 turns up as msg_3 in the labels.
  tell('session.synthetic', { sessionID: 'a', text: '', metadata: { morvalenContext: issue } }, 'evt_3')
  send('msg_4', { ...issue, url: 'https://linear.app/harbor/issue/ENG-4' }, 'cancelled')
  send('msg_4', pull)
  // Five messages leave two links: the quote is no work, ENG-4 was cancelled, and the second pull
  // has the url of the first, whose msg_1 stays.
  await vi.waitFor(() =>
    expect(labels()).toEqual([
      ['!12', 'msg_1'],
      ['ENG-3', 'msg_3'],
    ]),
  )
  // Links are keyed by url, so the same work is held once. The fields of the context are spread
  // into item.
  expect(book.metadata('a')).toMatchObject({
    morvalen: { linkedWork: { [url]: { kind: 'pull', title: 'Lamps', item: { ...context, kind: 'pull', number: 12 } } } },
  })
  const { linkedWork } = (book.metadata('a') as { morvalen: MorvalenMetadata }).morvalen
  expect(Object.values(linkedWork!).map(({ isBeginning }) => isBeginning)).toEqual([true, undefined])
  const lamp = {
    kind: 'guest-issue',
    id: '7',
    providerId: 'tides',
    title: 'Lamp',
    url: 'https://lamps.example/7',
    reference: { kind: 'guest', data: { height: 3 } },
  }
  // For this kind, providerId becomes extensionId, and the data of the reference is taken over.
  send('msg_4', lamp)
  await vi.waitFor(() =>
    expect(book.metadata('a')).toMatchObject({ morvalen: { linkedWork: { [lamp.url]: { extensionId: 'tides', data: { height: 3 } } } } }),
  )

  // Sent once more as soon as it was taken back.
  tell('session.revert.committed', { sessionID: 'a', to: 'msg_3' })
  // The revert takes msg_3 itself and the later msg_4, but must spare msg_5. The old link has to
  // go first, or ENG-3 would stay with msg_3 as the pull stayed with msg_1.
  send('msg_5', issue)
  await vi.waitFor(() =>
    expect(labels()).toEqual([
      ['!12', 'msg_1'],
      ['ENG-3', 'msg_5'],
    ]),
  )
  tell('session.revert.committed', { sessionID: 'a', to: 'msg_1' })
  // With msg_1 gone the session is back at its beginning, so the pull gets isBeginning again under
  // its new message.
  send('msg_6', pull)
  await vi.waitFor(() => expect(labels()).toEqual([['!12', 'msg_6']]))
  expect(book.metadata('a')).toMatchObject({ morvalen: { linkedWork: { [url]: { isBeginning: true } } } })
  tell('session.revert.committed', { sessionID: 'a', to: 'msg_6' })
  await vi.waitFor(() => expect(labels()).toEqual([]))
})

test('pins go with the messages that were taken back, whatever their ids are', async () => {
  const { answers, book, tell } = await openServer()
  const pins = ['msg_1', 'msg_3', 'msg_5'].map((id) => ({ id, createdAt: 1, role: 'user' }))
  await book.patchMetadata('a', { morvalen: { pinned: true, context_obligatory_messages: pins } })
  // Just this message can still be found. Of the three pins it alone stays, although its number is
  // higher than that of msg_3 and msg_1 is lower: what counts is whether the message exists, not
  // how ids compare.
  answers['/api/session/a/message/msg_5'] = { id: 'msg_5' }
  tell('session.revert.committed', { sessionID: 'a', to: 'msg_3' })
  await vi.waitFor(() => expect(book.metadata('a')).toEqual({ morvalen: { pinned: true, context_obligatory_messages: [pins[2]] } }))
  // Now the last pin goes too, and the emptied list disappears as a key while pinned stays.
  delete answers['/api/session/a/message/msg_5']
  tell('session.revert.committed', { sessionID: 'a', to: 'msg_1' })
  await vi.waitFor(() => expect(book.metadata('a')).toEqual({ morvalen: { pinned: true } }))
})

test('a fork takes over what was noted of the last turn only when it holds that turn', () => {
  // Both notes belong to msg_4. A fork through msg_4 holds that turn and keeps them; one before
  // msg_3 ends earlier and drops them, but not pinned, which belongs to no turn.
  const made = { forMessageID: 'msg_4', generatedAt: 1 }
  const notes = { assist: { recap: 'Lit', suggestion: 'And the others?', ...made }, verdict: { done: true, review: true, ...made } }
  const metadata = { morvalen: { ...notes, pinned: true } }
  expect(metadataOfFork(metadata, { type: 'through', messageID: 'msg_4' })).toEqual(metadata)
  expect(metadataOfFork(metadata, { type: 'before', messageID: 'msg_3' })).toEqual({ morvalen: { pinned: true } })
})

test('follows which sessions are at work and what they ask', async () => {
  const { call, tell } = await openServer()
  const permission = { id: 'p', sessionID: 'a', action: 'edit', resources: [] }
  const form = { id: 'f', sessionID: 'b', title: 'Which?', fields: [] }
  expect((await call('/api/sessions/status')).answer).toMatchObject({ sessions: {}, pending: {} })
  tell('session.execution.started', { sessionID: 'a' })
  tell('permission.asked', permission)
  tell('form.created', { form })
  // No start was told for "b"; a scheduled retry is enough to give it a status.
  tell('session.retry.scheduled', { sessionID: 'b' })
  expect((await call('/api/sessions/status')).answer).toMatchObject({
    sessions: { a: { status: 'busy' }, b: { status: 'retry' } },
    pending: { a: { permissions: [permission], forms: [], pages: [] }, b: { permissions: [], forms: [form], pages: [] } },
  })
  // The reply names its question as requestID, the cancelled form as id; both have to find what
  // was asked above.
  tell('permission.replied', { sessionID: 'a', requestID: 'p', reply: 'once' })
  tell('form.cancelled', { sessionID: 'b', id: 'f' })
  tell('session.execution.succeeded', { sessionID: 'a' })
  expect((await call('/api/sessions/status')).answer).toMatchObject({ sessions: { a: { status: 'idle' } }, pending: {} })

  // A run that was interrupted takes its question along without a word.
  tell('permission.asked', permission)
  // No permission.replied follows, so the end of the run itself has to clear the question.
  tell('session.execution.interrupted', { sessionID: 'a' })
  await vi.waitFor(async () => expect((await call('/api/sessions/status')).answer.pending).toEqual({}))
})

test('a session works or waits as long as any of its sub-agents does', async () => {
  const { activity, answers, tell } = await openServer()
  answers['/api/session/child'] = { id: 'child', parentID: 'a', location: { directory: '/a' } }
  // The chain runs from grandchild over child to "a" by parentID, so a look at direct children
  // alone would miss it.
  answers['/api/session/grandchild'] = { id: 'grandchild', parentID: 'child', location: { directory: '/a' } }
  const states = () => Promise.all(['a', 'b'].map((id) => activity.stateOf(id)))
  expect(await states()).toEqual(['resting', 'resting'])
  // No event announces this change; stateOf has to ask OpenCode again to see it.
  answers['/api/session/active'] = { grandchild: {} }
  expect(await states()).toEqual(['working', 'resting'])
  // The grandchild is still active, so waiting takes precedence over working.
  tell('permission.asked', { id: 'p', sessionID: 'grandchild', action: 'edit', resources: [] })
  expect(await states()).toEqual(['waiting', 'resting'])
})

test('asks for what it may have missed before its start and in a gap', async () => {
  const { call, answers, tell, breakLink } = await openServer()
  const permission = { id: 'p', sessionID: 'a', action: 'edit', resources: [] }
  // Set before the first status request and without an event, so the answer must come from asking
  // OpenCode.
  answers['/api/session/active'] = { a: { type: 'running' } }
  answers['/api/session/a/permission'] = [permission]
  expect((await call('/api/sessions/status')).answer).toMatchObject({
    sessions: { a: { status: 'busy' } },
    pending: { a: { permissions: [permission] } },
  })

  answers['/api/session/active'] = { b: { type: 'running' } }
  answers['/api/session/a/permission'] = []
  // Starts a new round of questions, whose answer will still call "b" running. The event that
  // follows is newer and must win, so "b" ends up idle; "a" does too, being absent from the new
  // list.
  breakLink()
  // Newer than the answer that is on its way.
  tell('session.execution.succeeded', { sessionID: 'b' })
  expect((await call('/api/sessions/status')).answer).toMatchObject({
    sessions: { a: { status: 'idle' }, b: { status: 'idle' } },
    pending: {},
  })
})

test('a deleted session leaves its folder, also when no window is open', async () => {
  const server = await openServer()
  const foldersMap = { '/a': [{ id: 'f', name: 'Bread', sessionIds: ['a', 'b'], createdAt: 1, parentId: null }] }
  await server.call('/api/session-folders', { version: 1, foldersMap, updatedAt: 1 })
  server.tell('session.deleted', { sessionID: 'a' })
  // Opens a new server for each look, so the folders come from disk and not from the memory of the
  // first server.
  const read = async () => (await (await openServer()).call('/api/session-folders')).answer.foldersMap
  // The event gives nothing to await, hence the polling. The folder itself stays, with "b" in it.
  await expect.poll(read).toMatchObject({ '/a': [{ name: 'Bread', sessionIds: ['b'] }] })
})
