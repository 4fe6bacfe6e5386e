/*
 * Starts one agent in a temporary folder and sends it calls through the strict client, while a
 * stubbed `fetch` and a reader of the event stream record what passes. The plans and scripts come
 * first and fill `requests`, `extraFields`, `eventTypes` and `eventFailures`. The later tests
 * judge what was gathered there, so they depend on the written order and fail when run alone.
 */
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { V2Event } from '@opencode/client'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { readEventStream } from '../../opencode/link/event-reader'
import {
  checkEvent,
  listExtraEventFields,
  listExtraFields,
  publishedCalls,
  type PublishedRequest,
  readCall,
} from '../../opencode/test-published/published-calls'
import type { RunningAgent } from '../agent'
import { startAgent } from '../start-agent'
import { temporaryFolder } from '../test-agent'
import { catalogGroups } from './catalog-calls'
import { kernelGroups } from './kernel-calls'
import { connectStrictly, type StrictClient } from './strict-client'

// Every call that the agent answers, sent by the published client, which refuses whatever differs from the published form.

/** What the agent gives beyond that form, by call or event. Whoever talks to it must get on without. */
const beyondPublished = {
  'provider.list': ['machineCredentials'],
  // Of a command that a signal ended.
  'session.messages': ['signal'],
}

let folder: Awaited<ReturnType<typeof temporaryFolder>>
let agent: RunningAgent
let client: StrictClient
let directory = ''
const eventTypes = new Set<string>()
const eventFailures: string[] = []
const stopped = new AbortController()
const authorization = `Basic ${btoa('opencode:a secret')}`
/** Whether permissions and forms are answered as they come. */
let answering = false
/** One request for each call, as the published client sends it. */
const requests = new Map<string, PublishedRequest>()
/** By call or event, what is not published of it. */
const extraFields = new Map<string, Set<string>>()

/**
 * Adds to what is already known of the name, since a later answer can bring other fields than an
 * earlier one. A name without extra fields gets no entry.
 */
function noteExtraFields(name: string, fields: string[]): void {
  if (fields.length > 0) extraFields.set(name, new Set([...(extraFields.get(name) ?? []), ...fields]))
}

/**
 * Taken before the stub goes in, so that the stub does not call itself. The completeness test also
 * uses it to probe calls without marking them as sent.
 */
const send = globalThis.fetch

beforeAll(async () => {
  vi.stubGlobal('fetch', (target: string | URL, init: RequestInit = {}) => {
    // A body of bytes is decoded; a string body is recorded as ''.
    const body = typeof init.body === 'object' && init.body ? Buffer.from(init.body as Uint8Array).toString() : ''
    const request = { method: init.method ?? 'GET', url: new URL(target), body }
    const name = readCall(request)?.name
    if (!name) return send(target, init)
    // A later request of the same name replaces the earlier one, so the refusal test starts from
    // the last.
    requests.set(name, request)
    return send(target, init).then(async (answer) => {
      const isJson = answer.ok && answer.headers.get('content-type')?.includes('json')
      // A body can be read only once, so a clone is examined and the client gets the unread
      // answer.
      if (isJson) noteExtraFields(name, listExtraFields(request, await answer.clone().json()))
      return answer
    })
  })
  folder = await temporaryFolder()
  directory = join(folder.path, 'project')
  await mkdir(directory)
  const secret = 'a secret'
  agent = await startAgent({ port: 0, dataDirectory: join(folder.path, 'data'), secret, workingDirectory: directory })
  client = await connectStrictly(agent.url, secret)
  // Waits until the stream is open, so that the first test misses no event. The reader runs on
  // until `stopped` aborts it; its rejection at that point no longer matters, because the promise
  // is already settled.
  await new Promise<void>((onOpen, reject) => {
    readEventStream({ url: agent.url, authorization }, { onOpen, onEvent, signal: stopped.signal }).catch(reject)
  })
})

function onEvent(json: string): void {
  const event = JSON.parse(json) as V2Event
  const { type, data } = event
  eventTypes.add(type)
  try {
    checkEvent(event)
  } catch (error) {
    // Gathered instead of thrown, because no test awaits this callback. The list is never emptied,
    // so one bad event also fails the later tests that look at it.
    eventFailures.push(`${type}: ${String(error)}`)
  }
  // The many small pieces of an answer are all alike.
  if (!type.endsWith('.delta')) noteExtraFields(type, listExtraEventFields(event))
  // During the plans, questions stay open here; from the scripts on they are answered at once.
  if (!answering) return
  if (type === 'permission.asked') void client.permission.reply({ sessionID: data.sessionID, requestID: data.id, decision: 'once' })
  if (type === 'form.created') void client.session.form.cancel({ sessionID: data.form.sessionID, formID: data.form.id })
}

