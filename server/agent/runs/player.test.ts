/*
 * Plays prompts against one running demonstration agent and checks what they leave in the
 * conversation: messages, states of tool calls and the outcome of the session. The agent is opened
 * once for all tests, so files, settings and permission replies changed by one test reach the next
 * ones unless they are put back. Where a test needs to act in the middle of a run, it sends the
 * prompt, waits for an event and only then interferes.
 */
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { files } from '../scripts/demonstration-files'
import { scripts } from '../scripts/scripts'
import { openEntries, openDemonstration, toolCalls, type TestDemonstration } from './test-demonstration'

let agent: TestDemonstration
beforeAll(async () => {
  // The capitals matter: a later test searches for these words in lower case.
  agent = await openDemonstration({ 'README.md': 'With AN UNUSUAL WORD in it\n', 'docs/bread.md': 'Flour\n' })
})
afterAll(() => agent.close())

describe('every script', () => {
  // The scripts share the files below morvalen-demo/, so they play one after another.
  test.each(scripts.map((script) => script.name))('%s plays to its end and leaves nothing open', async (name) => {
    // `stream` alone gets parameters: `stream 1 200` is split into the name and `['1', '200']`.
    const { session, messages } = await agent.play(`/show ${name}${name === 'stream' ? ' 1 200' : ''}`)
    // These three are meant to end in an error, so for them a failed session is the right end.
    const fails = ['error', 'long-error', 'signed-out'].includes(name)
    expect(session.outcome).toBe(fails ? 'failed' : 'succeeded')
    expect(openEntries(messages)).toEqual([])
    const last = messages.findLast((message) => message.type === 'assistant')
    expect(last).toMatchObject({ finish: fails ? 'error' : 'stop' })
    if (name === 'move') expect(messages.filter(({ type }) => type === 'location-switched')).toHaveLength(2)
    if (name !== 'day') return
    // The test that the agent runs really fails before the change and passes after it.
    const runs = toolCalls(messages).filter((call) => call.name === 'shell')
    // An array must match in length too, so this asks for exactly two commands, the failing one
    // first.
    expect(runs.map((call) => call.state)).toMatchObject([{ metadata: { exit: 1 } }, { metadata: { exit: 0 } }])
  })
})

test('a refusal ends the call, not the run', async () => {
  // The reply belongs to the shared agent. It is deleted before the expectations, so that one that
  // fails does not leave the refusal to later tests.
  agent.replies.external_directory = 'reject'
  const { session, messages } = await agent.play('read /')
  delete agent.replies.external_directory
  expect(session.outcome).toBe('succeeded')
  expect(toolCalls(messages)[0]?.state).toMatchObject({ status: 'error', error: { type: 'permission.refused' } })
})

test.each(['read @README.md', 'list files in @docs/'])('%j finds what is mentioned', async (text) => {
  const { messages } = await agent.play(text)
  expect(toolCalls(messages)).toMatchObject([{ state: { status: 'completed' } }])
})

test('a script that may not change files says so, not what it would have done', async () => {
  // Scripts played earlier may have left files here. The folder is built anew with three files, so
  // that it is certain which ones the scripts below can find.
  await rm(join(agent.project, 'morvalen-demo'), { recursive: true, force: true })
  await mkdir(join(agent.project, 'morvalen-demo/recipes'), { recursive: true })
  for (const path of [
    'morvalen-demo/recipes/scale.mjs',
    'morvalen-demo/recipes/scale.test.mjs',
    'morvalen-demo/recipes/settings.json',
  ] as const) {
    await writeFile(join(agent.project, path), files[path])
  }
  const config = join(agent.userConfig, 'opencode.json')
  // The agent is running already, so the test also relies on this rule being taken up without a
  // restart.
  await writeFile(config, JSON.stringify({ permissions: [{ action: 'edit', resource: '*', effect: 'deny' }] }))
  // The first two have their files and fail at their own changes, the others for want of a file.
  for (const name of ['edit', 'day', 'output', 'large-file']) {
    const { messages } = await agent.play(`/show ${name}`)
    const text = 'I cannot go on: The rules of this agent do not allow it.'
    // The name is compared with itself only to show in a failure which script it was. The finish
    // is `stop`, not `error`, because `respond` catches the hindrance and tells it as text.
    expect([name, messages.at(-1)]).toMatchObject([name, { content: [{ type: 'text', text }], finish: 'stop' }])
  }
  // Left in place, the rule would also deny the changes that `/show day` makes in the tests below.
  await rm(config)
})

