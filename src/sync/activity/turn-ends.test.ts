/*
 * Follows how many ended turns of one folder count as unseen. Before each test a parent and its
 * subagent are registered and the subagent's turn ends at 10, so every test starts with one unseen
 * notice. The tests then send events or a full listing of sessions and read the count again. The
 * stores are reset in between, as notices would otherwise add up.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { SessionRecord } from '../../runtime/opencode/records'
import { enterNeighbour } from '../neighbours'
import { ChildStoreRegistry, setChildStoreRegistry } from '../directories/child-store-registry'
import { useChatCoverStore } from './chat-cover-store'
import { noteWatchedChat, useSessionNotificationStore } from './session-notification-store'
import { catchUpWithTurnEnds, noteTurnEnds } from './turn-ends'

const directory = '/project'
const record = (id: string, time: object, parentID?: string) => ({ id, parentID, directory, time }) as SessionRecord
/**
 * The index has no entry for a folder without unseen notices, hence the 0.
 */
const unseen = () => useSessionNotificationStore.getState().index.project.unseenCount[directory] ?? 0

beforeEach(() => {
  const registry = new ChildStoreRegistry({ seedsSessions: () => false })
  setChildStoreRegistry(registry)
  const session = [record('child', {}, 'parent'), record('parent', {})]
  registry.ensureChild(directory, { bootstrap: false }).setState({ session })
  // The patch comes first because it carries the time that the idle event lacks. Without it the
  // notice would get the current time, and the small numbers in these tests would not compare with
  // it.
  noteTurnEnds(directory, [
    { type: 'session.patched', properties: { sessionID: 'child', patch: { time: { idle: 10 } } } },
    { type: 'session.idle', properties: { sessionID: 'child' } },
  ])
  expect(unseen()).toBe(1)
})

afterEach(() => {
  useSessionNotificationStore.setState(useSessionNotificationStore.getInitialState())
  setChildStoreRegistry(null)
})

// The look is at the parent, yet it counts for the child's end at 10: 10 <= 9 fails and leaves the
// notice, 10 <= 20 holds and clears it.
test.each([
  [9, 1],
  [20, 0],
])('a chat that another device saw at %i leaves %i of its subagents unseen', (viewed, left) => {
  noteTurnEnds(directory, [{ type: 'session.patched', properties: { sessionID: 'parent', patch: { time: { viewed } } } }])
  expect(unseen()).toBe(left)
})

test('the chat of the window is seen only once nothing covers it', () => {
  enterNeighbour('currentSession', () => ({ sessionId: 'parent', directory }))
  // Covered has to come first, since a notice once seen does not become unseen again.
  for (const isCovered of [true, false]) {
    useChatCoverStore.setState({ isCovered })
    noteWatchedChat()
    expect(unseen()).toBe(isCovered ? 1 : 0)
  }
  // The cleanup after each test does not touch the neighbour, so the open chat is taken back here.
  enterNeighbour('currentSession', () => null)
})

test('an end that somebody watches on another device is no news here', () => {
  noteTurnEnds(directory, [
    { type: 'session.patched', properties: { sessionID: 'parent', patch: { time: { idle: 30, viewed: 30 } } } },
    { type: 'session.idle', properties: { sessionID: 'parent' } },
  ])
  // The parent's own notice is cleared by 30 <= 30, and the child's by 10 <= 30.
  expect(unseen()).toBe(0)
})

test('what was seen during an absence is no news either', () => {
  // Neither record has an outcome, so the listing adds no notice. The one at 10 is cleared because
  // the parent was viewed at 20.
  const sessions = [record('child', { idle: 10 }, 'parent'), record('parent', { idle: 20, viewed: 20 })]
  catchUpWithTurnEnds(new Map(sessions.map((session) => [session.id, session])))
  expect(unseen()).toBe(0)
})

test('what the user stopped is no news, but what a restart stopped is', () => {
  const stop = (isShutdown?: true) =>
    noteTurnEnds(directory, [
      ...(isShutdown ? [] : [{ type: 'session.patched', properties: { sessionID: 'parent', patch: { time: { idle: 20 } } } } as const]),
      { type: 'session.idle', properties: { sessionID: 'parent', outcome: 'interrupted', isShutdown } },
    ])
  const catchUp = (idle: number) => {
    const sessions = [record('child', { idle: 10 }, 'parent'), { ...record('parent', { idle }), outcome: 'interrupted' as const }]
    catchUpWithTurnEnds(new Map(sessions.map((session) => [session.id, session])))
  }
  // With `since` at 0 the listing would count as the first one, and the ends it tells of would be
  // taken as old.
  useSessionNotificationStore.setState({ since: 5 })
  stop()
  catchUp(20)
  // The one left is the child's. The listing reports the parent's end at 20 as unseen, but the
  // notice of the same session and time is already viewed and stays so.
  expect(unseen()).toBe(1)
  // The event of a shutdown leaves no notice, so the end at 30 is first heard of in the listing
  // and counts as news.
  stop(true)
  catchUp(30)
  expect(unseen()).toBe(2)
})
