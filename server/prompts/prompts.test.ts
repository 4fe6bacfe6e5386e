/*
 * Starts an agent and a server on one temporary folder, sends prompts through the server's
 * `prompts` service and reads from the agent what its sessions received. Both are started once and
 * shared, while the tests work in sessions of their own. Where a queue has to stand still, the
 * `show` command opens a form that keeps the session busy, because delivery waits until a session
 * rests.
 */
import { OpenCode, type OpenCodeClient, type SessionMessageInfo } from '@opencode/client'
import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { startAgent } from '../agent/start-agent'
import { readEnvironment } from '../environment'
import type { LeftItem } from '../queue/queue-book'
import { type RunningServer, startServer } from '../start'

vi.setConfig({ testTimeout: 30_000 })

const model = { providerID: 'demonstration', modelID: 'instant' }
let root: string
let directory: string
let server: RunningServer
let agent: Awaited<ReturnType<typeof startAgent>>
let client: OpenCodeClient

beforeAll(async () => {
  // The system's temporary folder may lie behind a link, as on macOS. With the real path, all
  // sides name the same folder.
  root = await realpath(await mkdtemp(join(tmpdir(), 'prompts-')))
  directory = join(root, 'project')
  // Has to be set before the agent and the server start, so that both can find the snippet and the
  // skill written below.
  vi.stubEnv('OPENCODE_CONFIG_DIR', join(root, 'config'))
  await mkdir(join(root, 'config', 'snippets'), { recursive: true })
  await mkdir(join(root, 'config', 'skills', 'tidy'), { recursive: true })
  await mkdir(directory)
  await writeFile(join(root, 'config', 'snippets', 'care.md'), 'Work with care.')
  await writeFile(join(root, 'config', 'skills', 'tidy', 'SKILL.md'), '---\nname: tidy\ndescription: Tidies up\n---\nSweep.')
  await writeFile(join(directory, 'notes.md'), 'Remember the milk.')
  await writeFile(join(root, 'key.md'), 'Secret')
  // A harmless name inside the project for a file outside of it: the first test expects that it is
  // not attached.
  await symlink(join(root, 'key.md'), join(directory, 'readme.md'))
  agent = await startAgent({ port: 0, dataDirectory: join(root, 'agent'), secret: null, workingDirectory: directory })
  // Port 0 lets the system choose a free one. The agent starts first, because its address is
  // needed here.
  const environment = readEnvironment({ PORT: '0', MORVALEN_DATA_DIR: join(root, 'data'), OPENCODE_URL: agent.url })
  server = await startServer({ ...environment, workingDirectory: directory }, { info() {}, warn() {} })
  // Queues are delivered only while OpenCode is ready.
  await server.services.openCode.waitUntilReady(10_000)
  client = OpenCode.make({ baseUrl: agent.url, headers: { 'x-opencode-directory': encodeURIComponent(directory) } })
})

// The server goes first, so that it doesn't lose its agent while it still runs. The folder goes
// last, when nobody uses it any more.
afterAll(async () => {
  await server.close()
  await agent.close()
  await rm(root, { recursive: true, force: true, maxRetries: 5 })
})

/**
 * Repeats the check until it no longer throws. It gives up before the test's own 30 seconds are
 * over, so the last failed expectation is what gets reported.
 */
const eventually = <Value>(check: () => Promise<Value>) => vi.waitFor(check, { timeout: 15_000 })

async function promptsOf(sessionID: string): Promise<Extract<SessionMessageInfo, { type: 'user' }>[]> {
  return (await client.message.list({ sessionID, order: 'asc' })).data.filter((message) => message.type === 'user')
}

