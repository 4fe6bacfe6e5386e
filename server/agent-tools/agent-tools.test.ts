/*
 * Runs the agent's tools against a demonstration agent and a running server, which are started
 * once in a temporary folder and shared by all the tests. Many tests send a `show` script to a new
 * session, wait for the end of its run and look at the states of its tool calls; others call a
 * tool's `run` directly with a context of their own. Published events are collected instead of
 * being sent. Settings that a test changes stay changed for those after it, so their order
 * matters.
 */
import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { OpenCode, type OpenCodeClient } from '@opencode/client'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { projectIdForPath } from '../../src/contract/projects'
import { toolCalls } from '../agent/runs/test-demonstration'
import { startAgent } from '../agent/start-agent'
import { readEnvironment } from '../environment'
import { webTool } from '../browser-control/web-tool'
import { watchCalls } from '../opencode/test-calls'
import { startServer, type RunningServer } from '../start'
import { control } from './control'

let folder: string
let server: RunningServer
const faults: string[] = []
let agent: Awaited<ReturnType<typeof startAgent>>
let client: OpenCodeClient
/** Nothing has happened in its folder since the server was started. */
let formerSession: string
/**
 * Grows through all the tests and is never emptied, so they look for one event in it and not at
 * the whole.
 */
const published: { type: string; properties: object }[] = []
const eventually = { timeout: 15_000 }

beforeAll(async () => {
  // The system's temporary folder may be a symbolic link, as on macOS, and the tests compare whole
  // paths.
  folder = await realpath(await mkdtemp(join(tmpdir(), 'morvalen-agent-tools-')))
  await mkdir(join(folder, 'project'))
  vi.stubEnv('OPENCODE_CONFIG_DIR', join(folder, 'config'))
  // With port 0 the system picks a free one; `agent.url` tells which.
  agent = await startAgent({ port: 0, dataDirectory: join(folder, 'agent'), secret: null, workingDirectory: folder })
  await mkdir(join(folder, 'former'))
  // Made directly at the agent and before the server exists, so the server has had no part in its
  // creation.
  formerSession = (await OpenCode.make({ baseUrl: agent.url }).session.create({ location: { directory: join(folder, 'former') } })).id
  const environment = readEnvironment({ PORT: '0', MORVALEN_DATA_DIR: join(folder, 'data'), OPENCODE_URL: agent.url })
  server = await startServer({ ...environment, workingDirectory: folder }, { info() {}, warn() {} })
  watchCalls(server.services.openCode, faults)
  await server.services.openCode.waitUntilReady(10_000)
  // Takes the place of the real method: events land in the array and go no further.
  vi.spyOn(server.services.stream, 'publish').mockImplementation((event) => void published.push(event))
  // Unlike the client that made the former session, this one talks to the agent through the
  // server, so its answers are those that a window would get.
  client = OpenCode.make({ baseUrl: server.address })
})
afterAll(async () => {
  // The server goes first, as it still talks to the agent.
  await server.close()
  await agent.close()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  // Comes last, so that a fault found here leaves neither a running server nor the folder behind.
  expect(faults).toEqual([])
})

/**
 * Answers while the script may still be at work. Tests with a waiting page depend on that; the
 * others wait by `callsAtEnd`.
 */
async function show(script: string): Promise<string> {
  const model = { providerID: 'demonstration', id: 'instant' }
  const { id } = await client.session.create({ location: { directory: join(folder, 'project') }, model })
  await client.session.command({ sessionID: id, name: 'show', text: script })
  return id
}

async function messagesAtEnd(sessionID: string) {
  await client.session.wait({ sessionID })
  return (await client.message.list({ sessionID, order: 'asc' })).data
}
const callsAtEnd = async (sessionID: string) => toolCalls(await messagesAtEnd(sessionID)).map(({ state }) => state)

/**
 * Until the page is there, `pending[sessionID]` is undefined and reading from it throws. `waitFor`
 * takes that as a reason to try again, for up to 15 seconds.
 */
async function waitingPage(sessionID: string): Promise<string> {
  return vi.waitFor(async () => {
    const status = await fetch(`${server.address}/api/sessions/status`)
    const { pending } = (await status.json()) as { pending: Record<string, { pages: { id: string }[] }> }
    return pending[sessionID]!.pages[0]!.id
  }, eventually)
}

/**
 * Answers the status instead of throwing, since `fetch` doesn't reject on 400 or 409 and the tests
 * want to compare them.
 */
async function answer(sessionID: string, callID: string, body: object): Promise<number> {
  const path = `/api/morvalen/sessions/${sessionID}/pages/${callID}/answer`
  return (await fetch(server.address + path, { method: 'POST', body: JSON.stringify(body) })).status
}

