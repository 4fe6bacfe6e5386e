import type { ModelInfo } from '@opencode/client'
import { mkdir, mkdtemp, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { projectIdForPath } from '../../src/contract/projects'
import { generateWith } from '../config/models/small-model'
import { readEnvironment, type Environment } from '../environment'
import type { Services } from '../services'
import { syncSessionKnowledge } from '../sessions/session-knowledge'
import { startServer } from '../start'
import { createOpenCodeLink } from './link/link'
import { watchCalls } from './test-calls'
import { eventually, TestOpenCode } from './test-opencode'
import { PublishedOpenCode } from './test-published/published-opencode'

it('does without the calls that OpenCode may drop', async () => {
  const openCode = await new TestOpenCode().start()
  onTestFinished(() => openCode.stop())
  const credentials = { user: 'opencode', password: openCode.password }
  const link = createOpenCodeLink({
    environment: { openCodeUrl: openCode.address, openCodeCredentials: credentials } as Environment,
    log: { info() {}, warn() {} },
  })
  onTestFinished(() => link.close())
  await link.waitUntilReady(10_000)

  const generate = () =>
    generateWith(link, { providerID: 'quarry', id: 'granite' } as ModelInfo, { system: '', prompt: 'Hi' }, null, AbortSignal.timeout(5_000))
  await expect(generate()).rejects.toMatchObject({ status: 404 })
  openCode.answer('POST /api/experimental/generate/text', { data: { text: 'Hello' } })
  expect(await generate()).toBe('Hello')

  openCode.answer('GET /api/session/ses_1', { data: { location: { directory: '/' } } })
  openCode.answer('POST /api/session/ses_1/synthetic', { data: {} })
  let memory = 'Tabs'
  const synchronize = () =>
    syncSessionKnowledge(
      {
        openCode: link,
        sessions: { metadata: () => ({}) },
        settings: { read: () => ({}) },
        knowledge: { textsFor: async () => ({ 'morvalen.memory': { text: memory, rest: '' } }) },
        folders: { prepare: async () => {} },
      } as unknown as Services,
      'ses_1',
    )
  await synchronize()
  await synchronize()
  memory = 'Spaces'
  await synchronize()
  const told = openCode.seen.filter(({ url }) => url.endsWith('/synthetic')).map(({ body }) => JSON.parse(body))
  expect(told).toEqual(['Tabs', 'Spaces'].map((text) => ({ text: expect.stringContaining(text), resume: false })))
})

it('whatever the server asks of OpenCode by itself is published, to the last field', async () => {
  const root = await realpath(await mkdtemp(join(tmpdir(), 'morvalen-calls-')))
  onTestFinished(() => rm(root, { recursive: true, force: true, maxRetries: 5 }))
  const directory = join(root, 'project')
  await mkdir(directory)
  const openCode = await new PublishedOpenCode().start()
  onTestFinished(() => openCode.stop())
  const environment = readEnvironment({ PORT: '0', MORVALEN_DATA_DIR: join(root, 'data'), OPENCODE_URL: openCode.address })
  const server = await startServer({ ...environment, workingDirectory: root }, { info() {}, warn() {} })
  onTestFinished(() => server.close())
  const { services } = server
  await services.openCode.waitUntilReady(10_000)
  const { faults, names } = watchCalls(services.openCode)
  const call = async (method: string, path: string, body?: object) => {
    const headers = { 'x-opencode-directory': directory, 'content-type': 'application/json' }
    const response = await fetch(server.address + path, { method, headers, body: body && JSON.stringify(body) })
    const text = await response.text()
    expect([path, response.status < 300 ? '' : text]).toEqual([path, ''])
    return text && JSON.parse(text)
  }

  const projectId = projectIdForPath(directory)
  await services.settings.change({
    projects: [{ id: projectId, path: directory }],
    responseStyleEnabled: true,
    responseStylePreset: 'concise',
  })
  await call('PATCH', `/api/projects/${projectId}/environment`, { variables: { TOKEN: 'hush hush' } })
  const {
    data: { id },
  } = await call('POST', '/api/session', { location: { directory }, metadata: { morvalen: { kind: 'review' } } })
  await call('PUT', `/api/permission-auto-accept/sessions/${id}`, { mode: 'auto', directory })
  const sendConfig = { providerID: 'quarry', modelID: 'granite', agent: 'build' }
  const queue = (text: string, more = {}) => {
    return call('POST', `/api/message-queue/sessions/${id}/items`, { directory, item: { content: text, text, sendConfig, ...more } })
  }
  await queue('Ask for permission', { context: [{ kind: 'synthetic', text: 'A note' }], skills: ['bake'] })
  await queue('/count the files')
  await eventually(async () => (await services.activity.stateOf(id)) === 'resting' && services.queues.queueOf(id).items.length).toBe(0)
  await services.settings.change({ responseStyleEnabled: false })
  await call('POST', '/api/session-knowledge/sync', { sessionId: id, directory })
  await call('POST', '/api/small-model/generate', { system: 'Be brief', prompt: 'Name this' })
  await call('POST', '/api/config/skills/bake', { description: 'Bakes', instructions: 'Bake', scope: 'project' })
  const { sessionId } = await services.prompts.start({ directory, title: 'Other', prompt: { text: 'Wait' } })
  await call('GET', '/api/session/stats')
  await call('DELETE', `/api/session/${sessionId}`)

  expect(faults).toEqual([])
  expect(openCode.faults).toEqual([])
  // So that none of them is left out one day without a word.
  expect([...names]).toEqual(
    expect.arrayContaining([
      'session.environment',
      'session.permission.reply',
      'session.switchModel',
      'session.switchAgent',
      'session.synthetic',
      'session.prompt',
      'session.command',
      'session.instructions.entry.list',
      'session.instructions.entry.put',
      'session.inbox.list',
      'session.messages',
      'generate.textLegacy',
      'mcp.add',
      'debug.location.evict',
      'config.get',
      'session.create',
      'session.remove',
      'project.list',
    ]),
  )
})
