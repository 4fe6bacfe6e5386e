/*
 * Tests that an answer from the server does not undo events that arrived while it was being
 * fetched. Each simulated read routes events through a real router into a child store and then
 * returns an outdated record or status. The last test replaces the store by a plain map entered as
 * the session index and uses fake timers, because events for a session that is not listed yet are
 * held back for a while.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { opencodeClient } from '../runtime/opencode/client'
import type { OpenCodeEvent } from '../runtime/opencode/events'
import type { SessionRecord } from '../runtime/opencode/records'
import type { ChildStore } from './directories/child-store'
import { ChildStoreRegistry } from './directories/child-store-registry'
import type { EventRouter } from './events/event-routing'
import { createTestRouter } from './events/test-event-router'
import { enterNeighbour } from './neighbours'
import { fetchSessionsReconciled } from './reconciled-fetch'
import { applySessionEventsToIndex } from './session-index-updates'
import { refreshSessionStatuses } from './activity/session-statuses'

// The server's answer is older than what events tell while it is on its way.

const tokens = { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } }
/**
 * The outdated answer: it has the old title and still carries a revert point, so a lost patch is
 * visible in either.
 */
const asRead: SessionRecord = {
  id: 'ses_a',
  title: 'Old',
  directory: '/a',
  projectID: 'p',
  cost: 0,
  tokens,
  time: { created: 1, updated: 1 },
  revert: { messageID: 'msg' },
}
const patched = (patch: object): OpenCodeEvent => ({ type: 'session.patched', properties: { sessionID: 'ses_a', patch } })

let store: ChildStore
let router: EventRouter

// A new registry and store for each test, so no session or status is carried over from the one
// before.
beforeEach(() => {
  const registry = new ChildStoreRegistry({ seedsSessions: () => false })
  store = registry.ensureChild('/a', { bootstrap: false })
  router = createTestRouter(registry)
})

/** Answers the record as it was before the events. */
const readDuring = (...events: OpenCodeEvent[]) =>
  fetchSessionsReconciled(store, async () => {
    // Routed inside the fetch, when the observer is already listening and the answer has not been
    // returned.
    router.route('/a', events)
    return [asRead]
  })

test('a session that is being listed for the first time misses no change', async () => {
  const [session] = await readDuring(patched({ title: 'New', time: { updated: 5 } }), patched({ outcome: 'succeeded', revert: null }))
  // Both patches count, in their order. The time is merged and not replaced: updated becomes 5
  // while created stays 1. A revert of null takes the revert point away.
  expect(session).toEqual({ ...asRead, title: 'New', outcome: 'succeeded', time: { created: 1, updated: 5 }, revert: undefined })
  // A deletion during the read wins over the record in the answer.
  expect(await readDuring({ type: 'session.deleted', properties: { sessionID: 'ses_a' } })).toEqual([])
})

test.each(['monotonic', 'authoritative'] as const)('a run that ends during a %s reading of the statuses has ended', async (mode) => {
  // The session has to be busy beforehand, or the idle event below would change nothing.
  router.route('/a', [{ type: 'session.status', properties: { sessionID: 'ses_a', status: { type: 'busy' } } }])
  const read = vi.spyOn(opencodeClient, 'getActiveSessionStatuses').mockImplementation(async () => {
    router.route('/a', [{ type: 'session.idle', properties: { sessionID: 'ses_a' } }])
    // The server's answer still says busy although the run has just ended; both modes have to
    // prefer the event.
    return { ses_a: { type: 'busy' } }
  })
  await refreshSessionStatuses('/a', store, ['ses_a'], mode)
  expect(store.getState().session_status.ses_a).toEqual({ type: 'idle' })
  read.mockRestore()
})

// Time is simulated here: the patches have to wait until the session turns up in the index.
test('the index of all sessions follows the events, also those from before a session was listed', () => {
  vi.useFakeTimers()
  const index = new Map<string, SessionRecord>()
  enterNeighbour('sessionIndex', {
    find: (id) => index.get(id),
    applySessionMutations(mutations) {
      for (const mutation of mutations) if (mutation.type === 'upsert') index.set(mutation.session.id, mutation.session)
    },
    subscribe: () => () => {},
    reload() {},
    findInFolder: async () => null,
  })
  // The index is still empty, so neither patch has a record to change yet.
  applySessionEventsToIndex([patched({ title: 'New' }), patched({ time: { updated: 9 } })])
  vi.advanceTimersByTime(3_000)
  // Listed three seconds after the events, with the old title. One more second has to be enough
  // for the waiting patches to be applied.
  index.set('ses_a', asRead)
  vi.advanceTimersByTime(1_000)
  expect(index.get('ses_a')).toMatchObject({ title: 'New', time: { updated: 9 } })

  // Archived and restored before it was listed: the first of the two must not come last.
  index.clear()
  // The created event carries a whole record that is newer than the archiving, so the waiting
  // patch must be given up.
  applySessionEventsToIndex([patched({ time: { archived: 7 } }), { type: 'session.created', properties: { info: asRead } }])
  vi.advanceTimersByTime(1_000)
  // An archived time of 7 in this record would mean that the older patch was applied last.
  expect(index.get('ses_a')).toEqual(asRead)
  vi.useRealTimers()

  // Whoever goes on after taking back messages has nothing taken back any more.
  applySessionEventsToIndex([patched({ revert: { messageID: 'msg_b' } })])
  // Read without moving a clock: for a listed session the index changes at once.
  expect(index.get('ses_a')?.revert).toEqual({ messageID: 'msg_b' })
  applySessionEventsToIndex([{ type: 'session.revert.committed', properties: { sessionID: 'ses_a', to: 'msg_b' } }])
  expect(index.get('ses_a')?.revert).toBeUndefined()
})
