import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { OpenCode } from '@opencode-ai/client'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { listExtraEventFields, listExtraFields, type PublishedRequest, readCall } from '../../opencode/test-published/published-calls'
import type { RunningAgent } from '../agent'
import { startAgent } from '../start-agent'
import { temporaryFolder } from '../test-agent'
import { beyondPublished } from './beyond-published'
import { catalogGroups } from './catalog-calls'
import { kernelGroups } from './kernel-calls'
import { connectStrictly, type RecordingClient } from './strict-client'

// Every call of the published client, with the real agent behind it. The client refuses whatever differs from the
// published form by one field.

let folder: Awaited<ReturnType<typeof temporaryFolder>>
let agent: RunningAgent
let strict: RecordingClient
let directory = ''
const eventTypes = new Set<string>()
let eventFailure: unknown = null
/** Whether permissions and forms are answered as they come. */
let answering = false
/** One request for each call, as the published client sends it. */
const requests = new Map<string, PublishedRequest>()
/** By call or event, what is not published of it. */
const extraFields = new Map<string, Set<string>>()

function noteExtraFields(name: string, fields: string[]): void {
  if (fields.length > 0) extraFields.set(name, new Set([...(extraFields.get(name) ?? []), ...fields]))
}

beforeAll(async () => {
  const send = globalThis.fetch
  vi.stubGlobal('fetch', (target: string | URL, init: RequestInit = {}) => {
    const body = typeof init.body === 'object' && init.body ? Buffer.from(init.body as Uint8Array).toString() : ''
    const request = { method: init.method ?? 'GET', url: new URL(target), body }
    const name = readCall(request)?.name
    if (!name) return send(target, init)
    requests.set(name, request)
    return send(target, init).then(async (answer) => {
      const isJson = answer.ok && answer.headers.get('content-type')?.includes('json')
      if (isJson) noteExtraFields(name, listExtraFields(request, await answer.clone().json()))
      return answer
    })
  })
  folder = await temporaryFolder()
  directory = join(folder.path, 'project')
  await mkdir(directory)
  agent = await startAgent({ port: 0, dataDirectory: join(folder.path, 'data'), secret: 'a secret', workingDirectory: directory })
  strict = await connectStrictly(agent.url, 'a secret')
  void (async () => {
    const headers = { authorization: `Basic ${btoa('opencode:a secret')}` }
    for await (const event of OpenCode.make({ baseUrl: agent.url, headers }).event.subscribe()) {
      // The many small pieces of an answer are all alike.
      if (!event.type.endsWith('.delta')) noteExtraFields(event.type, listExtraEventFields(event))
    }
  })().catch(() => {})
  const { event, permission, form } = strict.client
  void (async () => {
    for await (const { type, data } of event.subscribe()) {
      eventTypes.add(type)
      if (!answering) continue
      if (type === 'permission.asked') await permission.reply({ sessionID: data.sessionID, requestID: data.id, reply: 'once' })
      if (type === 'form.created') await form.cancel({ sessionID: data.form.sessionID, formID: data.form.id })
    }
  })().catch((error: unknown) => (eventFailure = error))
})

afterAll(async () => {
  vi.unstubAllGlobals()
  await agent.close()
  await folder.remove()
})

test.each(Object.entries({ ...kernelGroups, ...catalogGroups }))('the strict client accepts %s', async (_name, plan) => {
  await plan(strict.client, { directory, url: agent.url })
  expect(eventFailure).toBeNull()
})

// Together they send every kind of event that a run can bring.
test.each(['day', 'permission', 'question', 'background', 'background-subagent', 'retry', 'error', 'compact'])(
  'the strict client accepts what the script %s leaves behind',
  async (name) => {
    answering = true
    const { session, message } = strict.client
    const { id: sessionID } = await session.create({ location: { directory }, model: { providerID: 'demonstration', id: 'instant' } })
    await session.command({ sessionID, command: 'show', arguments: name })
    await session.wait({ sessionID })
    expect((await message.list({ sessionID })).data.length).toBeGreaterThan(1)
    for await (const _event of session.log({ sessionID })) continue
    expect(eventFailure).toBeNull()
  },
)

test('no call of the client was left out, and the events came through', () => {
  const left = strict.operations.filter((name) => !strict.accepted.has(name) && !name.startsWith('pty.'))
  expect(left).toEqual([])
  expect([...eventTypes]).toEqual(expect.arrayContaining(['server.connected', 'session.created', 'session.text.delta', 'session.step.ended']))
})

test('what the agent gives beyond the published form stands in one list', () => {
  const found = [...extraFields].map(([name, fields]) => [name, [...fields].sort()])
  expect(found.length).toBeGreaterThan(2)
  expect(beyondPublished.fields).toMatchObject(Object.fromEntries(found))
})

test('the agent refuses what the published form refuses', async () => {
  const taken: string[] = []
  let refused = 0
  for (const [name, { method, url, body }] of [...requests]) {
    const input = body ? (JSON.parse(body) as Record<string, unknown>) : {}
    for (const field of Object.keys(input)) {
      for (const value of [undefined, 'nonsense', 'msg_1', 'evt_1', -1, true, [{}], {}]) {
        const spoiled = { method, url, body: JSON.stringify({ ...input, [field]: value }) }
        if (!readCall(spoiled)?.refusal) continue
        const headers = { 'content-type': 'application/json', authorization: `Basic ${btoa('opencode:a secret')}` }
        const { status } = await fetch(url, { method, headers, body: spoiled.body })
        refused += 1
        if (status !== 400) taken.push(`${name} ${field}: ${JSON.stringify(value)} ${status}`)
      }
    }
  }
  expect(taken).toEqual([])
  expect(refused).toBeGreaterThan(100)
})

test.each([
  ['a path with a NUL', '/api/fs/read/a%00b'],
  ['a name that no disk takes', `/api/fs/read/${'n'.repeat(4_000)}`],
  ['a folder with a NUL', '/api/vcs?location%5Bdirectory%5D=%2Fa%00b'],
])('%s is the mistake of who asks', async (_name, path) => {
  const answer = await fetch(agent.url + path, { headers: { authorization: `Basic ${btoa('opencode:a secret')}` } })
  expect(answer.status).toBe(400)
})
