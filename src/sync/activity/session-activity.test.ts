/*
 * Plays session and shell events into the activity stores and checks what they hold afterwards:
 * outcomes, turn lengths, sidebar ranks and running shells. Session events go in through the
 * status store, and the turn and sidebar stores are then read without being fed directly. The
 * stores are shared by the whole module, so their first states are kept and put back after each
 * test. Time is faked and starts at 1,000, which is where the expected instants come from.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { StoreApi } from 'zustand'
import type { OpenCodeEvent } from '../../runtime/opencode/events'
import type { SessionRecord } from '../../runtime/opencode/records'
import { applyShellEvents, noteBackgroundCalls, reconcileRunningShells, useBackgroundShellsStore } from './background-shells-store'
import { ChildStoreRegistry, setChildStoreRegistry } from '../directories/child-store-registry'
import '../events/events-beside-stores'
import { applyAuthoritativeSessionStatuses, observeSessionStatusEvents, useSessionStatusStore } from './session-status-store'
import { updateSidebarRanksFromActivity, useSidebarOrderStore } from './sidebar-order-store'
import { correctUnheardTurns, useTurnActivityStore } from './turn-activity-store'

const directory = '/project'
const stores: StoreApi<unknown>[] = [useSessionStatusStore, useSidebarOrderStore, useTurnActivityStore, useBackgroundShellsStore]
const initial = stores.map((store) => store.getState())

beforeEach(() => {
  vi.useFakeTimers({ now: 1_000 })
  const registry = new ChildStoreRegistry()
  setChildStoreRegistry(registry)
  const session = [['child', 'parent'], ['parent']].map(([id, parentID]) => ({ id, parentID, directory, time: {} }) as SessionRecord)
  // The parent link lets a child's activity count for its parent's turn. Sessions such as 'a' are
  // left out of this list on purpose of no test: they have no parent to be found.
  registry.ensureChild(directory, { bootstrap: false }).setState({ session })
})

afterEach(() => {
  stores.forEach((store, index) => store.setState(initial[index]))
  setChildStoreRegistry(null)
  vi.useRealTimers()
})

const busy = (sessionID: string): OpenCodeEvent => ({ type: 'session.status', properties: { sessionID, status: { type: 'busy' } } })
const idle = (sessionID: string): OpenCodeEvent => ({ type: 'session.idle', properties: { sessionID } })
const failed = (sessionID: string): OpenCodeEvent => ({ type: 'session.error', properties: { sessionID } })
const gone = (sessionID: string): OpenCodeEvent => ({ type: 'session.deleted', properties: { sessionID } })
const tell = (...events: OpenCodeEvent[]) => observeSessionStatusEvents(directory, events)

test.each([
  ['a run that ends well', [busy('a'), idle('a')], 'completed'],
  ['a failure, which the idle event behind it does not undo', [busy('a'), failed('a'), idle('a')], 'failed'],
  ['a new run after a failure', [failed('a'), busy('a')], undefined],
])('knows the outcome of %s', (_name, events, outcome) => {
  tell(...events)
  const { observedById, activeSessionIds, statusById } = useSessionStatusStore.getState()
  expect(observedById.get('a')).toEqual({ directory, ...(outcome && { outcome }) })
  // Only the case without an outcome is still at work. An ended session leaves both collections,
  // while its observation stays.
  expect([activeSessionIds.has('a'), statusById.has('a')]).toEqual([!outcome, !outcome])
})

test('forgets deleted sessions, and of too many those that were heard of longest ago', () => {
  // Of 2,001 sessions s0 is pushed out as the oldest, and s5 is deleted by its event, which leaves
  // 1,999.
  tell(...Array.from({ length: 2_001 }, (_, index) => idle(`s${index}`)), gone('s5'))
  const { observedById } = useSessionStatusStore.getState()
  expect([observedById.size, ...['s0', 's1', 's5'].map((id) => observedById.has(id))]).toEqual([1_999, false, true, false])
})

test('a complete answer of the server ends what it does not name, in its folder only', () => {
  tell(busy('a'), busy('b'))
  observeSessionStatusEvents('/other', [busy('c')])
  const { activeSessionIds: before } = useSessionStatusStore.getState()
  applyAuthoritativeSessionStatuses(directory, { a: { type: 'busy' }, b: { type: 'busy' } }, ['a', 'b'])
  // The same set, not just an equal one: an answer that changes nothing must not wake subscribers.
  expect(useSessionStatusStore.getState().activeSessionIds).toBe(before)
  // 'a' is among the sessions asked about but missing from the answer, so it has ended. 'c'
  // belongs to another folder and stays.
  applyAuthoritativeSessionStatuses(directory, { b: { type: 'busy' } }, ['a', 'b'])
  expect([...useSessionStatusStore.getState().activeSessionIds]).toEqual(['b', 'c'])
})

test('a turn lasts until the subagents that it left behind have ended, too', () => {
  const { getState } = useTurnActivityStore
  tell(busy('parent'), busy('child'))
  vi.advanceTimersByTime(3_000)
  tell(idle('parent'))
  // At 4,000 the parent itself is idle, but its child still works, so neither clock has stopped.
  expect([...getState().startedAt]).toEqual([
    ['parent', 1_000],
    ['child', 1_000],
  ])
  vi.advanceTimersByTime(2_000)
  tell(idle('child'))
  // The child ends at 6,000, and both turns settle at 6,000 - 1,000 = 5,000.
  expect([[...getState().startedAt], [...getState().settledMs]]).toEqual([
    [],
    [
      ['child', 5_000],
      ['parent', 5_000],
    ],
  ])
  tell(busy('parent'))
  expect(getState().settledMs.has('parent')).toBe(false)
})

test('a turn that ended while nobody listened lasted until it ended', () => {
  tell(busy('a'))
  vi.advanceTimersByTime(9_000)
  applyAuthoritativeSessionStatuses(directory, {}, ['a'])
  // The callback returns the instant of the end, not a length: 1,000 + 4,000 = 5,000. The turn
  // then counts 4,000 instead of the 9,000 that passed before the answer came.
  correctUnheardTurns((_id, startedAt) => startedAt + 4_000)
  expect(useTurnActivityStore.getState().settledMs.get('a')).toBe(4_000)
})

test('a session moves up when it begins and when it ends, and never back', () => {
  const rank = (id: string) => useSidebarOrderStore.getState().rankById.get(id)
  tell(idle('old'), busy('a'))
  const begun = rank('a')!
  tell(busy('a'))
  expect([rank('old'), rank('a')]).toEqual([undefined, begun])
  tell(idle('a'))
  const ended = rank('a')!
  // The clock has not moved since the start, so the rank has to grow even within the same
  // millisecond.
  expect(ended).toBeGreaterThan(begun)
  const listed = (updated: number) => updateSidebarRanksFromActivity([{ id: 'a', time: { created: 1, updated } } as SessionRecord])
  // An update time below the rank is ignored; only a later one, as 50,000 below, lifts the
  // session.
  listed(50)
  expect(rank('a')).toBe(ended)
  listed(50_000)
  expect(rank('a')).toBe(50_000)
})

test("tells the agent's shells in the background from those it waits for and those of the user", () => {
  const shell = (id: string) => ({ id, sessionID: 'a', command: id, startedAt: 1 }) as never
  const started = (id: string): OpenCodeEvent => ({ type: 'shell.started', properties: { shell: shell(id) } })
  const sentToBackground: OpenCodeEvent = {
    type: 'message.tool.transition',
    properties: {
      sessionID: 'a',
      messageID: 'm',
      partID: 'p',
      transition: { kind: 'success', executed: true, output: '', metadata: { shellID: 'server', background: true }, end: 2 },
    },
  }
  const typed: OpenCodeEvent = {
    type: 'message.updated',
    properties: { info: { id: 'm', role: 'shell', shellID: 'typed', status: 'running' } as never },
  }
  // The order matters: 'server' is known as running when its call goes to the background, and the
  // message about 'typed' comes before its start, which is therefore skipped.
  applyShellEvents(directory, [started('build'), started('server'), sentToBackground, typed, started('typed')])
  const read = () => [...useBackgroundShellsStore.getState().byId.values()].map(({ id, background }) => [id, background])
  expect(read()).toEqual([
    ['build', false],
    ['server', true],
  ])
  // 'server' is not listed any more and is ended here, 'typed' is still left out as the user's
  // own, and 'unheard' is taken in as a shell the agent waits for.
  reconcileRunningShells(directory, [shell('build'), shell('typed'), shell('unheard')])
  expect(read()).toEqual([
    ['build', false],
    ['unheard', false],
  ])
  noteBackgroundCalls([{ type: 'tool', state: { status: 'completed', metadata: { shellID: 'unheard', background: true } } } as never])
  expect(read()).toEqual([
    ['build', false],
    ['unheard', true],
  ])
  applyShellEvents(directory, [{ type: 'shell.ended', properties: { shellID: 'build', end: { exit: 1 }, endedAt: 9 } }])
  const { ended } = useBackgroundShellsStore.getState()
  // Ends are kept in the order in which they were noticed, not by time. 'server' has no exit facts
  // and bears the fake clock's 1,000, yet stands before 'build' with its 9.
  expect(ended).toMatchObject([
    { id: 'server', endedAt: 1_000 },
    { id: 'build', end: { exit: 1 }, endedAt: 9 },
  ])
})

test('after a reload the clocks of all projects go on, whichever reports first, and a turn that ended meanwhile is over', () => {
  const stored = new Map<string, string>()
  const localStorage = { getItem: (key: string) => stored.get(key) ?? null, setItem: (key: string, text: string) => stored.set(key, text) }
  vi.stubGlobal('window', { localStorage })
  onTestFinished(() => void vi.unstubAllGlobals())
  tell(busy('a'), busy('ended'))
  observeSessionStatusEvents('/other', [busy('b')])
  // Stands for the reload: the stores start anew, while the stubbed storage keeps what was
  // written.
  stores.forEach((store, index) => store.setState(initial[index]))

  vi.advanceTimersByTime(60_000)
  // This first answer covers one folder only. It must not drop the stored clock of 'b', whose
  // folder reports next.
  applyAuthoritativeSessionStatuses(directory, { a: { type: 'busy' } }, ['a', 'ended'])
  applyAuthoritativeSessionStatuses('/other', { b: { type: 'busy' } }, ['b'])
  // Its old turn was over when the answer left it out, so this one starts at 1,000 + 60,000 =
  // 61,000.
  tell(busy('ended'))
  expect([...useTurnActivityStore.getState().startedAt]).toEqual([
    ['a', 1_000],
    ['b', 1_000],
    ['ended', 61_000],
  ])
})
