/*
 * Runs the client's session, message, shell, form and permission calls against a fake server and
 * checks both directions: the requests that leave and the values that come back. Answers are keyed
 * by method and path and are either plain data or functions of the request. A test can swap an
 * entry in `answers` halfway to change how the server behaves from then on. `sent` and `calls()`
 * gather requests over the whole test, so later expectations also count the earlier ones.
 */
import type { SessionInfo } from '@opencode/client'
import { afterEach, expect, test, vi } from 'vitest'
import { createFakeServer, location } from './test-server'

// Puts back globals replaced through `vi.stubGlobal`, so that none reaches the next test.
afterEach(() => vi.unstubAllGlobals())

const tokens = { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } }
const session: SessionInfo = {
  id: 's',
  projectID: 'p',
  cost: 0,
  tokens,
  time: { created: 1, updated: 1 },
  location: { directory: '/repo' },
}
/**
 * What `session` turns into: the missing title becomes an empty string, and the folder moves up
 * from `location.directory`.
 */
const record = { id: 's', title: '', directory: '/repo', projectID: 'p', cost: 0, tokens, time: { created: 1, updated: 1 } }
const user = (id: string) => ({ id, type: 'user', text: id, time: { created: 1 } })
/**
 * Messages are numbered in the order the server sends them; a `next` of null means that no page
 * follows.
 */
const page = (count: number, next: string | null) => ({
  data: Array.from({ length: count }, (_, index) => user(`msg_${index}`)),
  cursor: { next },
})

test('a new session takes its metadata and folder along, and no model when one is chosen for each prompt', async () => {
  const { client, sent } = createFakeServer({ 'POST /api/session': { data: { ...session, metadata: { a: 1 } } } })
  // The folder loses its trailing slash, and the automatic model is left out of the body, as the
  // first expected body below shows.
  const created = await client.createSession({ title: 'T', metadata: { a: 1 }, model: { providerID: 'morvalen', id: 'auto' } }, '/repo/')
  expect(created).toStrictEqual({ ...record, metadata: { a: 1 } })
  await client.createSession({ model: { providerID: 'lab', modelID: 'large' } })
  expect(sent.map(({ body }) => body)).toEqual([
    { title: 'T', metadata: { a: 1 }, location: { directory: '/repo' } },
    { model: { providerID: 'lab', id: 'large' } },
  ])
  // The folder travels percent-encoded in the header as well; the second session was given none
  // and the client has none set, so the header is absent.
  expect(sent.map(({ headers }) => headers.get('x-opencode-directory'))).toEqual(['%2Frepo', null])
})

test('a list of all folders names none, and tells which spaces it covers', async () => {
  const spaces = [{ id: 'x', directory: '/spaces/s-1', state: 'stale' }]
  const { client, sent } = createFakeServer({
    'GET /api/session': { data: [session], cursor: { next: 'c', previous: null }, spaces },
  })
  // The client's own folder is the fallback for a list without one. The global list has to ignore
  // it, or it would cover `/repo` alone.
  client.setDirectory('/repo')
  expect(await client.listSessionsPage({ global: true, parentID: null })).toEqual({
    sessions: [record],
    cursor: { next: 'c' },
    spaces,
  })
  // The server still sends `spaces` here, but the result carries them for a global list only.
  expect(await client.listSessionsPage({ limit: 5 })).toEqual({ sessions: [record], cursor: { next: 'c' } })
  expect(sent.map(({ query }) => query)).toEqual([
    { limit: '100', parentID: 'null' },
    { limit: '5', directory: '/repo' },
  ])
})

test('a fork holds what lies before a message, or everything', async () => {
  const { client, sent } = createFakeServer({ 'POST /api/session/s/fork': { data: session } })
  await client.forkSession('s', { before: 'msg_9' })
  await client.forkSession('s')
  // Without `before` the key is missing from the body, which asks for the whole conversation.
  expect(sent.map(({ body }) => body)).toEqual([{ before: 'msg_9' }, {}])
})