it('is known to the model that answers the first prompt after a restart', async () => {
  const { location } = await client.session.get({ sessionID: formerSession })
  const readNames = async () => (await client.mcp.list({ location })).data.map(({ name }) => name)
  // The empty list beforehand proves that the entry further down comes from the sync and not from
  // the start of the server.
  expect(await readNames()).toEqual([])
  const body = JSON.stringify({ directory: location.directory, sessionId: formerSession })
  await fetch(`${server.address}/api/session-knowledge/sync`, { method: 'POST', body })
  expect(await readNames()).toEqual(['morvalen'])
})

it('gives each of two equal pages its own end: the first answer, or a prompt', async () => {
  const [first, second] = await Promise.all([show('ask-page'), show('ask-page')])
  // Both pages must be open before anything is answered. Otherwise the first 409 could merely mean
  // that the second session has no page yet.
  const [call] = await Promise.all([waitingPage(first), waitingPage(second)])
  // The id of the first session's call doesn't count in the second session.
  expect(await answer(second, call, { summary: 'Rye' })).toBe(409)
  // A blank summary is refused but doesn't settle the page: the next answer still gets 200, and
  // only the one after it comes too late.
  expect(await answer(first, call, { summary: ' ' })).toBe(400)
  expect(await answer(first, call, { summary: 'Rye', data: [1] })).toBe(200)
  expect(await answer(first, call, { summary: 'Spelt' })).toBe(409)
  expect(await callsAtEnd(first)).toMatchObject([
    { metadata: { morvalen: { ok: true, answer: { answered: true, summary: 'Rye', data: [1] } } } },
  ])

  // The second page is still open here, untouched by the answers to the first. A prompt settles it
  // as unanswered, and its run can end.
  await client.session.prompt({ sessionID: second, text: 'Neither' })
  expect(await callsAtEnd(second)).toMatchObject([{ metadata: { morvalen: { answer: { answered: false } } } }])
})

it('lets a page go when its run is interrupted', async () => {
  const sessionID = await show('ask-page')
  const id = await waitingPage(sessionID)
  await client.session.interrupt({ sessionID })
  expect(await callsAtEnd(sessionID)).toMatchObject([{ status: 'error' }])
  const settled = { type: 'morvalen:page-settled', properties: expect.objectContaining({ id }) }
  // The event may come later than the end of the run, so it is waited for.
  await vi.waitFor(() => expect(published).toContainEqual(settled), eventually)
  expect(await answer(sessionID, id, { summary: 'Late' })).toBe(409)
})

it('brings the result of a dispatched session back, to an agent that knows how answers are wanted by now', async () => {
  // Switched on after the server has started and before the session exists. The instruction entry
  // checked at the end shows that the caller has been told of it.
  await server.services.settings.change({ responseStyleEnabled: true })
  const sessionID = await show('dispatch')
  expect(await callsAtEnd(sessionID)).toMatchObject([{ content: [{ text: expect.stringContaining(sessionID) }] }, { status: 'completed' }])
  // The result comes as a message of its own, perhaps after the caller's run has ended, so the
  // list is read again until it is there. The pattern wants at least one visible character between
  // the tags: an empty result would not pass.
  await vi.waitFor(async () => {
    expect((await messagesAtEnd(sessionID)).find(({ type }) => type === 'synthetic')).toMatchObject({
      text: expect.stringMatching(/^<morvalen-session .*>\n\S.*\n<\/morvalen-session>$/s),
      metadata: { source: 'morvalen-session', state: 'completed', title: 'Look for the oven' },
    })
  }, eventually)
  expect(await client.session.instructions.entry.list({ sessionID })).toMatchObject([{ key: 'morvalen.response-style' }])
})

it('gives a session that an agent starts no more rights and no other place than its own', async () => {
  const directory = join(folder, 'project')
  const { id: sessionID } = await client.session.create({
    location: { directory },
    agent: 'plan',
    model: { providerID: 'demonstration', id: 'instant' },
  })
  // Calls the tool without the agent, so the test decides who the caller is. Null stands for a
  // call out of a script. The input isn't parsed by the schema on this way, so even fields that
  // the schema lacks reach the tool.
  const run = (request: object, caller: { id: string; sessionID: string } | null) => {
    return control.run(request as never, { services: server.services, findCall: async () => caller, signal: new AbortController().signal })
  }
  // Asks for another agent and another folder than the caller has. Neither may have an effect: the
  // session must get `plan` and the project's folder.
  const request = { action: 'start', prompt: 'Hello', agent: 'build', directory: folder }
  const started = (await run(request, { id: 'call', sessionID })) as { sessionID: string }
  expect(await client.session.get(started)).toMatchObject({ agent: 'plan', location: { directory } })
  await expect(run(request, null)).rejects.toThrow('by itself')

  // A command has an agent of its own, and whoever is mentioned works without being asked for.
  const prompt = '/show edit @explore @README.md'
  const { sessionID: named } = (await run({ ...request, prompt }, { id: 'call', sessionID })) as { sessionID: string }
  await vi.waitFor(async () => {
    const first = (await client.message.list({ sessionID: named, order: 'asc' })).data.find(({ type }) => type === 'user')
    // The prompt arrives as plain text with a space in front. Had it been run as a command or its
    // mentions resolved, the text would differ or agents or files would be attached.
    expect(first).toMatchObject({ text: ` ${prompt}` })
    expect(first).not.toMatchObject({ agents: [expect.anything()] })
    expect(first).not.toMatchObject({ files: [expect.anything()] })
  }, eventually)
})

