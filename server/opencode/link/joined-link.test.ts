/*
 * Runs a JoinedLink against two fake OpenCode servers, one in the role of this machine's own and
 * one for the space s-1, and checks which of them each call, list and event reaches. Before each
 * test both servers get their answers and the space is added while it still stands still; tests
 * that need it running await runSpace first. Order matters throughout, because the joined link
 * learns who owns a session from listings, events and answers to creations.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Environment } from '../../environment'
import { instructionsPath, sessionImportPath } from '../experimental-calls'
import { eventually, TestOpenCode } from '../test-opencode'
import { JoinedLink } from './joined-link'
import { createOpenCodeLink, type OpenCodeConnection } from './link'

const log = { info: () => {}, warn: () => {} }
/**
 * Whatever stands in more replaces the defaults, as the title 5 does below.
 */
const session = (id: string, directory: string, more: object = {}) => ({ id, title: id, location: { directory }, ...more })
const places = { own: '/home/ada', space: '/spaces/s-1/src' }

let own: TestOpenCode
let inSpace: TestOpenCode
let links: OpenCodeConnection[]
let joined: JoinedLink

/**
 * Each link is also kept in links, so that afterEach can close it.
 */
const connect = (openCode: TestOpenCode) => {
  const environment = {
    openCodeUrl: openCode.address,
    openCodeCredentials: { user: 'opencode', password: openCode.password },
  } as Environment
  links.push(createOpenCodeLink({ environment, log }))
  return links.at(-1)!
}

beforeEach(async () => {
  links = []
  own = await new TestOpenCode().start()
  inSpace = await new TestOpenCode().start()
  own.answer('GET /api/session', { data: [session('a', places.own)], cursor: {} })
  own.answer('GET /api/session/active', { data: { a: { type: 'running' } } })
  // Only b may come through. The folder of forged lies outside the space, the title of odd is no
  // string, and that of endless exceeds the 10,000 characters allowed.
  inSpace.answer('GET /api/session', {
    data: [
      session('b', places.space),
      session('forged', '/etc'),
      session('odd', places.space, { title: 5 }),
      session('endless', places.space, { title: 'a'.repeat(1e6) }),
    ],
    cursor: {},
  })
  // The space also claims that a is running, which must not count, as a isn't its session.
  inSpace.answer('GET /api/session/active', { data: { b: { type: 'running' }, a: { type: 'running' } } })
  joined = new JoinedLink(connect(own), log)
  await joined.waitUntilReady(5_000)
  joined.addSpace('s-1')
})
afterEach(async () => {
  await Promise.all(links.map((link) => link.close()))
  await Promise.all([own.stop(), inSpace.stop()])
})

/**
 * The gap for s-1 is told only after its sessions have been listed and claimed. Without this wait,
 * a call for b could still go to the own OpenCode.
 */
async function runSpace() {
  const gaps = vi.fn()
  joined.onGap(gaps)
  joined.connectSpace('s-1', connect(inSpace))
  await eventually(() => gaps.mock.calls).toEqual([['s-1']])
  return gaps
}

const post = (path: string, body: object, directory?: string) =>
  joined.request(path, { method: 'POST', body: JSON.stringify(body), directory })
/**
 * Makes a comparable value of either outcome. A call that succeeds gives words that no expected
 * refusal matches.
 */
const refusal = (call: Promise<unknown>) =>
  call.then(
    () => 'carried out',
    (error: { fields: { code?: string }; status: number }) => error.fields.code ?? error.status,
  )

test('nothing that is meant for a space is ever done by the OpenCode of this machine', async () => {
  // The folder is named in turn by option, by query and in three shapes of body. Where places.own
  // is passed as well, the folder in the body must win.
  const anywhere = (directory: string) => [
    joined.request('/api/agent', { directory }),
    joined.request(`/api/agent?location[directory]=${directory}`),
    post('/api/session', { location: { directory } }, places.own),
    post('/api/session/import', { info: { location: { directory } } }, places.own),
    post('/api/session/a/move', { directory }),
  ]
  // Four of the five calls fail with the space's code. The move fails earlier with a bare 409,
  // since a has no space and the target has one.
  const refusals = async (directory: string) => new Set(await Promise.all(anywhere(directory).map(refusal)))
  expect(await refusals('/spaces/s-1')).toEqual(new Set(['space_not_running', 409]))
  expect(await refusals('/spaces/s-2/src')).toEqual(new Set(['space_not_found', 409]))
  expect(own.seen).toEqual([])
})

test('a call goes to the OpenCode that has its session, or else works for its folder', async () => {
  await runSpace()
  own.answer('POST /api/session/a/prompt', {})
  inSpace.answer('POST /api/session/b/prompt', {})
  inSpace.answer('POST /api/session', { data: session('new', places.space) })
  inSpace.answer('POST /api/session/new/prompt', {})
  for (const id of ['a', 'b']) expect((await post(`/api/session/${id}/prompt`, {})).ok).toBe(true)
  // The id of b stands behind /api/experimental here, so the path must be settled before its
  // session can be read.
  inSpace.answer('PUT /api/experimental/session/b/instructions/entries/x', {})
  expect((await joined.request(instructionsPath('b', 'x'), { method: 'PUT', body: '{}' })).ok).toBe(true)
  inSpace.answer(`POST ${sessionImportPath}`, { data: session('imported', places.space) })
  expect((await post(sessionImportPath, { info: session('imported', places.space) })).ok).toBe(true)
  // The record in the answer is enough to claim the new session for s-1, so the prompt that
  // follows needs no event first.
  await post('/api/session', { location: { directory: places.space } }, places.own)
  expect((await post('/api/session/new/prompt', {})).ok).toBe(true)
  expect([joined.spaceOf('a'), joined.spaceOf('b')]).toEqual([null, 's-1'])
  // This body doesn't contain the word spaces, so its folder isn't even read. No folder means no
  // space, which differs from s-1.
  expect(await refusal(post('/api/session/b/move', { directory: places.own }))).toBe(409)
})