test('a history page begins with its oldest message and ends with the last page, and its cursor fixes the order', async () => {
  const { client, sent, answers } = createFakeServer({ 'GET /api/session/s/message': page(2, 'c') })
  const newest = await client.getSessionMessages('s', { limit: 2 })
  // The server was asked for descending order, so its `msg_0`, `msg_1` come back reversed, oldest
  // first.
  expect([newest.items.map(({ info }) => info.id), newest.cursor]).toEqual([['msg_1', 'msg_0'], { next: 'c' }])
  // This answer holds one message where two were asked for and repeats the cursor of the request.
  // The result has no cursor, so a caller that pages on stops here.
  answers['GET /api/session/s/message'] = { ...page(1, 'c'), data: [user('msg_0')] }
  expect((await client.getSessionMessages('s', { limit: 2, cursor: 'c' })).cursor).toEqual({})
  expect(sent.map(({ query }) => query)).toEqual([
    { limit: '2', order: 'desc' },
    { limit: '2', cursor: 'c' },
  ])
})

test('a page of nothing but ends of runs gives way to the next one', async () => {
  // The end of a run yields no message of its own. Returned as it is, this page would be empty
  // although older messages exist.
  const end = { id: 'msg_end', type: 'idle', outcome: 'succeeded', time: { created: 2 } }
  const { client } = createFakeServer({
    'GET /api/session/s/message': ({ query }) => (query.cursor ? page(1, 'older') : { data: [end], cursor: { next: 'c' } }),
  })
  const { items, cursor } = await client.getSessionMessages('s', { limit: 1 })
  // Both the message and the cursor come from the second request; handing back `c` would load the
  // same page again.
  expect([items.map(({ info }) => info.id), cursor]).toEqual([['msg_0'], { next: 'older' }])
})

test('long outputs are left out from the first page on, and never again once that failed', async () => {
  const { client, sent, answers } = createFakeServer({
    'GET /api/session/s/message': ({ headers }) =>
      headers.has('x-morvalen-part-shells') ? Response.json({}, { status: 500 }) : page(1, null),
  })
  const headers = () => sent.filter(({ call }) => call.endsWith('message')).map((request) => request.headers.get('x-morvalen-part-shells'))
  expect((await client.getSessionMessages('s', { partShells: true })).items).toHaveLength(1)
  await client.getSessionMessages('s', { partShells: true })
  // The first call makes two requests: one with the header, which fails with 500, and a repeat
  // without it. The second call asks for the same but goes straight to the plain request, so the
  // failure is remembered between calls.
  expect(headers()).toEqual(['1', null, null])

  // A request without the header has nothing to fall back on, so its failure reaches the caller
  // with the server's text as `detail`.
  answers['GET /api/session/s/message'] = () => Response.json({ error: 'Broken' }, { status: 500 })
  await expect(client.getSessionMessages('s')).rejects.toMatchObject({ operation: 'message.list', detail: 'Broken' })
})

test("which sessions are at work is null when it can't be told", async () => {
  const { client, answers, sent } = createFakeServer({ 'GET /api/session/active': { data: { s: { type: 'running' } } } })
  expect(await client.getActiveSessionStatuses('/repo')).toEqual({ s: { type: 'busy' } })
  await client.getActiveSessionStatuses('/spaces/s-1/sub')
  // `/repo` belongs to no space, so the question goes out without a folder; a path inside a space
  // names it.
  expect(sent.map(({ headers }) => headers.get('x-opencode-directory'))).toEqual([null, '%2Fspaces%2Fs-1%2Fsub'])
  // A string is no record of sessions and fails the schema. An empty object instead of null would
  // claim that nothing is at work.
  answers['GET /api/session/active'] = { data: 'none' }
  expect(await client.getActiveSessionStatuses()).toBeNull()
})

// ---- shells

