/*
 * Runs a server against an agent started for this file and checks which notices come out of real
 * sessions. Scripts started with the command "show" make a session answer, fail or ask, and the
 * replaced publish method collects the notifications in one list. Because runs end in their own
 * time, the tests poll that list.
 */
import { OpenCode, type OpenCodeClient } from '@opencode/client'
import { mkdir, mkdtemp, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { startAgent } from '../agent/start-agent'
import { readEnvironment } from '../environment'
import { runGit } from '../git/run/run-git'
import { eventually } from '../opencode/test-opencode'
import { type RunningServer, startServer } from '../start'

vi.setConfig({ testTimeout: 30_000, hookTimeout: 30_000 })

let folder: string
let directory: string
let server: RunningServer
let agent: Awaited<ReturnType<typeof startAgent>>
let client: OpenCodeClient
/**
 * Shared by all tests and never emptied, so each test creates its own session and looks for
 * notices by its id.
 */
const notices: Record<string, unknown>[] = []
const empty = { title: '', message: '' }
/**
 * Empty templates select the built-in words.
 */
const builtIn = { completion: empty, subtask: empty, error: empty, question: empty }

beforeAll(async () => {
  // The temporary folder can be a symbolic link, as on macOS. The resolved path is the one to
  // compare with the directory in a notice.
  folder = await realpath(await mkdtemp(join(tmpdir(), 'morvalen-notifier-')))
  // This folder name and the branch name below come back as {worktree} and {branch} in the last
  // test.
  directory = join(folder, 'harbor')
  await mkdir(directory)
  await runGit(directory, ['init', '--initial-branch=tide'])
  vi.stubEnv('OPENCODE_CONFIG_DIR', join(folder, 'config'))
  // The agent has to run first, since the server is given its address, and port 0 lets the system
  // choose a free one.
  agent = await startAgent({ port: 0, dataDirectory: join(folder, 'agent'), secret: null, workingDirectory: folder })
  const environment = readEnvironment({ PORT: '0', MORVALEN_DATA_DIR: join(folder, 'data'), OPENCODE_URL: agent.url })
  server = await startServer({ ...environment, workingDirectory: folder }, { info() {}, warn() {} })
  await server.services.openCode.waitUntilReady(10_000)
  // Takes the place of the real method, so nothing reaches a window during these tests.
  vi.spyOn(server.services.stream, 'publish').mockImplementation(({ type, properties }) => {
    if (type === 'morvalen:notification') notices.push(properties)
  })
  client = OpenCode.make({ baseUrl: server.address })
})
// Tests change these settings on the shared server, so they are put back before each one.
beforeEach(() => server.services.settings.change({ notifyOnError: true, notificationTemplates: builtIn }))
afterAll(async () => {
  await server.close()
  await agent.close()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
})

const model = { providerID: 'demonstration', id: 'instant' }
const createSession = async () => (await client.session.create({ title: 'Bread', location: { directory }, model })).id
const show = (sessionID: string, script: string) => client.session.command({ sessionID, name: 'show', text: script })
const noticesOf = (id: string) => notices.filter(({ sessionId }) => sessionId === id)
const kindsOf = (id: string) => noticesOf(id).map(({ kind }) => kind)

async function send(method: string, path: string, body: object): Promise<void> {
  const request = { method, headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) }
  expect((await fetch(server.address + path, request)).ok).toBe(true)
}

// The first pattern allows 150 to 199 characters and the ellipsis, which fits the limit of 200,
// and forbids line breaks, hashes and backticks that would show leftover markdown.
test.each([
  ['markdown', 'completion', 'Done: Bread', /^[^\n#`]{150,199}…$/],
  ['error', 'error', 'Failed: Bread', /\w/],
  ['question', 'question', 'Waits for you: Bread', /\?$/],
  ['permission', 'question', 'Waits for you: Bread', /^Permission for shell \w/],
  ['ask-page', 'question', 'Waits for you: Bread', /\w/],
])('the run "%s" is told as %s', async (script, kind, title, body) => {
  const sessionId = await createSession()
  await show(sessionId, script)
  const notice = {
    kind,
    title,
    body: expect.stringMatching(body),
    texts: expect.anything(),
    tag: `${kind}-${sessionId}`,
    sessionId,
    directory,
  }
  // Comparing the whole list also fails when a session is told of twice.
  await eventually(() => noticesOf(sessionId)).toEqual([notice])
})

test('nothing is told of what was switched off, stopped by the user, allowed by a mode, or done by a subagent', async () => {
  await server.services.settings.change({ notifyOnError: false })
  const sessionID = await createSession()
  await show(sessionID, 'error')
  await client.session.wait({ sessionID })
  await show(sessionID, 'slow-command')
  await client.session.interrupt({ sessionID })
  await client.session.wait({ sessionID })
  // With this mode the permission script below must end without a question, so its completion is
  // all that is told.
  await send('PUT', `/api/permission-auto-accept/sessions/${sessionID}`, { mode: 'auto' })
  await show(sessionID, 'permission')
  await client.session.wait({ sessionID })
  await show(sessionID, 'subagents')
  await client.session.wait({ sessionID })
  // The two are the permission run and the run with subagents. The failed run is switched off, and
  // the interrupted one has not succeeded.
  await eventually(() => kindsOf(sessionID)).toEqual(['completion', 'completion'])
  // Looks through the notices of all sessions, because a subagent's notice would carry the id of
  // its own session and escape the filter above.
  expect(notices.map(({ kind }) => kind)).not.toContain('subtask')
})

test.each([
  ['when it has run empty', 'One', 'completion', 3],
  ['when a failure lets the rest of it wait', '/show error', 'error', 1],
])('a queue is told of once, %s', async (_when, first, kind, sent) => {
  const sessionID = await createSession()
  const queue = `/api/message-queue/sessions/${sessionID}`
  // Holding the queue until all three items are in it keeps the first run from ending, and being
  // told of, before the others have arrived.
  await send('PUT', `${queue}/hold`, { held: true })
  for (const text of [first, 'Two', 'Three']) {
    const item = { content: text, text, attachments: [], sendConfig: { providerID: model.providerID, modelID: model.id } }
    await send('POST', `${queue}/items`, { directory, item })
  }
  await send('PUT', `${queue}/hold`, { held: false })
  await eventually(() => kindsOf(sessionID)).toEqual([kind])
  // Counts what was really sent: all three texts when the queue runs empty, only the first when
  // that one fails.
  expect((await client.message.list({ sessionID })).data.filter(({ type }) => type === 'user')).toHaveLength(sent)
})

test("the user's template is filled in; an empty text is the built-in one, an unknown name stays", async () => {
  // Every object inherits "constructor", so this name shows that only the readers' own names are
  // filled in.
  const completion = { title: '', message: '{project_name}, {worktree}, {branch}, {agent_name}, {model_name}, {constructor}' }
  const projects = [{ id: 'any', path: directory, label: 'The Harbor' }]
  await server.services.settings.change({ projects, notificationTemplates: { ...builtIn, completion } })
  const sessionId = await createSession()
  await show(sessionId, 'markdown')
  const body = 'The Harbor, harbor, tide, build, instant, {constructor}'
  await eventually(() => noticesOf(sessionId)).toMatchObject([{ title: 'Done: Bread', body }])
})