test('plain requests are carried out, everything else is quoted with its attachments', async () => {
  const { messages } = await agent.play('search for "an unusual word"')
  expect(toolCalls(messages)).toMatchObject([
    { name: 'grep', state: { status: 'completed', content: [{ text: 'README.md:1:With AN UNUSUAL WORD in it' }] } },
  ])

  const session = await agent.newSession()
  // The bytes are no picture, which does not matter: `introduce` goes by name and MIME type and
  // never looks at the content.
  const uri = `data:image/png;base64,${Buffer.from('not really').toString('base64')}`
  await agent.client.session.prompt({ sessionID: session.id, text: 'What is this?', files: [{ uri, name: 'oven.png' }] })
  await agent.client.session.wait({ sessionID: session.id })
  const answer = JSON.stringify((await agent.messages(session.id)).at(-1))
  expect(answer).toContain('> What is this?')
  expect(answer).toContain('oven.png')
})

test('an interrupt at any moment leaves a conversation that can go on', async () => {
  await Promise.all(
    [40, 150, 400, 900, 1300, 1700, 2100, 2500].map(async (delay) => {
      const session = await agent.newSession('swift')
      await agent.send('/show day', session)
      await pause(delay)
      await agent.client.session.interrupt({ sessionID: session.id })
      await agent.client.session.wait({ sessionID: session.id })
      expect(openEntries(await agent.messages(session.id))).toEqual([])
      // The script may have begun subagents by then. Their sessions have entries of their own,
      // which the interrupt has to close as well.
      const children = await agent.client.session.list({ parentID: session.id })
      for (const child of children.data) expect(openEntries(await agent.messages(child.id))).toEqual([])

      // The same session gets another prompt: its success shows that the interrupted run blocks
      // nothing after it.
      await agent.client.session.switchModel({ sessionID: session.id, model: { providerID: 'demonstration', id: 'instant' } })
      expect((await agent.play('list files', session)).session.outcome).toBe('succeeded')
    }),
  )
})

test('what the user sends meanwhile is answered before the script goes on', async () => {
  const session = await agent.newSession()
  await agent.send('/show day', session)
  // Waits for the first tool call, so that the message arrives while the script is under way and
  // not before it has begun.
  await agent.until((event) => event.type === 'session.tool.called' && event.data.sessionID === session.id)
  await agent.client.session.prompt({ sessionID: session.id, text: 'read README.md', delivery: 'steer' })
  await agent.client.session.wait({ sessionID: session.id })
  const messages = await agent.messages(session.id)
  const steered = messages.findIndex((message) => message.type === 'user' && message.text === 'read README.md')
  // Calls made before the message are cut off: the first one after it has to be the answer to it.
  expect(toolCalls(messages.slice(steered))[0]).toMatchObject({ name: 'read', state: { input: { path: 'README.md' } } })
  // The last call belongs to the script again, which shows that it was resumed and not replaced by
  // the answer.
  expect(toolCalls(messages).at(-1)?.name).toBe('todo')
})

test('background work reports back and wakes the session', async () => {
  const session = await agent.newSession()
  await agent.play('/show background', session)
  await agent.play('/show background-subagent', session)
  // A set of ids, so that an entry seen twice counts once. The test goes on when four different
  // ones have been delivered.
  const reports = new Set<unknown>()
  await agent.until((event) => {
    if (event.type === 'session.inbox.delivered' && event.data.sessionID === session.id) reports.add(event.data.inboxID)
    return reports.size === 4
  })
  // A delivered report still has to be answered, so the messages are read only when the session
  // has come to rest.
  await agent.client.session.wait({ sessionID: session.id })
  const messages = await agent.messages(session.id)
  const synthetic = messages.flatMap((message) => (message.type === 'synthetic' ? [message] : []))
  expect(synthetic.find((message) => message.metadata?.source === 'shell')).toMatchObject({
    text: expect.stringContaining('Done'),
    metadata: { status: 'exited', exit: 0 },
  })
  expect(synthetic.find((message) => message.metadata?.source === 'subagent')).toMatchObject({ metadata: { state: 'completed' } })
  expect(messages.at(-1)?.type).toBe('assistant')
})

test('a blocking command goes on in the background when the user sends it there', async () => {
  const session = await agent.newSession('swift')
  // The sleep keeps the command running long enough to be sent to the background.
  await agent.send('run sleep 1.5 && echo slept', session)
  // Before this event there is no command yet that could be sent there.
  await agent.until((event) => event.type === 'shell.created' && event.data.info.metadata.sessionID === session.id)
  await agent.client.session.background({ sessionID: session.id })
  await agent.client.session.wait({ sessionID: session.id })
  const [call] = toolCalls(await agent.messages(session.id))
  expect(call?.state).toMatchObject({ status: 'completed', metadata: { background: true } })
  // The call was complete while the command went on. Its end arrives separately, as a synthetic
  // entry in the inbox.
  await agent.until(
    (event) => event.type === 'session.inbox.enqueued' && event.data.sessionID === session.id && event.data.item.type === 'synthetic',
  )
})
