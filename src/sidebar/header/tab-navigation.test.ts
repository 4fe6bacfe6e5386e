/*
 * Runs the tab and history steps against the session stores, with the modules that put a session
 * on screen mocked. The mocks lead every switch back into `open`, which repeats the header's part:
 * set the current session, note it in the history, drop hidden tabs, then sync the tabs. The tests
 * compare `tabIds`, `previewTabId` and the current session after such switches.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { useSessionTabsStore } from '../../sessions/lists/session-tabs-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { knowSessions, sessionRecord } from '../rows/test-sessions'
import { selectRecentRootSessions } from './recent-sessions'
import { closeSessionTab, dropHiddenTabs, noteShownSession, stepSessionHistory, stepSessionTab } from './tab-navigation'

// Vitest lifts these mocks above the imports, so `open` may only be looked up when the inner
// function is called.
vi.mock('../../sessions/current-session', () => ({ setCurrentSession: (id: string) => open(id) }))
vi.mock('../../shell/show-chat', () => ({ showChat: () => {} }))
vi.mock('../../sessions/drafts/session-draft', () => ({
  openNewSessionDraft: () => open(null),
  unlessHalfWritten: (wish: object) => wish,
}))

const tabs = useSessionTabsStore.getState
const current = () => useSessionUiStore.getState().currentSessionId

/** With what the header does then. */
function open(id: string | null): void {
  useSessionUiStore.setState({ currentSessionId: id })
  // A draft leaves history and tabs alone, so the first step back from it finds the session that
  // was left.
  if (!id) return
  noteShownSession(id)
  dropHiddenTabs()
  tabs().syncTabsWithCurrentSession(id)
}

beforeEach(() => {
  knowSessions(sessionRecord('a'), sessionRecord('b'), sessionRecord('c'), sessionRecord('old', { archived: 5 }))
  useSessionTabsStore.setState({ tabIds: [], previewTabId: null })
})

test('opened sessions take turns in the preview tab until one is pinned, and the oldest tab makes room', () => {
  for (const id of ['a', 'b']) open(id)
  tabs().pinTab('b')
  for (const id of ['c', 'b', 'a']) open(id)
  expect(tabs()).toMatchObject({ tabIds: ['b', 'a'], previewTabId: 'a' })
  // Two tabs and 29 more make 31, one above the limit of 30, so 'b' goes and 'a' is first.
  for (let count = 0; count < 29; count++) tabs().pinTab(`more-${count}`)
  expect([tabs().tabIds.length, tabs().tabIds[0]]).toEqual([30, 'a'])
})

test('a tab that was moved keeps its place, and one that only made way for it is still taken over', () => {
  tabs().pinTab('a')
  open('b')
  tabs().moveTab('a', 'b')
  open('c')
  expect(tabs().tabIds).toEqual(['c', 'a'])
  tabs().moveTab('c', 'a')
  open('b')
  expect(tabs().tabIds).toEqual(['a', 'c', 'b'])
})

// The right neighbour comes first, then the left, then a draft. 'old' and 'unknown' keep their
// tabs but are never stepped to.
test.each([
  [['a', 'b', 'c'], 'b', 'b', 'c'],
  [['a', 'b', 'old', 'unknown'], 'b', 'b', 'a'],
  [['a', 'b'], 'a', 'b', 'a'],
  [['a'], 'a', 'a', null],
])('of %o with %s on screen, closing %s shows %s', (tabIds, shown, closed, next) => {
  useSessionTabsStore.setState({ tabIds })
  open(shown)
  closeSessionTab(closed)
  expect([current(), tabs().tabIds]).toEqual([next, tabIds.filter((id) => id !== closed)])
})

test('tabs of sessions that are gone don’t crowd out one that is kept', () => {
  tabs().pinTab('a')
  // Each round leaves at most 12 tabs: 'a', ten hidden ones and the one on screen. Without the
  // dropping, 41 would push 'a' out.
  for (let count = 0; count < 40; count++) {
    open(`gone-${count}`)
    tabs().pinTab(`gone-${count}`)
  }
  expect(tabs().tabIds[0]).toBe('a')
})

test('steps go round the tabs that show', () => {
  useSessionTabsStore.setState({ tabIds: ['a', 'old', 'b'] })
  open('a')
  // 'old' is skipped, which leaves two places: (1 + 1) % 2 is 0, and (0 - 1) % 2 is -1, which `at`
  // reads as the last.
  expect(([1, 1, -1] as const).map((delta) => stepSessionTab(delta) && current())).toEqual(['b', 'a', 'b'])
})

test('the history leads back from a draft, passes over what is gone, and forgets what lay ahead', () => {
  for (const id of ['a', 'deleted', 'b', null]) open(id)
  expect(([-1, -1, 1, 1, -1] as const).map((delta) => stepSessionHistory(delta) && current())).toEqual(['b', 'a', 'b', false, 'a'])
  open('c')
  expect(stepSessionHistory(1)).toBe(false)
})

test.each([
  ['b', 'a b'],
  ['grandchild', 'a c'],
  ['loop', 'a b'],
  [null, 'a b'],
])('with %s on screen the recent sessions are %s', (currentId, listed) => {
  // 'loop' is its own parent, so the climb to a root has to end without finding one.
  const children = Object.entries({ child: 'c', grandchild: 'child', loop: 'loop' }).map(([id, parentID]) =>
    sessionRecord(id, { parentID }),
  )
  const sessions = [...children, ...['c', 'b', 'a'].map((id) => sessionRecord(id))]
  const roots = selectRecentRootSessions(sessions, (one, other) => one.id.localeCompare(other.id), currentId, 2)
  expect(roots.map(({ id }) => id).join(' ')).toBe(listed)
})

test('a session finds its place beside those that work at the same thing', () => {
  useSessionTabsStore.setState({ tabIds: ['a', 'b', 'c'], previewTabId: 'c' })
  tabs().syncTabsWithCurrentSession('d', ['d', 'a'])
  expect(tabs()).toMatchObject({ tabIds: ['a', 'd', 'b'], previewTabId: 'd' })
})
