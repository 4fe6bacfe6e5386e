/*
 * Runs the Linear routes of the server over HTTP against a small imitation of Linear on this
 * machine. Before a test, a new room and a new imitation are started and the room's environment is
 * pointed at the imitation, so no test sees the workspaces or issues of another. A test sets the
 * scene by changing the imitation directly, with issues, refused tokens or sign-in codes, and then
 * looks at what the routes answer and at what has reached the imitation.
 */
import { statSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { LinearIssue, linearPageSchema, LinearStatus } from '../../src/contract/linear'
import type { DeviceResult } from '../../src/contract/source-control'
import { serveTestRoom, type TestRoom } from '../files/test-room'
import { linearCallbackRoom, linearRoom } from './routes'
import { startLinear } from './test-linear'

let room: TestRoom
let linear: Awaited<ReturnType<typeof startLinear>>

beforeEach(async () => {
  room = await serveTestRoom([linearCallbackRoom, linearRoom])
  linear = await startLinear()
  // The address is known only once the imitation listens, so it is filled in afterwards. That is
  // early enough, for the routes open their stores at the first request. With no client id,
  // starting a sign-in in the browser would be refused with 400.
  Object.assign(room.services.environment, { hostServiceUrl: linear.address, linearClientId: 'registered' })
})
afterEach(async () => {
  await room.close()
  await linear.close()
})

const call = <Answer>(method: string, name: string, query?: Record<string, string>, body?: object) =>
  room.call<Answer>(method, `/api/linear/${name}`, query, body)
const addToken = (token: string) => call<LinearStatus>('POST', 'auth/token', {}, { token })
/**
 * One string for each workspace, such as 'Sundial valid current', so that a single comparison
 * covers order, status and which one is current.
 */
const namesOf = ({ workspaces }: LinearStatus) =>
  workspaces.map(({ name, status, current }) => `${name} ${status}${current ? ' current' : ''}`)

test('workspaces are connected with keys, chosen and left, and their keys go out nowhere', async () => {
  await addToken('token-north')
  const { body } = await addToken('token-sun')
  // The order is that of adding, and the workspace added last takes over as the current one.
  expect(namesOf(body)).toEqual(['Northwind valid', 'Sundial valid current'])
  expect(JSON.stringify(body)).not.toContain('token-')
  // The mask drops the bits for the type of file. What stays, 0o600, lets the owner read and write
  // and nobody else.
  expect(statSync(join(room.disk, 'data/linear-workspaces.json')).mode & 0o777).toBe(0o600)
  expect((await addToken('wrong')).body).toMatchObject({ code: 'INVALID_TOKEN' })

  expect(namesOf((await call<LinearStatus>('POST', 'auth/activate', {}, { workspaceId: 'north' })).body)).toEqual([
    'Northwind valid current',
    'Sundial valid',
  ])
  // While Linear takes no questions, a check must report a problem and leave each status alone.
  // The empty object still counts: the list has to have two entries.
  linear.isBusy = true
  expect((await call<LinearStatus>('GET', 'auth/status')).body).toMatchObject({
    problem: expect.stringContaining('no more questions'),
    workspaces: [{ status: 'valid' }, {}],
  })
  linear.isBusy = false
  // A refused key marks its workspace as invalid, but the workspace stays in the list and stays
  // current until somebody removes it. Then the next one becomes current.
  linear.refusedTokens.add('token-north')
  expect(namesOf((await call<LinearStatus>('GET', 'auth/status')).body)).toEqual(['Northwind invalid current', 'Sundial valid'])
  expect(namesOf((await call<LinearStatus>('DELETE', 'auth', {}, { workspaceId: 'north' })).body)).toEqual(['Sundial valid current'])
})

test('a sign-in on Linear’s page comes back once, with the proof of who began it', async () => {
  const origin = 'http://localhost:4780'
  // Hands back the parameters of the address too, because the state and the challenge in them are
  // needed to play the part of Linear's page.
  const begin = async () => {
    const { flowId, authorizationUrl } = (await call<{ flowId: string; authorizationUrl: string }>('POST', 'auth/start', {}, { origin }))
      .body
    return { flowId, asked: new URL(authorizationUrl).searchParams }
  }
  const resultOf = async (flowId: string) => (await call<DeviceResult>('POST', 'auth/complete', {}, { flowId })).body
  const comeBack = async (query: Record<string, string>) => (await room.get('/api/linear/auth/callback', query)).text()

  const { flowId, asked } = await begin()
  expect(asked.get('redirect_uri')).toBe(`${origin}/api/linear/auth/callback`)
  expect(await resultOf(flowId)).toEqual({ status: 'pending', interval: 1 })
  // An unknown state ends nothing: the real sign-in below still succeeds after it.
  expect(await comeBack({ state: 'guessed', code: 'code' })).toContain('has ended')
  // The imitation gives this token only to someone whose verifier hashes to the challenge from the
  // address, so the exchange fails unless the server kept the matching verifier.
  linear.codes.set('code', { token: 'token-north', challenge: asked.get('code_challenge')! })
  const state = asked.get('state')!
  expect(await comeBack({ state, code: 'code' })).toContain('is connected')
  // The same state and code a second time: the state was used up by the first return.
  expect(await comeBack({ state, code: 'code' })).toContain('has ended')
  expect(await resultOf(flowId)).toEqual({ status: 'connected' })
  expect(namesOf((await call<LinearStatus>('GET', 'auth/status')).body)).toEqual(['Northwind valid current'])

  // A refusal comes back with an error in place of a code, and the waiting page has to learn of it
  // as a failure with a reason.
  const denied = await begin()
  await comeBack({ state: denied.asked.get('state')!, error: 'access_denied' })
  expect(await resultOf(denied.flowId)).toEqual({ status: 'failed', reason: 'denied' })
})

test('issues are those of the workspace that is named', async () => {
  await addToken('token-north')
  await addToken('token-sun')
  linear.add('token-north', { title: 'Lamp', priority: 1, assignee: 'ada' })
  // Gets number 2 and hangs below number 1, which is why Lamp shows one of one sub-issues done
  // further down.
  linear.add('token-north', { title: 'Bulb', parent: 1, state: 'completed' })
  linear.add('token-sun', { title: 'Dial' })
  // These get the numbers 3 to 42: enough for a full page of 30 and a rest of 10.
  for (let count = 0; count < 40; count++) linear.add('token-north', { state: 'backlog' })

  // The given query is spread last, so it can name another workspace than north.
  const list = async (query: Record<string, string>) => {
    const { issues, cursor } = (await call<ReturnType<typeof linearPageSchema.parse>>('GET', 'issues', { workspaceId: 'north', ...query }))
      .body
    return { titles: issues.map(({ title }) => title), cursor }
  }
  // Each query is compared together with its titles, so that a failure shows which query it was.
  for (const [query, expected] of [
    [{ priority: 'urgent' }, ['Lamp']],
    [{ assignee: 'me' }, ['Lamp']],
    [{ status: 'completed' }, ['Bulb']],
    [{ query: 'eng-2' }, ['Bulb']],
    [{ query: 'lam' }, ['Lamp']],
    [{ workspaceId: 'sun' }, ['Dial']],
  ] as [Record<string, string>, string[]][])
    expect([query, (await list(query)).titles]).toEqual([query, expected])
  const first = await list({ status: 'backlog' })
  expect([first.titles.length, await list({ status: 'backlog', cursor: first.cursor! })]).toMatchObject([
    30,
    { titles: { length: 10 }, cursor: null },
  ])

  const read = async (query: Record<string, string>) =>
    (await call<{ workspaceId: string; issue: LinearIssue }>('GET', 'issue', query)).body
  expect(await read({ id: 'ENG-1', urlKey: 'north' })).toMatchObject({
    workspaceId: 'north',
    issue: {
      title: 'Lamp',
      labels: [{ color: 'd73a4a' }],
      subIssueProgress: { done: 1, total: 1, more: false },
      subIssues: [{ title: 'Bulb' }],
    },
  })
  // Both workspaces have an ENG-1. Only the key from the address tells them apart.
  expect(await read({ id: 'ENG-1', urlKey: 'sun' })).toMatchObject({ issue: { title: 'Dial' } })
  expect(await read({ id: 'ENG-9', urlKey: 'sun' })).toMatchObject({ code: 'NOT_FOUND' })
  expect(await read({ id: 'ENG-1', urlKey: 'moon' })).toMatchObject({ code: 'ACCOUNT_UNAVAILABLE' })

  const { states } = (await call<{ states: { id: string; name: string }[] }>('GET', 'states', { workspaceId: 'north', teamId: 'team' }))
    .body
  // The positions fall from 10 to 6 in this order, so sorting upwards by position alone would put
  // Canceled first.
  expect(states.map(({ name }) => name)).toEqual(['Backlog', 'Todo', 'In Progress', 'Done', 'Canceled'])
  const change = { workspaceId: 'north', id: 'issue-1', stateId: 'state-started' }
  expect((await call('POST', 'issue-state', {}, change)).body).toMatchObject({ issue: { state: { name: 'In Progress' } } })
})

test('teams have projects, and an issue hears of a session once, if that is wanted', async () => {
  await addToken('token-north')
  const issue = linear.add('token-north')
  const map = (body: object) => call('PUT', 'mapping', {}, { workspaceId: 'north', ...body })
  // Without a team, the project becomes the one for all teams that have none of their own.
  await map({ projectPath: '/quay' })
  expect((await map({ teamId: 'team', projectPath: '/lamps' })).body).toMatchObject({
    defaultProjectPath: '/quay',
    teams: [{ key: 'ENG', projectPath: '/lamps' }],
  })
  // Null takes away only the project of this team; the default stays.
  expect((await map({ teamId: 'team', projectPath: null })).body).toMatchObject({
    defaultProjectPath: '/quay',
    teams: [{ projectPath: null }],
  })

  const tell = () =>
    call('POST', 'session-started', {}, { workspaceId: 'north', identifier: 'ENG-1', sessionId: 's', url: 'http://localhost:4780/s' })
  // Comments are still switched off, so this call neither writes one nor remembers the session.
  // Otherwise the next call would stay silent.
  await tell()
  expect((await call('GET', 'preferences')).body).toEqual({ sessionComments: false })
  await call('PUT', 'preferences', {}, { sessionComments: true })
  await tell()
  await tell()
  // A window on a phone has no address that others could open.
  const body = { workspaceId: 'north', identifier: 'ENG-1', sessionId: 'other' }
  expect(await call('POST', 'session-started', {}, body)).toMatchObject({ status: 200 })
  // Four calls leave two comments: the first came too early and the third repeated the second.
  expect(issue.comments).toEqual(['A session in Morvalen works on this: http://localhost:4780/s', 'A session in Morvalen works on this.'])
})

// Besides one good address, the cases are another host of the same domain, a host that merely
// begins with the right name, and the right host without encryption.
test.each([
  ['https://uploads.linear.app/north/lamp', 200],
  ['https://linear.app/north/lamp', 404],
  ['https://uploads.linear.app.example.org/lamp', 404],
  ['http://uploads.linear.app/lamp', 404],
])('the key of a workspace opens the pictures in its issues, and goes nowhere else: %s %i', async (url, status) => {
  await addToken('token-north')
  expect((await room.get('/api/linear/picture', { workspaceId: 'north', url })).status).toBe(status)
})
