/*
 * Runs the permission room against an agent started anew for each test in a temporary folder, and
 * checks which permission requests get answered in the user's place. The client talks straight to
 * the agent to make sessions and requests, while modes are set over the room's HTTP routes.
 * Replies travel from the room through its link to the agent, so the tests poll with `vi.waitFor`
 * until the outcome shows. What the room publishes, on the stream or as notices, is collected in
 * one list per server.
 */
import { OpenCode, type OpenCodeClient } from '@opencode/client'
import { Hono } from 'hono'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { PermissionMode } from '../../src/contract/permissions'
import { startAgent } from '../agent/start-agent'
import type { HttpFailure } from '../http/failure'
import { createOpenCodeLink, type OpenCodeConnection } from '../opencode/link/link'
import type { OpenCodeLink } from '../opencode/link/open-code-link'
import type { Environment } from '../environment'
import type { AllServices } from '../services'
import { SessionActivityView } from '../sessions/session-activity'
import { ModeBook } from './mode-book'
import { permissionsRoom } from './routes'

const log = { info: vi.fn(), warn: vi.fn() }
const cleanUp: (() => unknown)[] = []
let folder: string
let agent: { url: string; close(): Promise<unknown> }
let client: OpenCodeClient
/** Subagents' sessions, with those that they work for. */
const parents = new Map<string, string>()

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'permissions-'))
  vi.stubEnv('OPENCODE_CONFIG_DIR', join(folder, 'config'))
  // Port 0 lets the system pick a free port, so the client and every link take the address from
  // `agent.url`.
  agent = await startAgent({ port: 0, dataDirectory: join(folder, 'agent'), secret: null, workingDirectory: folder })
  client = OpenCode.make({ baseUrl: agent.url, headers: { 'x-opencode-directory': encodeURIComponent(folder) } })
})

afterEach(async () => {
  // `splice(0)` empties the list, so no step runs again after a later test. Links close while the
  // agent still runs, the newest first. One that a test has closed itself is closed a second time
  // here.
  for (const step of cleanUp.splice(0).toReversed()) await step()
  await agent.close()
  await rm(folder, { recursive: true, force: true, maxRetries: 3 })
  vi.unstubAllEnvs()
})

/** Makes sessions of some link to the agent appear as subagents'. */
function withParents(link: OpenCodeConnection): OpenCodeLink {
  return {
    endAgent: () => link.endAgent(),
    request(path, init) {
      // Only the path of a session itself leaves a bare id: `/api/session/a` becomes `a`, which
      // may be in the map. A longer path such as `/api/session/a/permission` leaves
      // `a/permission`, finds nothing and goes to the agent.
      const parentID = parents.get(path.replace('/api/session/', ''))
      return parentID ? Promise.resolve(Response.json({ data: { parentID } })) : link.request(path, init)
    },
    state: () => link.state(),
    // Without a space, the lookups of `AutomaticReplies` and the forgetting of deleted sessions
    // both fall back to the shared table, the one with the empty name.
    spaceOf: () => null,
    waitUntilReady: (time) => link.waitUntilReady(time),
    onEvent: (listener) => link.onEvent(listener),
    onGap: (listener) => link.onGap(listener),
  }
}

/**
 * A second call within one test acts as a restart: the modes are read from the same folder again,
 * while the agent keeps running.
 */
async function openServer() {
  const link = createOpenCodeLink({ environment: { openCodeUrl: agent.url } as Environment, log })
  const published: { type: string; properties: Record<string, unknown> }[] = []
  const stream = { publish: (payload: (typeof published)[number]) => void published.push(payload) }
  const notices = { publish: (type: string, properties: Record<string, unknown>) => void published.push({ type, properties }) }
  const http = new Hono().onError((error) => (error as HttpFailure).toResponse())
  // Every check fails, so a request under `safety` can't be judged and stays with the user.
  const routing = { checkSafety: () => Promise.reject(new Error('No classifier is set up.')) }
  const openCode = withParents(link)
  const activity = new SessionActivityView(openCode, { list: () => [] }, log)
  const permissionModes = await ModeBook.open(join(folder, 'server'), stream)
  const services = { openCode, activity, permissionModes, stream, notices, notifier: { tell() {} }, routing, log }
  permissionsRoom({ http, socket: () => {} }, services as unknown as AllServices)
  // Registered before the wait, so that the link is closed even when the agent doesn't become
  // ready in time.
  cleanUp.push(() => link.close())
  await link.waitUntilReady(5_000)
  const path = '/api/permission-auto-accept'
  return {
    close: () => link.close(),
    published,
    publishedOf: (type: string) => published.filter((event) => event.type === type).map(({ properties }) => properties),
    modes: async () => (await http.request(path)).json(),
    async setMode(sessionID: string, mode: PermissionMode | 'always', directory?: string) {
      const response = await http.request(`${path}/sessions/${sessionID}`, { method: 'PUT', body: JSON.stringify({ mode, directory }) })
      return { status: response.status, answer: await response.json() }
    },
  }
}

