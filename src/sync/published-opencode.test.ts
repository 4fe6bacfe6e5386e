import { mkdir, mkdtemp, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { OpenCode, type OpenCodeClient, type SessionMessageInfo, type V2Event } from '@opencode/client'
import { SessionMessage } from '@opencode/schema/session-message'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { readEnvironment } from '../../server/environment'
import { eventDefinitions, examplesOf } from '../../server/opencode/test-published/published-calls'
import { PublishedOpenCode } from '../../server/opencode/test-published/published-opencode'
import { type RunningServer, startServer } from '../../server/start'
import { convertSessionMessage } from '../runtime/opencode/conversion/convert-message'
import { unwrapOpenCodePayload } from '../runtime/opencode/conversion/event-translation'
import { ChildStoreRegistry } from './directories/child-store-registry'
import { createTestRouter } from './events/test-event-router'
import { MessageLoader } from './messages/message-loader'
import { describeWindow, installTestNetwork, openSession, openWindow, type TestWindow, useServer } from './test-window'

// The window's copy of an OpenCode that is known by its published schemas alone.

vi.setConfig({ testTimeout: 60_000 })

let root: string
let project: string
let openCode: PublishedOpenCode
let server: RunningServer
let client: OpenCodeClient
/**
 * Only the window that a test leaves open; it is closed after each test, also when that test
 * fails.
 */
let page: TestWindow | undefined

beforeAll(async () => {
  // The temporary folder can lie behind a symbolic link. Resolving it gives one spelling of the
  // path, which matters because folders are compared as strings.
  root = await realpath(await mkdtemp(join(tmpdir(), 'morvalen-published-')))
  project = join(root, 'project')
  await mkdir(project)
  // Has to run before the server starts, whose environment needs its address.
  openCode = await new PublishedOpenCode().start()
  // Port 0 lets the system choose a free port; the server's address is read afterwards.
  const environment = { PORT: '0', MORVALEN_DATA_DIR: join(root, 'data'), OPENCODE_URL: openCode.address }
  server = await startServer(readEnvironment(environment), { info() {}, warn() {} })
  await server.services.openCode.waitUntilReady(30_000)
  client = OpenCode.make({ baseUrl: openCode.address })
  installTestNetwork()
  useServer(server.address)
}, 60_000)

afterEach(() => {
  page?.close()
  page = undefined
})

afterAll(async () => {
  // The server goes first, while the OpenCode it is connected to still answers; the folder with
  // its data goes last.
  await server.close()
  await openCode.stop()
  vi.unstubAllGlobals()
  await rm(root, { recursive: true, force: true, maxRetries: 3 })
})

test('a session shows the same whether it was watched or read afterwards', async () => {
  // Open before the session exists, so this window learns of the prompts and the shell command
  // while they happen.
  page = openWindow(project)
  const { id } = await client.session.create({ location: { directory: project } })
  await openSession(page, project, id)
  await client.session.prompt({ sessionID: id, text: 'First' })
  await client.session.shell({ sessionID: id, command: 'ls' })
  await client.session.prompt({ sessionID: id, text: 'Second' })

  // Opened after the last prompt, so this one has to read the history. What it shows is the
  // measure for the first window.
  const fresh = openWindow(project, { isOwn: false })
  await openSession(fresh, project, id)
  const expected = describeWindow(fresh, project, [id])!
  fresh.close()
  const roles = expected.histories[0]!.map(({ message }) => message.role)
  // Makes sure that the comparison below is not one of two empty histories: each prompt brings a
  // user and an assistant message, the command a shell message.
  expect(roles).toEqual(['user', 'assistant', 'shell', 'user', 'assistant'])
  // Events may still be on their way, so the watching window is asked until it agrees.
  await expect.poll(() => describeWindow(page!, project, [id]), { timeout: 20_000 }).toStrictEqual(expected)
  expect(openCode.faults).toEqual([])
})

test('a history keeps the order in which OpenCode tells it, whatever its messages hold', async () => {
  const messages = examplesOf(SessionMessage.Info, 500) as SessionMessageInfo[]
  // Ids that are unique but out of order: 7919 shares no factor with 500, so the first three are
  // msg_0, msg_419 and msg_338. Sorting by id anywhere on the way would show up in the comparison.
  const history = messages.map((message, index) => ({ ...message, id: `msg_${(index * 7_919) % 500}` }))
  const items = history.flatMap((message) => {
    const converted = convertSessionMessage(message, 's')
    return converted ? { info: converted.message, parts: converted.parts } : []
  })
  const registry = new ChildStoreRegistry({ seedsSessions: () => false })
  const getSessionMessages = async () => ({ items, cursor: {} })
  const loader = new MessageLoader(registry, { runtimeKey: 'test', client: { getSessionMessages } })
  await loader.ensure({ directory: project, sessionID: 's' })
  expect(registry.getState(project)!.message.s?.map(({ id }) => id)).toEqual(
    history.filter(({ type }) => type !== 'idle').map(({ id }) => id),
  )
  // Guards the examples themselves: the order is only proven for kinds of message that occur among
  // them.
  expect(new Set(history.map(({ type }) => type)).size).toBe(11)
})

test('every kind of event finds its way, in whatever order and however much it leaves out', () => {
  // Errors that are caught and logged would otherwise pass unnoticed; the spy turns them into a
  // failure below.
  const failures = vi.spyOn(console, 'error').mockImplementation(() => {})
  const registry = new ChildStoreRegistry({ seedsSessions: () => false })
  const store = registry.ensureChild(project, { bootstrap: false })
  const router = createTestRouter(registry)
  // All about the same few things, so that they meet.
  const ids: Record<string, string> = { sessionID: 'ses_1', assistantMessageID: 'msg_1', messageID: 'msg_1', inboxID: 'msg_2', to: 'msg_2' }
  const told = new Set<string>()
  for (let round = 1; round <= 6; round++) {
    for (const definition of eventDefinitions) {
      // The way through JSON leaves plain data, as it would arrive over the network, and the
      // reviver replaces the listed ids at any depth.
      const events = JSON.parse(JSON.stringify(examplesOf(definition, 3, round)), (key, value) => ids[key] ?? value) as V2Event[]
      for (const event of events) {
        told.add(event.type)
        router.route(project, unwrapOpenCodePayload(event, project).events)
      }
    }
  }
  expect(failures.mock.calls).toEqual([])
  failures.mockRestore()
  // Fails when a definition yields no event of its own type, which would leave that kind untested.
  expect(told.size).toBe(eventDefinitions.length)
  // Whatever the events brought, messages may only be filed under the one session they name.
  expect(Object.keys(store.getState().message)).toEqual(['ses_1'])
})
