/*
 * Starts a test server with a chosen manner, talks to it through the published client, and checks
 * both the answers and the list of faults it kept. `open` gives each test its own server and a
 * titled session, and has the server stopped when the test ends.
 */
import { OpenCode, type SessionMessageAssistant } from '@opencode/client'
import { expect, onTestFinished, test } from 'vitest'
import { type Manner, PublishedOpenCode } from './published-opencode'

// What it can be asked to be like, for those who test with it.

async function open(manner: Partial<Manner>) {
  const openCode = await new PublishedOpenCode(manner).start()
  onTestFinished(() => openCode.stop())
  const client = OpenCode.make({ baseUrl: openCode.address })
  const { id: sessionID } = await client.session.create({ location: { directory: '/project' }, title: 'Kept' })
  return { openCode, client, sessionID }
}

test.each([false, true])('says what has happened, however much it leaves out: %s', async (isTerse) => {
  const { openCode, client, sessionID } = await open({ isTerse })
  await client.session.prompt({ sessionID, text: 'Hello' })
  const list = async () => (await client.message.list({ sessionID, order: 'asc' })).data
  // The whole turn for this text runs before the prompt is answered, since `#work` awaits nothing
  // on its way.
  await expect.poll(async () => (await list()).map(({ type }) => type)).toEqual(['user', 'assistant', 'idle'])
  const answer = (await list())[1] as SessionMessageAssistant
  expect(answer).toMatchObject({
    time: { completed: expect.any(Number) },
    content: expect.arrayContaining([{ type: 'text', text: 'That is all.' }]),
  })
  // Token counts are not among the `telling` fields, so a terse server drops them, while the
  // completion time, content, outcome and title stay.
  expect(answer.tokens === undefined).toBe(isTerse)
  expect(await client.session.get({ sessionID })).toMatchObject({ title: 'Kept', outcome: 'succeeded' })
  expect(openCode.faults).toEqual([])
})

test('an older one has no newer calls, and an unknown one is a fault', async () => {
  const { openCode, client } = await open({ version: '2.0.12', delay: 5 })
  expect((await client.server.info()).version).toBe('2.0.12')
  await expect(client.generate.text({ prompt: 'Hello' })).rejects.toThrow()
  expect((await fetch(`${openCode.address}/api/experimental/generate`, { method: 'POST', body: '{"prompt":"Hello"}' })).status).toBe(200)
  await fetch(`${openCode.address}/api/health`)
  // Faults are in the order of the calls: 2.0.12 is below the 2.3.0 that `generate.text` needs.
  expect(openCode.faults).toEqual(['POST /api/experimental/generate/text: there is no such call', 'GET /api/health: there is no such call'])
})
