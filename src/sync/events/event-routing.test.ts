import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { pause } from '../../lib/pause'
import type { MessageRecord, MessageWithParts } from '../../runtime/opencode/records'
import { captureRuntime } from '../../runtime/runtime-guard'
import { ChildStoreRegistry } from '../directories/child-store-registry'
import { EventRouter } from './event-routing'
import { registerSessionForgetting } from '../forget-session'
import { MessageLoader, setMessageLoader } from '../messages/message-loader'

let registry: ChildStoreRegistry
let router: EventRouter

beforeEach(() => {
  registry = new ChildStoreRegistry({ seedsSessions: () => false })
  registry.ensureChild('/held', { bootstrap: false })
  router = new EventRouter({
    registry,
    runtime: captureRuntime(),
    onDirectoryEvents() {},
    onPartChange() {},
    onMessageEnd() {},
    claimPermission: () => null,
    onGlobalForm() {},
    onServerConnected() {},
  })
})

afterEach(() => setMessageLoader(null))

test('messages that are taken back while the history is read do not come back with it', async () => {
  const [kept, gone] = ['m1', 'm2'].map((id, index): MessageWithParts => {
    return { info: { id, sessionID: 's', role: 'user', time: { created: index } } as MessageRecord, parts: [] }
  })
  let history = [gone!, kept!]
  const loader = new MessageLoader(registry, {
    runtimeKey: '',
    client: {
      async getSessionMessages() {
        const items = [...history]
        await pause(5)
        return { items, cursor: {} }
      },
    },
  })
  setMessageLoader(loader)
  const target = { directory: '/held', sessionID: 's' }
  void loader.ensure(target)
  history = [kept!]
  router.route('/held', [{ type: 'session.revert.committed', properties: { sessionID: 's', to: 'm2' } }])
  await expect.poll(() => loader.getSnapshot(target).status).toBe('ready')
  expect(registry.getState('/held')!.message.s).toEqual([kept!.info])
})

test('a session that is deleted elsewhere is forgotten, whether its folder is held or not', () => {
  const forget = vi.fn()
  registerSessionForgetting('composer-draft', forget)
  for (const directory of ['/held', '/other']) {
    router.route(directory, [{ type: 'session.deleted', properties: { sessionID: `of ${directory}` } }])
  }
  expect(forget.mock.calls.map(([{ directory, sessionId }]) => [directory, sessionId])).toEqual([
    ['/held', 'of /held'], ['/other', 'of /other'],
  ])
})
