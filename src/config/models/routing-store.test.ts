/*
 * Runs the routing store against a fake server and checks which answer or notice has the last
 * word. The store is one object shared by all the tests, so each starts from a reset, and answers
 * are set before the action that asks for them.
 */
import { beforeEach, expect, test } from 'vitest'
import { createFakeServer, heldAnswer } from '../../runtime/opencode/test-server'
import { tellFollowers } from '../../sync/events/event-followers'
import { useRoutingStore } from './routing-store'

let server: ReturnType<typeof createFakeServer>
const store = () => useRoutingStore.getState()

beforeEach(() => {
  server = createFakeServer({ 'GET /api/morvalen/routing': { available: true, autoReady: false } })
  store().resetForRuntime()
})

test('an answer from before a change does not undo it', async () => {
  const slow = heldAnswer({ available: true, autoReady: false })
  server.answers['GET /api/morvalen/routing'] = slow.answer
  const load = store().load()
  server.answers['PUT /api/morvalen/routing/classifier'] = { available: true, autoReady: true }
  await store().setClassifierSource('custom')
  // The load was asked first but answers last. The change has already raised `newestAnswer` above
  // the load's number, so `updateFromServer` drops the old false.
  slow.release()
  await load
  expect(store()).toMatchObject({ loaded: true, autoReady: true })
})

test('refusals reach the page, and a load that fails says so', async () => {
  server.answers['PUT /api/morvalen/routing/custom-endpoint'] = () => Response.json({ error: 'Set by your organisation' }, { status: 403 })
  await expect(store().setCustomEndpoint({ url: 'https://a.test', model: 'm' })).rejects.toThrow('Set by your organisation')
  server.answers['GET /api/morvalen/routing'] = () => Response.json({ error: 'Out of order' }, { status: 500 })
  await store().load()
  // `load` catches its error and stores the message, whereas the setters pass theirs on to the
  // caller.
  expect(store()).toMatchObject({ loaded: false, loadError: 'Out of order' })
})

test("another window's change arrives", async () => {
  await store().load()
  // Changed before the notice, because a loaded store answers a notice with a new load, which
  // would otherwise bring false back.
  server.answers['GET /api/morvalen/routing'] = { available: true, autoReady: true }
  store().applyAvailability({ available: true, autoReady: true })
  await expect.poll(() => store().autoReady).toBe(true)
})

test('a held request is let go when somebody answers it', () => {
  for (const permissionId of ['p1', 'p2']) store().holdPermission({ permissionId, score: 0.9, kind: 'network' })
  // The store follows this event from the moment its module is loaded.
  tellFollowers({ type: 'permission.replied', properties: { sessionID: 's', requestID: 'p1' } }, '/shop')
  expect(Object.keys(store().held)).toEqual(['p2'])
})