const newSession = async () => (await client.session.create({})).id
const ask = async (sessionID: string) => (await client.permission.create({ sessionID, action: 'shell', resources: ['ls'] })).id
const openRequests = async (sessionID: string) => (await client.permission.list({ sessionID })).map(({ id }) => id)

test('a session answers by its own mode, else by that of the session it works for', async () => {
  const server = await openServer()
  const [root, child, strictChild, stranger] = await Promise.all([newSession(), newSession(), newSession(), newSession()])
  // `child` has no mode of its own and reaches `auto` through `root`. `strictChild` stops the
  // search with its own `ask`, and `stranger` has neither mode nor parent, which also comes to
  // `ask`.
  parents.set(child, root).set(strictChild, root)
  await server.setMode(root, 'auto')
  await server.setMode(strictChild, 'ask')
  const requests = await Promise.all([root, child, strictChild, stranger].map(ask))
  await vi.waitFor(async () => expect(await Promise.all([root, child].map(openRequests))).toEqual([[], []]))
  expect(await Promise.all([strictChild, stranger].map(openRequests))).toEqual([[requests[2]], [requests[3]]])
  // Under `ask` the user is only notified; this event is kept for requests that an automatic mode
  // tried and could not answer.
  expect(server.publishedOf('morvalen:permission-auto-accept.left-for-user')).toEqual([])
})

test('every window hears of a change; modes and their count outlive the server, and a deleted session has none', async () => {
  const first = await openServer()
  const session = await newSession()
  await first.setMode(session, 'auto')
  // The same choice again is neither counted nor published: the first call makes revision 1, this
  // one changes nothing, and `other` makes it 2.
  await first.setMode(session, 'auto')
  const { answer } = await first.setMode('other', 'ask')
  expect(answer).toEqual({ modes: { [session]: 'auto', other: 'ask' }, revision: 2 })
  expect(first.publishedOf('morvalen:permission-auto-accept.updated').at(-1)).toEqual(answer)
  // The folder belongs to a space, whose table counts for itself and so starts at revision 1. The
  // shared table stays as it was.
  expect((await first.setMode(session, 'auto', '/spaces/s-one/code')).answer).toEqual({ modes: { [session]: 'auto' }, revision: 1 })
  expect(await first.setMode(session, 'always')).toMatchObject({ status: 400 })
  await first.close()

  const second = await openServer()
  expect(await second.modes()).toEqual(answer)
  await client.session.remove({ sessionID: session })
  // Forgetting is a change too, hence revision 3. It comes by an event of the agent, so it has to
  // be waited for.
  await vi.waitFor(async () => expect(await second.modes()).toEqual({ modes: { other: 'ask' }, revision: 3 }))
})

test("what can't be checked is left to the user, once, until the user allows everything", async () => {
  const server = await openServer()
  const session = await newSession()
  await server.setMode(session, 'safety')
  const requestID = await ask(session)
  const left = () => server.publishedOf('morvalen:permission-auto-accept.left-for-user')
  await vi.waitFor(() => expect(left()).toEqual([{ sessionID: session, requestID, directory: expect.any(String) }]))
  // Any automatic choice takes up all open requests again. This one has been checked before, so it
  // brings no second notice.
  await server.setMode('other', 'safety')
  expect(server.publishedOf('morvalen:routing.safety-skipped')).toHaveLength(1)
  expect(await openRequests(session)).toEqual([requestID])
  // `auto` doesn't ask whether a request was checked, so the one left to the user is now allowed.
  await server.setMode(session, 'auto')
  await vi.waitFor(async () => expect(await openRequests(session)).toEqual([]))
  expect(left()).toHaveLength(1)
})

test('a request that came while the server was away is answered when it is back', async () => {
  const first = await openServer()
  const session = await newSession()
  await first.setMode(session, 'auto')
  await first.close()
  await client.session.command({ sessionID: session, name: 'show', text: 'permission' })
  // The request has to be waiting before the next server opens; otherwise that server could hear
  // of it as a new event, and the test would prove nothing about old ones.
  await vi.waitFor(async () => expect(await openRequests(session)).toHaveLength(1), { timeout: 10_000 })
  await openServer()
  await vi.waitFor(async () => expect((await client.session.get({ sessionID: session })).outcome).toBeDefined(), { timeout: 15_000 })
})