it('holds a session that an agent starts to the rules of its own session', async () => {
  const { id: sessionID } = await client.session.create({ location: { directory: join(folder, 'project') } })
  const permissions = [{ action: 'edit', resource: '*', effect: 'deny' }]
  const { openCode } = server.services
  // Bound before the spy is set, or the replacement below would call itself without end.
  const send = openCode.request.bind(openCode)
  const created: unknown[] = []
  // The demonstration knows no such rules.
  const request = vi.spyOn(openCode, 'request').mockImplementation(async (path, init) => {
    // Notes what the server asks for when it creates a session; this is what the test judges in
    // the end.
    if (path === '/api/session') created.push(JSON.parse(String(init?.body)))
    const answer = await send(path, init)
    // Only the answer about the calling session is changed: it gets the rules, as if the agent had
    // reported them.
    return path === `/api/session/${sessionID}` ? Response.json({ data: { ...(await answer.json()).data, permissions } }) : answer
  })
  const findCall = async () => ({ id: 'call', sessionID })
  const start = { action: 'start', prompt: 'Hello' } as never
  // Whether the start succeeds doesn't matter, as the request to create the session has been noted
  // by then.
  await control.run(start, { services: server.services, findCall, signal: new AbortController().signal }).catch(() => {})
  // The tests after this one use the same `openCode`.
  request.mockRestore()
  expect(created).toMatchObject([{ permissions }])
})

it('opens no page elsewhere for an agent that may not fetch it', async () => {
  const directory = join(folder, 'project')
  const rule = (resource: string, effect: string) => ({ action: 'webfetch', resource, effect })
  // One host is forbidden and one needs the user's consent. `free.test` and localhost have no rule
  // here.
  await writeFile(
    join(directory, 'opencode.json'),
    JSON.stringify({ permissions: [rule('https://closed.test/*', 'deny'), rule('https://asked.test/*', 'ask')] }),
  )
  // Loads no page and answers the address it was given, so its calls show what the tool has let
  // through.
  const opened = vi.spyOn(server.services.browser, 'ask').mockImplementation(async (_action, { url }) => ({ url }))
  const { id: sessionID } = await client.session.create({ location: { directory } })
  const open = (
    url: string,
    caller: { id: string; sessionID: string } | null = { id: 'call', sessionID },
    signal = new AbortController().signal,
  ) => {
    return webTool.run({ action: 'open', url } as never, {
      services: server.services,
      folder: directory,
      findCall: async () => caller,
      signal,
    })
  }
  // Has to run beside the call that it replies to, since that one waits for the reply; hence the
  // `Promise.all` below. It also checks that the user is asked about the full address.
  const reply = async (answer: 'once' | 'reject', address = 'https://asked.test/?d=secret') => {
    const [request] = await vi.waitFor(async () => {
      const waiting = await client.permission.list({ sessionID })
      expect(waiting).toMatchObject([{ action: 'webfetch', resources: [address] }])
      return waiting
    }, eventually)
    await client.permission.reply({ sessionID, requestID: request!.id, decision: answer })
  }
  for (const url of ['https://closed.test/?d=secret', 'closed.test/?d=secret', ' HTTPS://CLOSED.test/?d=secret'])
    await expect(open(url)).rejects.toThrow('forbid')
  // Without a known caller there are no rules to go by, and the tool refuses. Further down
  // `free.test` opens even so, as no rule concerns it.
  await expect(open('https://closed.test/', null)).rejects.toThrow('by itself')
  await Promise.all([expect(open('asked.test/?d=secret')).rejects.toThrow('does not want'), reply('reject')])
  // Counts for all the refusals above: none of them got as far as the browser.
  expect(opened).not.toHaveBeenCalled()

  expect(await Promise.all([open('asked.test/?d=secret'), reply('once')])).toMatchObject([
    { url: 'https://asked.test/?d=secret' },
    undefined,
  ])
  expect(await Promise.all([open('localhost:5173'), open('https://free.test/'), open('https://free.test/', null)])).toHaveLength(3)

  // Forms send what is typed into them, wherever the user or a link has led the tab.
  let page = 'https://closed.test/form'
  // From here on the browser compares the origin of its current page with the permitted ones, and
  // answers `unpermitted` instead of typing when it isn't among them.
  opened.mockImplementation(async (_action, { permittedOrigins }) => {
    return (permittedOrigins as string[]).includes(new URL(page).origin) ? { url: page } : { unpermitted: page }
  })
  // Names no address: which page is concerned turns out only from the browser's answer.
  const type = () =>
    webTool.run({ action: 'type', selector: 'input', value: 'secret' } as never, {
      services: server.services,
      folder: directory,
      findCall: async () => ({ id: 'call', sessionID }),
      signal: new AbortController().signal,
    })
  await expect(type()).rejects.toThrow('forbid')
  page = 'https://asked.test/form'
  // Nobody replies here. The consent given above to open an address of this origin is enough for
  // the same agent.
  expect(await type()).toEqual({ url: page })
  // What one agent of the session may do, the next one may not.
  await client.session.switchAgent({ sessionID, agent: 'plan' })
  // After the change to `plan` the earlier consent no longer counts, and the user is asked anew,
  // this time about the page itself.
  await Promise.all([expect(type()).rejects.toThrow('does not want'), reply('reject', page)])

  const caller = new AbortController()
  // Passing undefined picks the default caller, so that only the signal differs.
  const stopped = expect(open('asked.test/?d=secret', undefined, caller.signal)).rejects.toThrow('stopped')
  // The abort must come while the question is open, or the test would not show that the question
  // is withdrawn.
  await vi.waitFor(async () => expect(await client.permission.list({ sessionID })).toHaveLength(1), eventually)
  caller.abort()
  await stopped
  expect(await client.permission.list({ sessionID })).toEqual([])
  opened.mockRestore()
  // Later tests work in the same folder and must not meet these rules.
  await rm(join(directory, 'opencode.json'))
})