test.each([
  [undefined, 100, { output: 'tail', cursor: 100, skipped: true }, ['9007199254740991', '60']],
  [undefined, 30, { output: 'tail', cursor: 30, skipped: false }, ['9007199254740991', '0']],
  [0, 100, { output: 'tail', cursor: 100, skipped: false }, ['0']],
])('shell output read from %s of %i', async (cursor, size, expected, cursors) => {
  const { client, sent } = createFakeServer({
    'GET /api/shell/sh/output': { location, data: { output: 'tail', cursor: size, size, truncated: false } },
  })
  // With a limit of 40 and no cursor, the first request points far past the end just to learn the
  // size. The second starts at 100 - 40 = 60, which skips output, or at 0 when the size is 30. A
  // given cursor is used directly, in one request.
  expect(await client.readShellOutput('sh', '/repo', cursor, 40)).toEqual(expected)
  expect(sent.map(({ query }) => query.cursor)).toEqual(cursors)
})

test('the agent is told before its shells are stopped, and every shell is tried', async () => {
  const gone = (id: string) => () => Response.json({ _tag: 'ShellNotFoundError', message: `No ${id}`, id }, { status: 404 })
  const { client, calls, sent, answers } = createFakeServer({
    'POST /api/session/s/synthetic': { data: {} },
    'DELETE /api/shell/1': null,
    'DELETE /api/shell/2': gone('2'),
    'DELETE /api/shell/3': gone('3'),
  })
  const shells = ['1', '2', '3'].map((shellID) => ({ shellID, command: `run ${shellID}` }))
  // Shells 2 and 3 both fail, and the first failure is the one reported, after the third has been
  // tried.
  await expect(client.stopBackgroundShells({ sessionID: 's', shells })).rejects.toMatchObject({ detail: 'No 2' })
  expect(calls()).toEqual(['POST /api/session/s/synthetic', 'DELETE /api/shell/1', 'DELETE /api/shell/2', 'DELETE /api/shell/3'])
  // With `resume: false` the notice waits for the agent to read it and doesn't wake it.
  expect(sent[0]?.body).toMatchObject({ resume: false, metadata: { morvalenStoppedShells: { shellIDs: ['1', '2', '3'] } } })

  delete answers['POST /api/session/s/synthetic']
  await expect(client.stopBackgroundShells({ sessionID: 's', shells })).rejects.toMatchObject({ operation: 'session.synthetic' })
  // Four calls came before; the fifth is the failed notice. No DELETE follows it, so no shell
  // stops without the agent knowing.
  expect(calls()).toHaveLength(5)
})

// ---- permissions and forms

test('open requests are asked for once a folder, and one failure fails all', async () => {
  const { client, sent, answers } = createFakeServer({ 'GET /api/form': { location, data: [{ id: 'frm' }] } })
  // `/a` and `/a/` count as one folder, and the blank and null entries are dropped. That leaves
  // two requests, whose answers are joined without removing equal ids.
  expect(await client.listPendingForms({ directories: ['/a', '/a/', ' ', null, '/b'] })).toEqual([{ id: 'frm' }, { id: 'frm' }])
  expect(sent.map(({ headers }) => headers.get('x-opencode-directory'))).toEqual(['%2Fa', '%2Fb'])
  // `/a` still answers, with an empty list. Returning that alone would look as if nothing were
  // open in `/b`.
  answers['GET /api/form'] = ({ headers }) => {
    return headers.get('x-opencode-directory') === '%2Fb' ? Response.json({}, { status: 500 }) : { location, data: [] }
  }
  await expect(client.listPendingForms({ directories: ['/a', '/b'] })).rejects.toMatchObject({ operation: 'form.list' })
})

// Status 404 alone proves nothing: the request counts as resolved just when the error's tag says
// that the permission is gone. A missing session or a broken connection leaves its fate unknown,
// and neither makes the call reject.
test.each([
  [() => ({ data: { id: 'per' } }), { state: 'ok', permission: { id: 'per' } }],
  [() => Response.json({ _tag: 'PermissionNotFoundError', message: 'Gone' }, { status: 404 }), { state: 'resolved' }],
  [() => Response.json({ _tag: 'SessionNotFoundError', message: 'Gone' }, { status: 404 }), { state: 'unknown' }],
  [() => Promise.reject(new TypeError('Failed to fetch')), { state: 'unknown' }],
])('what became of a permission request: %s', async (answer, expected) => {
  const { client } = createFakeServer({ 'GET /api/session/s/permission/per': answer })
  expect(await client.fetchPermission('s', 'per')).toEqual(expected)
})
