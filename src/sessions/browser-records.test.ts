/*
 * Opens windows one after another over one shared storage, writes through the modules of one and
 * reads through those of another, or looks at the stored values themselves. Drafts can be read by
 * other windows at once, while session lists are held back until the page hides or they are
 * flushed, so tests about lists have to bring that about before they look into the storage.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { SessionRecord } from '../runtime/opencode/records'
import { createTestBrowser } from '../shell/test-browser'

// What windows of one browser keep in its storage: each must find what the others left there.

let browser: ReturnType<typeof createTestBrowser>

beforeEach(() => {
  browser = createTestBrowser()
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

/** A window at a server, with modules of its own. */
async function openWindow(runtimeKey = 'here') {
  browser.openWindow()
  // Taken after the window has been opened, so that code which says localStorage without window
  // gets the storage of this one.
  vi.stubGlobal('localStorage', window.localStorage)
  const endpoint = await import('../runtime/endpoint')
  // The server is set before the modules below are loaded, as what they keep is told apart by its
  // key.
  endpoint.setRuntimeEndpoint({ apiBaseUrl: `http://${runtimeKey}.invalid`, runtimeKey })
  return {
    ...endpoint,
    ...(await import('./drafts/composer-drafts')),
    ...(await import('../sync/session-list-storage')),
    ...(await import('./session-memory')),
    ...(await import('./worktrees/persisted-worktrees')),
  }
}

const session = (id: string, updated = 1) =>
  ({
    id,
    title: id,
    directory: '/p',
    projectID: 'p',
    cost: 0,
    tokens: { input: 1, output: 0, reasoning: 0, cache: { read: 0, write: 0 } },
    time: { created: 1, updated },
  }) satisfies SessionRecord

// Three drafts at time 1 and 49 at 10 to 58 make 52, of which 50 stay. Two of the first three have
// to go, and later0, the fourth oldest, is still there.
test('drafts of several windows lie beside each other, the oldest make room', async () => {
  // Only the date is faked: the age of a draft decides what goes, and timers run on as usual.
  vi.useFakeTimers({ toFake: ['Date'], now: 1 })
  const one = await openWindow()
  const other = await openWindow()
  const identity = (name: string) => one.draftIdentity('here', '/p/', name)
  one.writeDraft(identity('a'), 'from one', ['agent', 'agent'])
  other.writeDraft(identity('b'), 'from the other', [])
  one.writeDraft(identity('c'), 'again', [])
  // A mention that was given twice comes back once.
  expect(other.readDraft(identity('a'))).toEqual({ text: 'from one', confirmedMentions: new Set(['agent']) })
  expect(other.readDraft(identity('c')).text).toBe('again')

  for (let index = 0; index < 49; index++) {
    vi.setSystemTime(10 + index)
    other.writeDraft(identity(`later${index}`), 'x', [])
  }
  expect(Object.keys(one.loadPersistedDrafts().drafts)).toHaveLength(50)
  expect(one.readDraft(identity('later0')).text).toBe('x')

  const cleared: (string | null)[] = []
  const stop = other.subscribeDraftClears(({ sessionId }) => cleared.push(sessionId))
  other.clearDraft(identity('later0'), true)
  stop()
  // Cleared after the listener has left, so later1 must not turn up in the list.
  other.clearDraft(identity('later1'), true)
  expect(cleared).toEqual(['later0'])
  expect(one.readDraft(identity('later0')).text).toBe('')
})

// The last column is what is left in storage after reading: text that cannot be parsed is removed,
// while a readable record of another version stays untouched.
test.each([
  ['no JSON', 'oops', null],
  ['another version', '{"version":1,"drafts":{}}', '{"version":1,"drafts":{}}'],
])('stored drafts that are %s count as none', async (_case, text, left) => {
  browser.values.set('morvalen.chatDrafts.v2', text)
  const page = await openWindow()
  expect(page.loadPersistedDrafts().drafts).toEqual({})
  expect(browser.values.get('morvalen.chatDrafts.v2') ?? null).toBe(left)
})

test('a draft survives a browser that refuses to store it', async () => {
  const page = await openWindow()
  // Replaced only once the window is open. From here on nothing reaches the storage, so the draft
  // read below can come only from the window's own memory.
  window.localStorage.setItem = () => {
    throw new Error('QuotaExceededError')
  }
  const identity = page.draftIdentity('here', '/p', null)
  page.writeDraft(identity, 'precious', [])
  expect(page.readDraft(identity).text).toBe('precious')
})