afterAll(async () => {
  vi.unstubAllGlobals()
  // Ends the event stream before the agent closes, so that this connection is not still open then.
  stopped.abort()
  await agent.close()
  await folder.remove()
})

// Both records are merged by name: a group named the same in both would run only the catalog plan.
test.each(Object.entries({ ...kernelGroups, ...catalogGroups }))('the strict client accepts %s', async (_name, plan) => {
  await plan(client, { directory, url: agent.url })
  expect(eventFailures).toEqual([])
})

// Together they send every kind of event that a run can bring.
test.each(['day', 'permission', 'question', 'background', 'background-subagent', 'retry', 'error', 'compact'])(
  'the strict client accepts what the script %s leaves behind',
  async (name) => {
    answering = true
    const { session, message } = client
    const { id: sessionID } = await session.create({ location: { directory }, model: { providerID: 'demonstration', id: 'instant' } })
    await session.command({ sessionID, name: 'show', text: name })
    await session.wait({ sessionID })
    expect((await message.list({ sessionID })).data.length).toBeGreaterThan(1)
    // The items are not needed; reading the log to its end makes the client check them.
    for await (const _event of session.log({ sessionID })) continue
    expect(eventFailures).toEqual([])
  },
)

test('no call that the agent answers was left out, and the events came through', async () => {
  const answered = await Promise.all(
    publishedCalls.map(async ({ name, method, path }) => {
      // Parameters of the path become `x`, so a known call may well fail, but with a tagged error.
      // The body of a good answer is left unread, since that of the event stream does not end by
      // itself; `stopped` cuts it off.
      const response = await send(`${agent.url}${path.replace(/:\w+/g, 'x')}`, {
        method,
        headers: { authorization },
        signal: stopped.signal,
      })
      // Only what it has has errors of the published kind.
      const isKnown = response.ok || (await response.text()).includes('_tag')
      return isKnown && !requests.has(name) && name !== 'generate.textLegacy' ? [name] : []
    }),
  )
  // The event stream is the one call expected to be missing from `requests`; `onEvent` checks its
  // events instead.
  expect(answered.flat()).toEqual(['event.subscribe'])
  expect([...eventTypes]).toEqual(
    expect.arrayContaining(['server.connected', 'session.created', 'session.text.delta', 'session.step.ended']),
  )
})

test('what the agent gives beyond the published form stands in one list', () => {
  const found = [...extraFields].map(([name, fields]) => [name, [...fields].sort()])
  expect(found.length).toBeGreaterThan(0)
  // The list is the received side: a name that was found must stand in it with exactly the same
  // fields, in sorted order. An entry that nothing brought up does not fail the test.
  expect(beyondPublished).toMatchObject(Object.fromEntries(found))
})

test('the agent refuses what the published form refuses', async () => {
  const taken: string[] = []
  let refused = 0
  // The copy is needed because the `fetch` below runs through the stub, which can replace entries
  // of `requests` during the loop.
  for (const [name, { method, url, body }] of [...requests]) {
    const input = body ? (JSON.parse(body) as Record<string, unknown>) : {}
    for (const field of Object.keys(input)) {
      // `undefined` disappears in `JSON.stringify`, so this also tries the request without the
      // field.
      for (const value of [undefined, 'nonsense', 'msg_1', 'evt_1', -1, true, [{}], {}]) {
        const spoiled = { method, url, body: JSON.stringify({ ...input, [field]: value }) }
        // A value that the published form accepts for this field proves nothing and is not sent.
        if (!readCall(spoiled)?.refusal) continue
        const headers = { 'content-type': 'application/json', authorization }
        const { status } = await fetch(url, { method, headers, body: spoiled.body })
        refused += 1
        if (status !== 400) taken.push(`${name} ${field}: ${JSON.stringify(value)} ${status}`)
      }
    }
  }
  expect(taken).toEqual([])
  // Guards against a pass in which hardly anything was tried.
  expect(refused).toBeGreaterThan(100)
})

// `%00` decodes to a NUL character, which no path can hold; the answer has to be 400 and not a
// failure of the server.
test.each([['a folder with a NUL', '/api/vcs?location%5Bdirectory%5D=%2Fa%00b']])('%s is the mistake of who asks', async (_name, path) => {
  const answer = await fetch(agent.url + path, { headers: { authorization } })
  expect(answer.status).toBe(400)
})