test('lists hold the sessions of all, also of a space that has stopped', async () => {
  await runSpace()
  const list = async (query = '') => (await joined.request(`/api/session?limit=9${query}`)).json()
  const whole = { data: [{ id: 'a' }, { id: 'b' }], spaces: [{ id: 's-1', directory: '/spaces/s-1', state: 'complete' }] }
  expect(await list()).toMatchObject(whole)
  // A call with a cursor gets the own page alone, or else the space's sessions would come again
  // with each page.
  expect((await list('&cursor=next')).data).toHaveLength(1)
  const active = async () => Object.keys((await (await joined.request('/api/session/active')).json()).data)
  expect(await active()).toEqual(['a', 'b'])
  joined.disconnectSpace('s-1')
  expect(await list()).toMatchObject(whole)
  expect(await active()).toEqual(['a'])
  // The owner of b is remembered after the stop, so the call is refused instead of going to the
  // own OpenCode.
  expect(await refusal(post('/api/session/b/prompt', {}))).toBe('space_not_running')
  expect(await (await joined.request('/api/session?directory=/spaces/s-1')).json()).toMatchObject({ data: [{ id: 'b' }] })
  expect(await (await joined.request('/api/session/b')).json()).toMatchObject({ data: { id: 'b' } })
  joined.removeSpace('s-1')
  expect((await list()).data).toHaveLength(1)
  // A removed space gives an empty list here, not an error.
  expect(await (await joined.request('/api/session?directory=/spaces/s-1')).json()).toMatchObject({ data: [] })
})

test('a space gets no session that OpenCode on this machine has told of', async () => {
  inSpace.answer('GET /api/session', { data: [session('a', places.space)], cursor: {} })
  // This listing marks a as the own OpenCode's before the space connects, so the space's later
  // claim to it fails despite a fitting folder.
  await joined.request('/api/session')
  await runSpace()
  own.answer('POST /api/session/a/prompt', {})
  expect((await post('/api/session/a/prompt', {})).ok).toBe(true)
  expect(await joined.listSpaceSessions('s-1')).toEqual([])
})

test('a space tells of its own sessions and folders, and of no others', async () => {
  const gaps = await runSpace()
  const heard: unknown[] = []
  joined.onEvent(({ type, data }) => heard.push([type, data.sessionID]))
  const tell = (type: string, sessionID?: string, directory?: string, data: object = {}) => {
    inSpace.write(`data: ${JSON.stringify({ type, ...(directory && { location: { directory } }), data: { sessionID, ...data } })}\n\n`)
  }
  // Gives c an owner, so that s-1 can't claim it by an event without a folder.
  joined.addSpace('s-2', [session('c', '/spaces/s-2')] as never)
  tell('session.deleted', 'c')
  tell('session.created', 'd', '/spaces/s-1', { location: { directory: '/etc' } })
  tell('session.idle', 'b', '/home/ada')
  tell('server.connected')
  tell('morvalen:notification', 'b')
  // The one event that may pass comes last: once it is heard, those before it must have been
  // dropped.
  tell('session.idle', 'b', '/spaces/s-1')
  await eventually(() => heard).toEqual([['session.idle', 'b']])

  inSpace.breakStreams()
  await eventually(() => gaps.mock.calls).toEqual([['s-1'], ['s-1']])
  own.breakStreams()
  await eventually(() => gaps.mock.calls.at(-1)).toEqual([null])
})

test('work and questions that end with their space are told to have ended', async () => {
  await runSpace()
  const heard: unknown[] = []
  joined.onEvent(({ type, data }) => heard.push([type, data.sessionID, data.requestID ?? data.id]))
  const tell = (type: string, data: object) => {
    inSpace.write(`data: ${JSON.stringify({ type, location: { directory: '/spaces/s-1' }, data })}\n\n`)
  }
  tell('session.execution.started', { sessionID: 'b' })
  tell('session.execution.started', { sessionID: 'done' })
  tell('session.execution.succeeded', { sessionID: 'done' })
  for (const id of ['answered', 'open']) tell('permission.asked', { sessionID: 'b', id })
  tell('permission.replied', { sessionID: 'b', requestID: 'answered' })
  tell('form.created', { form: { id: 'form', sessionID: 'b' } })
  // All seven must have arrived first, because disconnectSpace stops listening to the space.
  await eventually(() => heard.length).toBe(7)
  joined.disconnectSpace('s-1')
  // Questions are taken back before work is ended. The answered one and the session done are
  // missing, as both had been settled.
  expect(heard.slice(7)).toEqual([
    ['permission.replied', 'b', 'open'],
    ['form.cancelled', 'b', 'form'],
    ['session.execution.interrupted', 'b', undefined],
  ])
  expect(await joined.listSpaceSessions('s-1')).toMatchObject([{ id: 'b', outcome: 'interrupted' }])
})