test('session lists wait for a moment, then show in the next window of the same server', async () => {
  const page = await openWindow()
  page.writeGlobalSessionsSnapshot([session('a'), session('b')])
  page.writeDirectoryCache('/p', 'sessions', [session('a')])
  page.writeDirectoryCache('/p', 'vcs', { branch: 'main' })
  expect(page.readGlobalSessionsSnapshot()?.map(({ id }) => id)).toEqual(['a', 'b'])
  // The window already reads its lists back although nothing is stored yet. Only keys that contain
  // "session" are looked at, so this says nothing about the branch.
  expect([...browser.values.keys()].filter((key) => key.includes('session'))).toEqual([])
  window.dispatchEvent(new Event('pagehide'))

  const next = await openWindow()
  expect(next.readGlobalSessionsSnapshot()).toEqual([session('a'), session('b')])
  expect(next.readDirectoryCache('/p/')).toEqual({ vcs: { branch: 'main' }, sessions: [session('a')] })
  // An empty list is an answer of its own and must come back as one, unlike the undefined that a
  // server without any stored list gives below.
  next.writeDirectoryCache('/p', 'sessions', [])
  expect(next.readDirectoryCache('/p').sessions).toEqual([])
  expect((await openWindow('elsewhere')).readGlobalSessionsSnapshot()).toBeUndefined()
})

test('lists of a server that the window leaves are not written', async () => {
  const page = await openWindow()
  page.writeDirectoryCache('/p', 'sessions', [session('a')])
  // The server changes while the list still waits. The flush must then write it neither under the
  // old server nor under the new one.
  page.setRuntimeEndpoint({ apiBaseUrl: 'http://there.invalid', runtimeKey: 'there' })
  page.flushPendingSessionWrites()
  expect([...browser.values.keys()].filter((key) => key.includes('sessions'))).toEqual([])
})

test('of a list that is too long for the browser the sessions used last are kept', async () => {
  const page = await openWindow()
  // Kept aside so that the replacement can still store whatever is short enough.
  const { setItem } = window.localStorage
  window.localStorage.setItem = (key, value) => {
    if (value.length > 30_000) throw new Error('QuotaExceededError')
    setItem(key, value)
  }
  page.writeDirectoryCache(
    '/p',
    'sessions',
    Array.from({ length: 900 }, (_, index) => session(`s${index}`, index)),
  )
  page.flushPendingSessionWrites()
  const { sessions } = page.readDirectoryCache('/p')
  // The time of each session equals its number, so the 50 used last are 850 to 899. They keep the
  // order in which they were given, the oldest of them first.
  expect([sessions?.length, sessions?.[0]?.id, sessions?.at(-1)?.id]).toEqual([50, 's850', 's899'])
})

test('lists of folders that were left long ago make room for what people wrote', async () => {
  const page = await openWindow()
  const long = { ...session('a'), title: 'x'.repeat(150_000) }
  // 40 titles of 150,000 characters come to 6 million, far over the bound below, under which at
  // most 16 such lists fit. The folder written last must be among those that stay.
  for (let index = 0; index < 40; index++) {
    page.writeDirectoryCache(`/p${index}`, 'sessions', [long])
    // Flushed on every round, so that each folder is a write of its own and finds the earlier ones
    // in storage.
    page.flushPendingSessionWrites()
  }
  expect([...browser.values.values()].join('').length).toBeLessThan(2_500_000)
  expect(page.readDirectoryCache('/p39').sessions).toHaveLength(1)
})

test('each server has its own last session and worktrees', async () => {
  const here = await openWindow('here')
  const there = await openWindow('there')
  here.writePersistedSession({ sessionId: 'a', directory: '/p' })
  there.writePersistedSession({ sessionId: 'b', directory: null })
  // Both servers know a session "a", so a directory remembered by id alone would be overwritten by
  // the next line.
  here.rememberSessionDirectory('a', '/p/')
  there.rememberSessionDirectory('a', '/q')
  const worktree = { path: '/w', name: 'w', branch: 'w', projectDirectory: '/p' } as never
  here.writePersistedWorktrees(new Map([['/p', [worktree]]]))
  there.writePersistedWorktrees(new Map([['/q', [worktree]]]))

  // A third window has nothing in memory and shows what was really stored for this server.
  // Forgetting its last session must leave that of the other server in place.
  const again = await openWindow('here')
  expect(again.readPersistedSession()).toMatchObject({ sessionId: 'a', directory: '/p' })
  expect(again.getRememberedSessionDirectory('a').persisted).toBe('/p')
  expect([...again.readPersistedWorktrees().keys()]).toEqual(['/p'])
  again.writePersistedSession(null)
  expect(there.readPersistedSession()).toMatchObject({ sessionId: 'b', directory: null })
})
