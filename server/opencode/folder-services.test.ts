/*
 * Follows a folder whose configuration is to be read again while a session works there: first
 * through a whole server in front of a published OpenCode, then through a hand-made link that
 * sends an event at an exact moment. In the first test the client speaks to OpenCode directly, so
 * its list of tool servers shows whether the folder has been dropped yet. In the second, `active`
 * decides what the link answers about sessions, and `dropped` collects the folders that were to be
 * read anew.
 */
import { mkdir, mkdtemp, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { OpenCode } from '@opencode/client'
import { expect, it, onTestFinished } from 'vitest'
import { agentToolServerName } from '../../src/contract/agent-tools'
import { readEnvironment } from '../environment'
import { startServer } from '../start'
import { createFolderServices } from './folder-services'
import type { OpenCodeEvent, OpenCodeLink } from './link/open-code-link'
import { PublishedOpenCode } from './test-published/published-opencode'

it('a changed configuration stops nobody at work, and the agent keeps our tools', async () => {
  const root = await realpath(await mkdtemp(join(tmpdir(), 'morvalen-folders-')))
  onTestFinished(() => rm(root, { recursive: true, force: true, maxRetries: 5 }))
  const directory = join(root, 'project')
  await mkdir(directory)
  const openCode = await new PublishedOpenCode().start()
  onTestFinished(() => openCode.stop())
  const environment = readEnvironment({ PORT: '0', MORVALEN_DATA_DIR: join(root, 'data'), OPENCODE_URL: openCode.address })
  const server = await startServer({ ...environment, workingDirectory: root }, { info() {}, warn() {} })
  onTestFinished(() => server.close())
  await server.services.openCode.waitUntilReady(10_000)

  const client = OpenCode.make({ baseUrl: openCode.address })
  const location = { directory }
  const tools = async () => (await client.mcp.list({ location })).data.map(({ name }) => name)
  const session = await client.session.create({ location })
  await expect.poll(tools).toEqual([agentToolServerName])
  // A marker: it is added at run time and stands in no file, so it vanishes when OpenCode drops
  // the folder.
  await client.mcp.add({ location, server: 'old', config: { type: 'local', command: ['old'] } })

  await client.session.prompt({ sessionID: session.id, text: 'Wait for me' })
  const headers = { 'x-opencode-directory': directory, 'content-type': 'application/json' }
  const body = JSON.stringify({ scope: 'project', mode: 'all', description: 'Reads' })
  const saved = await fetch(`${server.address}/api/config/agents/reader`, { method: 'POST', headers, body })
  expect(await saved.json()).toMatchObject({ message: expect.stringContaining('when the sessions at work are done') })
  expect(await client.session.active()).toHaveProperty(session.id)
  expect(await tools()).toContain('old')

  // The change still waits when the connection was lost in between.
  const isBack = new Promise<void>((resolve) => void server.services.openCode.onGap(() => resolve()))
  // After a gap the waiting folders are compared with the sessions at work once more; this one is
  // still busy and has to go on waiting.
  openCode.breakStreams()
  await isBack

  await client.session.interrupt({ sessionID: session.id })
  await expect.poll(tools).toEqual([agentToolServerName])
})

it('takes no folder for idle while OpenCode can’t tell, and misses no end', async () => {
  let tell: (event: Pick<OpenCodeEvent, 'type'>) => void = () => {}
  let active: object | null = null
  const dropped: unknown[] = []
  const request = async (path: string, { method, directory }: { method?: string; directory?: string } = {}) => {
    if (method === 'DELETE') return Response.json(dropped.push(directory))
    if (path !== '/api/session/active') return Response.json({ data: { location: { directory: '/project' } } })
    if (!active) return new Response(null, { status: 503 })
    const answer = Response.json({ data: active })
    // The session is done before its folder is known.
    const isOver = Object.keys(active).length > 0
    // The answer above already holds `ses_1`, but the end is told before `renew` receives it. No
    // folder is waiting at that moment, so the event does nothing; only the second look at the end
    // of `renew` finds the folder idle.
    active = {}
    if (isOver) tell({ type: 'session.execution.succeeded' })
    return answer
  }
  const openCode = { request, onGap() {}, onEvent: (listener: typeof tell) => (tell = listener) } as unknown as OpenCodeLink
  const folders = createFolderServices({ openCode, stream: { publish() {} }, log: { info() {}, warn() {} } })

  // Busy folders are asked for before anything is dropped, so the 503 leaves the folder alone.
  await expect(folders.renew('/project')).rejects.toThrow('503')
  expect(dropped).toEqual([])
  active = { ses_1: {} }
  // The first answer named the folder busy. `renew` does not wait for the later drop, hence the
  // polling.
  expect(await folders.renew('/project')).toBe(false)
  await expect.poll(() => dropped).toEqual(['/project'])
})