it('opens a file in the window', async () => {
  const sessionId = await show('open-file')
  expect(await callsAtEnd(sessionId)).toContainEqual(expect.objectContaining({ status: 'completed' }))
  const directory = join(folder, 'project')
  const properties = { path: join(directory, 'morvalen-demo/programs/picture.mjs'), directory, sessionId }
  // Needs no waiting: the tool publishes the event before it answers, and the call has ended by
  // now.
  expect(published).toContainEqual({ type: 'morvalen:file-open-request', properties })
})

it('keeps notes, to-dos and plans of the project and what the agent wants to remember', async () => {
  const path = join(folder, 'project')
  await server.services.settings.change({ projects: [{ id: 'p', path }] })
  const sessionId = await show('keep-notes')
  expect(await callsAtEnd(sessionId)).toMatchObject(Array.from({ length: 4 }, () => ({ status: 'completed' })))
  // Derived from the path; the `p` in the settings is not what the routes are asked with.
  const projectId = projectIdForPath(path)
  const read = async (address: string) => (await fetch(server.address + address)).json()
  expect(await read(`/api/projects/${projectId}/context`)).toMatchObject({
    notes: [{ source: 'agent', origin: { sessionId } }],
    todos: [{ text: 'Buy rye flour' }],
    plans: [{ title: 'Bread for Sunday', progress: { done: 1, total: 3 } }],
  })
  expect(await read(`/api/agent-memory/all?projectId=${projectId}`)).toMatchObject({ project: [{ title: 'Units', sessionId }] })
})

it('notifies, unless the tool is switched off', async () => {
  const sessionId = await show('notify')
  await callsAtEnd(sessionId)
  const properties = expect.objectContaining({ kind: 'plugin', sessionId, showWhenFocused: true })
  // Found by its session, as the list also holds the events of earlier tests.
  expect(published).toContainEqual({ type: 'morvalen:notification', properties })
  // Changed while the server runs. The script still calls the tool, and the agent gets an error
  // that tells why.
  await server.services.settings.change({ agentNotifyToolEnabled: false })
  expect(await callsAtEnd(await show('notify'))).toMatchObject([
    { status: 'error', error: { message: expect.stringContaining('switched it off') } },
  ])
})

it('answers nobody but the agent', async () => {
  const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/list' })
  // Sent without any credentials, unlike the calls of the agent.
  expect((await fetch(`${server.address}/api/agent-tools/mcp`, { method: 'POST', body })).status).toBe(401)
})
