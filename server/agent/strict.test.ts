/*
 * Sends groups of calls through a recording client to a real agent, while a loop in the background
 * reads the event stream. The groups run first, then scripted runs, and the last test checks what
 * they have left in `strict.accepted` and `eventTypes`, so it cannot pass when run alone.
 */
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { RunningAgent } from './agent'
import { catalogGroups } from './catalog/strict-groups'
import { kernelGroups } from './groups/strict-groups'
import { startAgent } from './start-agent'
import { connectStrictly, type RecordingClient } from './strict-client'
import { temporaryFolder } from './test-agent'

// Every call of the published client, with the real agent behind it. The client refuses whatever differs from the
// published form by one field.

let folder: Awaited<ReturnType<typeof temporaryFolder>>
let agent: RunningAgent
let strict: RecordingClient
let directory = ''
const eventTypes = new Set<string>()
/**
 * Set by the background loop, which no test awaits. The tests compare it with null, or an event
 * that the client refuses would go unnoticed.
 */
let eventFailure: unknown = null
/** Whether permissions and forms are answered as they come. */
let answering = false

beforeAll(async () => {
  folder = await temporaryFolder()
  directory = join(folder.path, 'project')
  await mkdir(directory)
  agent = await startAgent({ port: 0, dataDirectory: join(folder.path, 'data'), secret: 'a secret', workingDirectory: directory })
  strict = await connectStrictly(agent.url, 'a secret')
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
  await agent.close()
  await folder.remove()
})

// In the merged object a catalogue group would silently replace a kernel group of the same name.
test.each(Object.entries({ ...kernelGroups, ...catalogGroups }))('the strict client accepts %s', async (_name, plan) => {
  await plan(strict.client, { directory, url: agent.url })
  expect(eventFailure).toBeNull()
})

// Together they send every kind of event that a run can bring.
test.each(['day', 'permission', 'question', 'background', 'background-subagent', 'retry', 'error', 'compact'])(
  'the strict client accepts what the script %s leaves behind',
  async (name) => {
    // These runs have nobody else to answer them, so the loop does it from here on. It is off
    // while the groups run, because they reply to their own requests and the loop could get there
    // first.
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
  // Calls whose names begin with `pty.` are exempt. Any other operation of the client that was
  // never accepted is named in the failure.
  const left = strict.operations.filter((name) => !strict.accepted.has(name) && !name.startsWith('pty.'))
  expect(left).toEqual([])
  expect([...eventTypes]).toEqual(expect.arrayContaining(['server.connected', 'session.created', 'session.text.delta', 'session.step.ended']))
})