test('a session begins with its prompt as a window would send it, once', async () => {
  const id = 'ses_given0001'
  // Of the three mentions only notes.md may become a file: readme.md leads out of the project and
  // gone.md doesn't exist. In the text all three stay as typed, and just the snippet is replaced.
  const prompt = { text: '/tidy @notes.md, @readme.md and @gone.md. #care', model, requestId: 'run-1' }
  const metadata = { morvalen: { kind: 'scheduled' } }
  const started = await server.services.prompts.start({ id, directory, title: 'Nightly', metadata, permissionMode: 'auto', prompt })
  expect(server.services.permissionModes.modeOf('', id)).toBe('auto')
  // The same `id` and `requestId` again, as after a crash: the answer has to name the first item,
  // not a second one.
  expect(await server.services.prompts.start({ id, directory, title: 'Nightly', metadata, prompt })).toEqual(started)
  expect(server.services.sessions.metadata(id)).toEqual(metadata)
  const [sent] = await eventually(async () => {
    const prompts = await promptsOf(id)
    expect(prompts).toHaveLength(1)
    return prompts
  })
  expect(sent).toMatchObject({
    text: '/tidy @notes.md, @readme.md and @gone.md. Work with care.',
    files: [{ name: 'notes.md' }],
    skills: [{ name: 'tidy' }],
  })
})

test('a prompt follows what waits already, and its sender learns what became of it', async () => {
  const { prompts, queues } = server.services
  const left: LeftItem[] = []
  // The prompts below bring no model, so theirs is taken from the session.
  const { id: sessionID } = await client.session.create({ location: { directory }, model: { providerID: 'demonstration', id: 'instant' } })
  const stop = queues.onLeft((item) => item.sessionId === sessionID && left.push(item))
  await client.session.command({ sessionID, name: 'show', text: 'form' })
  // While there is no form yet, reading `id` throws, which makes `eventually` try again.
  const formID = await eventually(async () => (await client.session.form.list({ sessionID }))[0]!.id)
  const scheduledTask = { projectId: 'p', taskId: 't' }
  await prompts.send(sessionID, { text: 'first' })
  const dropped = await prompts.send(sessionID, { text: 'second', scheduledTask })
  const last = await prompts.send(sessionID, { text: 'third' })
  await queues.change(sessionID, (queue) => ({ ...queue, items: queue.items.filter(({ id }) => id !== dropped.itemId) }))
  // A null `promptId` tells that the item left without being sent. Its `scheduledTask` comes
  // along, so that the sender can recognize it.
  expect(left).toEqual([{ sessionId: sessionID, item: expect.objectContaining({ id: dropped.itemId, scheduledTask }), promptId: null }])
  await client.session.form.cancel({ sessionID, formID })
  const sent = await eventually(async () => {
    // The first user message belongs to the `show` command.
    const found = (await promptsOf(sessionID)).slice(1)
    expect(found.map(({ text }) => text)).toEqual(['first', 'third'])
    return found
  })
  // An item is removed only after its prompt has arrived, so this news may come later than the
  // message itself.
  await eventually(async () => expect(left.at(-1)).toMatchObject({ item: { id: last.itemId }, promptId: sent[1]!.id }))
  stop()
})

test('what can never go out is refused at once', async () => {
  const { prompts, queues } = server.services
  const prompt = { text: 'Go', model, agent: 'nobody' }
  // The agent is checked before the session is created, so no empty session is left behind.
  await expect(prompts.start({ directory, prompt })).rejects.toThrow('“nobody” is no longer there')
  const { id } = await client.session.create({ location: { directory } })
  const items = Array.from({ length: 20 }, (_, index) => {
    return { id: `${index}`, createdAt: 0, content: 'x', text: 'x', attachments: [], sendConfig: model }
  })
  await client.session.command({ sessionID: id, name: 'show', text: 'form' })
  // The form has to be open before the queue is filled. Otherwise the first item could go out and
  // leave room for one more.
  await eventually(async () => expect(await client.session.form.list({ sessionID: id })).toHaveLength(1))
  await queues.change(id, () => ({ directory, items }))
  await expect(prompts.send(id, { text: 'one more' })).rejects.toThrow('20 messages wait')
  // The refusal is thrown inside the queue's update, so the items stay as they were.
  expect(queues.queueOf(id).items).toHaveLength(20)
  await queues.change(id, () => ({ directory, items: [] }))
})
