/*
 * Sends OpenCode events through a router and checks what the folder stores, the message loader and
 * the session folders hold afterwards. The registry is made anew for each test, and the loaders
 * get a client that answers from memory. The router finds the loader through what setMessageLoader
 * has set, so a test that needs one sets it before routing. Where order matters, the history's
 * answer is held back until events have overtaken it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { pause } from '../../lib/pause'
import type { OpenCodeEvent } from '../../runtime/opencode/events'
import type { MessageRecord, MessageWithParts, SessionRecord } from '../../runtime/opencode/records'
import { ChildStoreRegistry } from '../directories/child-store-registry'
import type { EventRouter } from './event-routing'
import { registerSessionForgetting } from '../forget-session'
import { MessageLoader, setMessageLoader } from '../messages/message-loader'
import { createTestRouter } from './test-event-router'

let registry: ChildStoreRegistry
let router: EventRouter

beforeEach(() => {
  registry = new ChildStoreRegistry({ seedsSessions: () => false })
  // '/held' has a store from the start; a path such as '/other' takes the router's way for folders
  // without one.
  registry.ensureChild('/held', { bootstrap: false })
  router = createTestRouter(registry)
})

// The loader is shared by the whole module, so one left behind would take part in the next test's
// routing.
afterEach(() => setMessageLoader(null))

test('messages that are taken back while the history is read do not come back with it', async () => {
  const [kept, gone] = ['m1', 'm2'].map((id, index): MessageWithParts => {
    return { info: { id, sessionID: 's', role: 'user', time: { created: index } } as MessageRecord, parts: [] }
  })
  let history = [kept!, gone!]
  const loader = new MessageLoader(registry, {
    runtimeKey: '',
    client: {
      async getSessionMessages() {
        // The answer is fixed before the pause, so a reading that begins with both messages
        // returns both even when history is cut down during the wait.
        const items = [...history]
        await pause(5)
        return { items, cursor: {} }
      },
    },
  })
  setMessageLoader(loader)
  const target = { directory: '/held', sessionID: 's' }
  // Not awaited, since the event has to arrive while this reading is still under way.
  void loader.ensure(target)
  history = [kept!]
  router.route('/held', [{ type: 'session.revert.committed', properties: { sessionID: 's', to: 'm2' } }])
  await expect.poll(() => loader.getSnapshot(target).status).toBe('ready')
  expect(registry.getState('/held')!.message.s).toEqual([kept!.info])
})

test('what was sent from here has arrived once OpenCode tells of it, context included and also if that is nothing new', () => {
  const loader = new MessageLoader(registry, { runtimeKey: '', client: { getSessionMessages: async () => ({ items: [], cursor: {} }) } })
  setMessageLoader(loader)
  const target = { directory: '/held', sessionID: 's' }
  const sent = ['synthetic', 'user'].map((role) => ({ id: role, sessionID: 's', role, time: { created: 1 } }) as MessageRecord)
  for (const message of sent) loader.optimisticAdd({ ...target, message, parts: [] })
  for (const info of sent) {
    // Two messages are under way, then one, then none: isSending must stay true until the last is
    // confirmed.
    expect(loader.isSending(target)).toBe(true)
    // The copy has the same values as the message added here, so the store may see no change; the
    // confirmation must come all the same.
    router.route('/held', [{ type: 'message.updated', properties: { info: { ...info } } }])
  }
  expect(loader.isSending(target)).toBe(false)
})

test('a session that is deleted elsewhere is forgotten, whether its folder is held or not', () => {
  const forget = vi.fn()
  registerSessionForgetting('composer-draft', forget)
  for (const directory of ['/held', '/other']) {
    router.route(directory, [{ type: 'session.deleted', properties: { sessionID: `of ${directory}` } }])
  }
  expect(forget.mock.calls.map(([{ directory, sessionId }]) => [directory, sessionId])).toEqual([
    ['/held', 'of /held'],
    ['/other', 'of /other'],
  ])
})

test('a session that is looked for in the wrong folder first shows its whole answer in its own', async () => {
  const info = { id: 'a', sessionID: 's', role: 'assistant', time: { created: 1 } } as MessageRecord
  const text = { id: 'a:text:0', sessionID: 's', messageID: 'a', type: 'text' as const, time: { start: 1 } }
  // Holds the resolver of the '/own' request, so that the test decides when its answer arrives.
  let answer = () => {}
  const loader = new MessageLoader(registry, {
    runtimeKey: '',
    client: {
      async getSessionMessages(_sessionID, _options, directory) {
        if (directory === '/own') await new Promise<void>((resolve) => (answer = resolve))
        return { items: [{ info, parts: [{ ...text, text: 'The beginning' }] }], cursor: {} }
      },
    },
  })
  setMessageLoader(loader)
  await loader.ensure({ directory: '/held', sessionID: 's' })
  registry.getChild('/held')!.setState({ session: [{ id: 's', directory: '/own', time: {} } as SessionRecord] })
  const opening = loader.ensure({ directory: '/own', sessionID: 's' })
  const send = (event: OpenCodeEvent) => router.route(router.sessionDirectories.resolve('/own', event), [event])
  send({ type: 'message.part.delta', properties: { sessionID: 's', messageID: 'a', partID: text.id, field: 'text', delta: ' and' } })
  // Longer than 'The beginning', which the waiting request will still return once it is let go.
  const whole = { ...text, text: 'The beginning and the end', time: { start: 1, end: 2 } }
  send({ type: 'message.part.updated', properties: { sessionID: 's', part: whole } })
  send({ type: 'message.patched', properties: { sessionID: 's', messageID: 'a', patch: { time: { completed: 2 } } } })
  answer()
  await opening
  // The late answer must neither cut the text back to 'The beginning' nor add a second part under
  // the same id.
  expect(registry.getState('/own')!.part.a).toEqual([whole])
})

test.each([
  ['knows nothing of it', {}],
  ['has messages of an earlier stay', { message: { s: [] } }],
  ['has listed it already', { session: [{ id: 's', directory: '/next', time: {} } as SessionRecord] }],
])('a session that moves is followed from its former folder to the next, which %s', (_case, state) => {
  const moving = { id: 's', directory: '/held', time: {} } as SessionRecord
  registry.getChild('/held')!.setState({ session: [moving] })
  registry.ensureChild('/next', { bootstrap: false }).setState(state)
  const move: OpenCodeEvent = { type: 'session.patched', properties: { sessionID: 's', patch: { directory: '/next' } } }
  // The event comes in under '/next', but the record to be moved lies in '/held', and the router
  // compares the new folder with that record's.
  expect(router.sessionDirectories.resolve('/next', move)).toBe('/held')
})
