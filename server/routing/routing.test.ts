import { OpenCode, type OpenCodeClient } from '@opencode/client'
import { once } from 'node:events'
import { mkdtemp, realpath, rm, stat } from 'node:fs/promises'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { json } from 'node:stream/consumers'
import { inspect } from 'node:util'
import { afterAll, beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import type { RoutingConfig } from '../../src/contract/routing'
import { startAgent } from '../agent/start-agent'
import { readEnvironment } from '../environment'
import { generatePath } from '../opencode/experimental-calls'
import { watchCalls } from '../opencode/test-calls'
import { eventually, sendJson } from '../opencode/test-opencode'
import { type RunningServer, startServer } from '../start'

vi.setConfig({ testTimeout: 30_000, hookTimeout: 30_000 })

let folder: string
let agent: Awaited<ReturnType<typeof startAgent>>
let server: RunningServer
const faults: string[] = []
let client: OpenCodeClient
let url: string
const logged: string[] = []
const notices: [type: string, properties: Record<string, unknown>][] = []
const noticesOf = (kind: string) => notices.filter(([type]) => type === `morvalen:routing.${kind}`).map(([, properties]) => properties)

// ---- a classifier that says what the test wants

const asked: { authorization?: string; text: string }[] = []
let respond: (response: ServerResponse, text: string) => void
const say = (response: ServerResponse, content: unknown) => {
  sendJson(response, { choices: [{ message: { content: `\`\`\`json\n${JSON.stringify(content)}\n\`\`\`` } }] })
}
const classifier = createServer(async (request, response) => {
  const { messages } = (await json(request)) as { messages: { content: string }[] }
  if (!request.url?.endsWith('1/chat/completions')) return sendJson(response, {}, 404)
  asked.push({ authorization: request.headers.authorization, text: messages.at(-1)!.content })
  respond(response, messages.at(-1)!.content)
})

async function openServer(): Promise<void> {
  const environment = readEnvironment({ PORT: '0', MORVALEN_DATA_DIR: join(folder, 'data'), OPENCODE_URL: agent.url })
  server = await startServer({ ...environment, workingDirectory: folder }, { info() {}, warn: (...line) => logged.push(inspect(line)) })
  watchCalls(server.services.openCode, faults)
  await server.services.openCode.waitUntilReady(10_000)
  vi.spyOn(server.services.notices, 'publish').mockImplementation((...notice) => void notices.push(notice))
  client = OpenCode.make({ baseUrl: server.address })
}

async function send(method: string, path: string, body?: object) {
  const response = await fetch(server.address + path, { method, body: JSON.stringify(body) })
  return { status: response.status, body: await response.json() }
}
const routing = (method: string, path = '', body?: object) => send(method, `/api/morvalen/routing${path}`, body)

const demonstration = (modelID: string) => ({ providerID: 'demonstration', modelID })
const plain = { builtin: false, enabled: true, name: '', description: '', model: null, variant: null, agent: null }
const config: RoutingConfig = {
  enabled: true,
  fallback: { model: demonstration('instant'), variant: 'low' },
  categories: [
    { ...plain, id: 'design', model: demonstration('instant'), variant: 'high', agent: 'plan' },
    { ...plain, id: 'small', variant: 'medium' },
    { ...plain, id: 'unused', enabled: false, model: demonstration('swift') },
  ],
}

beforeAll(async () => {
  folder = await realpath(await mkdtemp(join(tmpdir(), 'morvalen-routing-')))
  vi.stubEnv('OPENCODE_CONFIG_DIR', join(folder, 'config'))
  agent = await startAgent({ port: 0, dataDirectory: join(folder, 'agent'), secret: null, workingDirectory: folder })
  await once(classifier.listen(0, '127.0.0.1'), 'listening')
  url = `http://127.0.0.1:${(classifier.address() as AddressInfo).port}/v1`
  await openServer()
})
beforeEach(async () => {
  await routing('PUT', '/custom-endpoint', { url, model: 'small', key: 'key-secret' })
  await routing('PUT', '/classifier', { source: 'custom' })
  await routing('PUT', '/config', config)
  respond = (response, text) => say(response, { category: /design|small|unused/.exec(text)?.[0] ?? null })
  asked.length = notices.length = 0
})
afterAll(async () => {
  await server.close()
  await agent.close()
  classifier.close()
  await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  expect(faults).toEqual([])
})

const newSession = async () => (await client.session.create({ location: { directory: folder } })).id

describe('the settings', () => {
  test('outlive the server, and their secrets are neither answered nor logged', async () => {
    const { body: saved } = await routing('PUT', '/config', config)
    expect(saved).toMatchObject({ autoReady: true, config, customEndpoint: { url, keyPresent: true } })
    expect(noticesOf('updated')).toEqual([{ available: true, autoReady: true }])
    await server.close()
    await openServer()
    expect((await routing('GET')).body).toEqual(saved)
    expect((await send('GET', '/api/config/settings')).body.routingFeatureAvailable).toBe(true)
    expect(JSON.stringify([saved, logged])).not.toContain('-secret')
    if (process.platform !== 'win32') expect((await stat(join(folder, 'data', 'routing.json'))).mode & 0o077).toBe(0)
  })

  test.each([
    ['PUT', '/config', { ...config, enabled: false }, false, 'custom'],
    ['PUT', '/config', { ...config, fallback: null }, false, 'custom'],
    ['PUT', '/config', { ...config, categories: config.categories.slice(1) }, false, 'custom'],
    ['PUT', '/classifier', { source: 'off' }, false, null],
    ['PUT', '/classifier', { source: 'brightloom' }, true, 'custom'],
    ['DELETE', '/custom-endpoint', undefined, false, null],
  ])('say what works after %s %s (%#)', async (method, path, body, autoReady, effective) => {
    expect((await routing(method, path, body)).body).toMatchObject({ autoReady, classifier: { effective } })
  })

  test.each([
    ['/config', { ...config, categories: [config.categories[0], config.categories[0]] }],
    ['/classifier', { source: 'other' }],
    ['/custom-endpoint', { url: 'file:///etc/passwd', model: 'small' }],
    ['/custom-endpoint', { url: 'https://me:secret@example.org', model: 'small' }],
    ['/custom-endpoint', { url: 'https://example.org', model: 'small', key: 'two\nlines' }],
  ])('refuse nonsense at %s (%#)', async (path, body) => {
    const before = await routing('GET')
    expect((await routing('PUT', path, body)).status).toBe(400)
    expect(await routing('GET')).toEqual(before)
  })

  test('give the stored key only to the address that it was stored for', async () => {
    const other = { url: url.replace('v1', 'other1/chat/completions'), model: 'large' }
    await routing('POST', '/test', { endpoint: other })
    await routing('PUT', '/custom-endpoint', { url, model: 'large' })
    expect((await routing('POST', '/test')).body).toEqual({ ok: true, source: 'custom', model: 'large', ms: expect.any(Number) })
    await routing('PUT', '/custom-endpoint', other)
    await routing('POST', '/test')
    expect(asked.map(({ authorization }) => authorization)).toEqual([undefined, 'Bearer key-secret', undefined])
  })

  test.each<[object, (response: ServerResponse) => void]>([
    [{ reason: 'http', status: 401 }, (response) => sendJson(response, {}, 401)],
    [{ reason: 'http', status: 307 }, (response) => response.writeHead(307, { location: `${url}/elsewhere` }).end()],
    [{ reason: 'unparsable' }, (response) => response.end('<h1>Welcome</h1>')],
    [{ reason: 'unparsable' }, (response) => say(response, { answer: 42 })],
    [{ reason: 'network' }, (response) => response.destroy()],
  ])('a test tells what is wrong with the classifier: %o', async (trouble, answer) => {
    respond = answer
    expect(await routing('POST', '/test')).toMatchObject({ status: 200, body: { ok: false, source: 'custom', ...trouble } })
  })

  test('reach a provider that OpenCode has the key for through OpenCode', async () => {
    const model = (id: string, output: number) => {
      return { id, providerID: 'openrouter', enabled: true, capabilities: { output: ['text'] }, cost: [{ output }] }
    }
    const answers: Record<string, unknown> = {
      '/api/provider': [{ id: 'openrouter', activation: 'auto' }],
      '/api/integration': [{ id: 'openrouter', connections: [{}] }],
      '/api/model': [model('large', 15), model('tiny', 1)],
      [generatePath]: { text: '{"category": "quick"}' },
    }
    const request = vi.spyOn(server.services.openCode, 'request').mockImplementation(async (path) => Response.json({ data: answers[path] }))
    onTestFinished(() => request.mockRestore())
    await routing('PUT', '/classifier', { source: 'openrouter' })
    expect((await routing('POST', '/test')).body).toMatchObject({ ok: true, source: 'openrouter', model: 'tiny' })
    request.mockRejectedValue(new Error('OpenCode is away'))
    expect((await routing('GET')).body.classifier.effective).toBe('openrouter')
    await routing('DELETE', '/custom-endpoint')
    expect((await routing('PUT', '/classifier', { source: 'custom' })).body.classifier.effective).toBeNull()
  })
})

describe('the automatic model', () => {
  const switchToAuto = (sessionID: string) => client.session.switchModel({ sessionID, model: { providerID: 'morvalen', id: 'auto' } })

  async function choiceAfter(sessionID: string, text: string) {
    await client.session.prompt({ sessionID, text, resume: false })
    const { model, agent } = await client.session.get({ sessionID })
    return { variant: model?.variant, id: model?.id, agent }
  }

  test.each([
    ['a design', 'design', { variant: 'high', agent: 'plan' }],
    ['something small', 'small', { variant: 'low' }],
    ['something unused', null, { variant: 'low' }],
    ['anything else', null, { variant: 'low' }],
  ])('takes what fits "%s"', async (text, categoryId, choice) => {
    const sessionId = await newSession()
    await switchToAuto(sessionId)
    expect(await choiceAfter(sessionId, text)).toMatchObject({ id: 'instant', ...choice })
    const decision = { sessionId, categoryId, model: demonstration('instant'), agent: null, ownAgent: 'build' }
    expect(noticesOf('decision')).toEqual([{ ...decision, ...choice }])
  })

  test('lends the agent of a category for one prompt, and keeps what the user chooses', async () => {
    const sessionID = await newSession()
    await switchToAuto(sessionID)
    expect(await choiceAfter(sessionID, 'a design')).toMatchObject({ agent: 'plan' })
    expect((await routing('GET')).body.lentAgents).toMatchObject({ [sessionID]: { agent: 'plan', own: 'build' } })
    expect(await choiceAfter(sessionID, 'a second design')).toMatchObject({ agent: 'plan' })
    expect(await choiceAfter(sessionID, 'anything else')).toMatchObject({ agent: 'build' })
    await choiceAfter(sessionID, 'a third design')
    const settled = noticesOf('agent-settled').length
    await client.session.switchAgent({ sessionID, agent: 'plan' })
    expect(noticesOf('agent-settled').slice(settled)).toEqual([{ sessionId: sessionID }])
    expect(await choiceAfter(sessionID, 'anything else')).toMatchObject({ agent: 'plan' })
    await client.session.switchAgent({ sessionID, agent: 'build' })
    await choiceAfter(sessionID, 'a fourth design')
    expect(await client.session.fork({ sessionID })).toMatchObject({ agent: 'build' })
    await choiceAfter(sessionID, 'one more design')
    await client.session.switchModel({ sessionID, model: { providerID: 'demonstration', id: 'swift' } })
    expect(await choiceAfter(sessionID, 'a fifth design')).toMatchObject({ id: 'swift', agent: 'build' })
  })

  test('lends the agent of a category by its new name', async () => {
    await send('POST', '/api/config/agents/artist', { system: 'Draw.', mode: 'all' })
    const [design, ...others] = config.categories
    await routing('PUT', '/config', { ...config, categories: [{ ...design, agent: 'artist' }, ...others] })
    notices.length = 0
    expect(await send('PATCH', '/api/config/agents/artist', { renameTo: 'painter' })).toMatchObject({ status: 200 })
    // A window that didn't hear of it would write the old name back.
    expect(noticesOf('updated')).toEqual([{ available: true, autoReady: true }])
    const sessionID = await newSession()
    await switchToAuto(sessionID)
    expect(await choiceAfter(sessionID, 'a design')).toMatchObject({ agent: 'painter' })
  })

  test('takes nothing that OpenCode no longer has', async () => {
    const [design, ...others] = config.categories
    await routing('PUT', '/config', { ...config, categories: [{ ...design, model: demonstration('gone'), agent: 'gone' }, ...others] })
    const sessionID = await newSession()
    await switchToAuto(sessionID)
    expect(await choiceAfter(sessionID, 'a design')).toMatchObject({ id: 'instant', variant: 'low', agent: 'build' })
    await routing('PUT', '/config', { ...config, fallback: { model: demonstration('gone'), variant: null } })
    const refused = await send('POST', `/api/session/${sessionID}/prompt`, { text: 'anything else', resume: false })
    expect(refused).toMatchObject({ status: 409, body: { code: 'provider-needs-key' } })
  })

  test('holds over a restart and a failing classifier, until another model is chosen', async () => {
    const sessionID = await newSession()
    await switchToAuto(sessionID)
    await server.close()
    await openServer()
    respond = (response) => sendJson(response, {}, 500)
    expect(await choiceAfter(sessionID, 'a design')).toMatchObject({ id: 'instant', variant: 'low' })
    await client.session.switchModel({ sessionID, model: { providerID: 'demonstration', id: 'swift' } })
    expect(await choiceAfter(sessionID, 'a design')).toMatchObject({ id: 'swift' })
    expect(asked).toHaveLength(1)
    await expect(switchToAuto('ses_unknown')).rejects.toMatchObject({ _tag: 'SessionNotFoundError' })
  })

  test('chooses for a queued message', async () => {
    const sessionID = await newSession()
    const sendConfig = { providerID: 'morvalen', modelID: 'auto', agent: 'build' }
    const item = { content: 'a design', text: 'a design', attachments: [], sendConfig }
    await send('POST', `/api/message-queue/sessions/${sessionID}/items`, { directory: folder, item })
    const session = () => client.session.get({ sessionID })
    await eventually(session).toMatchObject({ outcome: 'succeeded', agent: 'plan', model: { id: 'instant', variant: 'high' } })
  })
})

test.each([
  ['/api/model', 'provider-needs-key'],
  ['/api/agent', 'agent-gone'],
])('nothing is sent to another one in place of what is gone from %s', async (list, code) => {
  const { openCode } = server.services
  const sessionID = await newSession()
  await client.session.switchModel({ sessionID, model: { providerID: 'demonstration', id: 'instant' } })
  const ask = openCode.request.bind(openCode)
  const request = vi.spyOn(openCode, 'request')
  onTestFinished(() => request.mockRestore())
  request.mockImplementation(async (path, init) => (path === list ? Response.json({ data: [] }) : ask(path, init)))
  for (const [call, body] of Object.entries({ prompt: { text: 'Go on' }, command: { name: 'show', text: '' }, compact: {} }))
    expect(await send('POST', `/api/session/${sessionID}/${call}`, body)).toMatchObject({ status: 409, body: { code } })
  expect((await client.message.list({ sessionID })).data.filter(({ type }) => type === 'user')).toEqual([])
  // A slow OpenCode is no reason to refuse.
  request.mockImplementation(async (path, init) => (path === list ? Response.json({}, { status: 503 }) : ask(path, init)))
  expect(await send('POST', `/api/session/${sessionID}/prompt`, { text: 'Go on', resume: false })).toMatchObject({ status: 200 })
})

describe('the safety check', () => {
  const harmless = { verdict: 'harmless', risk: 0.1, kind: '' }
  const setMode = (sessionID: string, mode: string) => send('PUT', `/api/permission-auto-accept/sessions/${sessionID}`, { mode })
  const openRequests = async (sessionID: string) => (await client.permission.list({ sessionID })).map(({ id }) => id)

  async function askPermission(command: string) {
    const sessionID = await newSession()
    await setMode(sessionID, 'safety')
    const { id } = await client.permission.create({ sessionID, action: 'shell', resources: [command] })
    onTestFinished(() => client.session.remove({ sessionID }))
    return { sessionID, id }
  }

  test('allows what is harmless', async () => {
    respond = (response) => say(response, harmless)
    const { sessionID } = await askPermission('npm test')
    await eventually(() => openRequests(sessionID)).toEqual([])
    expect(asked.map(({ text }) => JSON.parse(text))).toMatchObject([{ projectFolder: folder, resources: ['npm test'] }])
  })

  test.each([
    ['risky', 'rm -r ~', { verdict: 'risky', risk: 0.1, kind: 'Deletes files' }, 'permission-held', { score: 0.1, kind: 'Deletes files' }],
    ['doubtful', 'make', { ...harmless, risk: 0.5 }, 'permission-held', { score: 0.5 }],
    ['without a verdict', 'make', { risk: 0 }, 'safety-skipped', { error: 'The answer of the classifier cannot be read.' }],
    ['too long to be shown whole', 'x'.repeat(30_000), harmless, 'safety-skipped', { error: 'The request is too long to be checked.' }],
  ])('leaves to the user what is %s', async (_name, command, answer, kind, notice) => {
    respond = (response) => say(response, answer)
    const { sessionID, id } = await askPermission(command)
    await eventually(() => noticesOf(kind)).toMatchObject([notice])
    expect(await openRequests(sessionID)).toEqual([id])
  })

  test('allows nothing once the user has gone back to being asked', async () => {
    const publish = vi.spyOn(server.services.stream, 'publish')
    const held: ServerResponse[] = []
    respond = (response) => held.push(response)
    const { sessionID, id } = await askPermission('npm test')
    await eventually(() => held).toHaveLength(1)
    await setMode(sessionID, 'ask')
    say(held[0]!, harmless)
    await eventually(() => publish.mock.calls.map(([{ type }]) => type)).toContain('morvalen:permission-auto-accept.left-for-user')
    expect(await openRequests(sessionID)).toEqual([id])
  })
})
