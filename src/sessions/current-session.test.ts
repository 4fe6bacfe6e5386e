/*
 * Follows the session on screen, the window's folder and the draft of a new session through the
 * real stores; the check of folders and console.warn are replaced. Each test begins at a server
 * key of its own, so that what the window remembers of a server does not leak from one test into
 * the next. From there the tests show sessions, archive them or change servers, and then read the
 * stores to see where the window and its draft ended up. Records are put into the session list by
 * hand, in the place of a server's answers.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { opencodeClient } from '../runtime/opencode/client'
import type { SessionRecord } from '../runtime/opencode/records'
import { setRuntimeEndpoint } from '../runtime/endpoint'
import { resetStoresForRuntimeSwitch } from '../runtime/switch-reset'
import { adoptAuthoritativeSessionDirectory, setCurrentSession, setSessionDirectory, setWorktreeMetadata } from './current-session'
import { useDirectoryStore } from './directories/directory-store'
import { useGlobalSessions } from './lists/global-sessions'
import { getDirectoryForSession, resolveSessionDirectoryFromSources } from './directories/session-directory'
import { draftAwaiting, openDraftWhereNothingIs, openNewSessionDraft, wishOfNewSession } from './drafts/session-draft'
import { applyArchivedSessions } from './operations/session-removal'
import type { ProjectRecord } from './projects/project-records'
import { useProjectsStore } from './projects/projects-store'
import './session-switch'
import { useSessionUiStore } from './session-ui-store'
import { noteAwaitedWorktree, onWorktreeAwaitedAgain } from './worktrees/awaited-worktree'
import { pendingWorktreeRequests } from './worktrees/pending-worktree-requests'
import type { WorktreeRecord } from './worktrees/worktree-records'

// Every folder counts as available, so no test waits for a server; names that end in .invalid lead
// to none.
vi.spyOn(opencodeClient, 'getDirectoryAvailability').mockResolvedValue('available')
const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})

/**
 * The endpoint changes before the stores are reset, and `current` comes last, because the reset
 * still needs the key and the address that are being left.
 */
function goTo(runtimeKey: string): void {
  const apiBaseUrl = `http://${runtimeKey}.invalid`
  setRuntimeEndpoint({ apiBaseUrl, runtimeKey })
  resetStoresForRuntimeSwitch({ runtimeKey, previousRuntimeKey: current, apiBaseUrl, previousApiBaseUrl: `http://${current}.invalid` })
  current = runtimeKey
}

let current = ''
let servers = 0
beforeEach(() => {
  // The counter gives server1, server2 and so on, a key that no earlier test has used.
  goTo(`server${(servers += 1)}`)
  // A session whose folder nobody knows is shown in this one, which the test of 'late' relies on.
  useDirectoryStore.getState().setDirectory('/somewhere')
  warn.mockClear()
})

/**
 * Session, folder and open draft are read together, so that a draft left open beside a session is
 * noticed as well.
 */
const shown = () => {
  const { currentSessionId, currentSessionDirectory, newSessionDraft } = useSessionUiStore.getState()
  return [currentSessionId, currentSessionDirectory, newSessionDraft.open]
}
const list = (id: string, directory: string) => {
  const session = { id, directory, title: id, time: { created: 1, updated: 1 } } as SessionRecord
  useGlobalSessions.getState().upsertSession(session)
}

/** A project with a worktree, in which two sessions work. */
function openHarbor(): void {
  useProjectsStore.setState({ projects: [{ id: 'harbor', path: '/harbor' }] as ProjectRecord[] })
  // The worktree lies outside /harbor, so its path alone does not lead to the project; this entry
  // ties the two together.
  useSessionUiStore.setState({
    availableWorktreesByProject: new Map([['/harbor', [{ path: '/trees/retry', projectDirectory: '/harbor' } as WorktreeRecord]]]),
  })
  for (const id of ['one', 'two']) list(id, '/trees/retry')
  useGlobalSessions.setState({ hasLoaded: true })
}

test('the window leaves a worktree with its last session, and no sooner', () => {
  openHarbor()
  // The rounds build on each other. When 'one' is archived, 'two' still works in /trees/retry and
  // the folder stays; when 'two' goes as well, nobody is left there and the window moves to
  // /harbor.
  const left = ['one', 'two'].map((id) => {
    setCurrentSession(id, '/trees/retry')
    applyArchivedSessions([{ id, archivedAt: 5 }])
    return [useSessionUiStore.getState().currentSessionId, useDirectoryStore.getState().currentDirectory]
  })
  expect(left).toEqual([
    [null, '/trees/retry'],
    [null, '/harbor'],
  ])
})

test('a draft that came by itself leaves the worktree with its last session, and one that was sent there stays', () => {
  const placeOfDraft = () => useSessionUiStore.getState().newSessionDraft.directoryOverride
  const places = [false, true].map((isChosen) => {
    // Each pass has a server of its own, or the second would begin with the sessions that the
    // first has archived.
    goTo(`harbor${isChosen}`)
    openHarbor()
    setCurrentSession('one', '/trees/retry')
    applyArchivedSessions([{ id: 'one', archivedAt: 5 }])
    // Both drafts begin in /trees/retry, because 'two' still works there. They differ in how they
    // came about, and that decides what happens once 'two' is archived.
    if (isChosen) openNewSessionDraft({ directoryOverride: '/trees/retry' })
    else openDraftWhereNothingIs()
    const before = placeOfDraft()
    applyArchivedSessions([{ id: 'two', archivedAt: 5 }])
    return [before, placeOfDraft()]
  })
  expect(places).toEqual([
    ['/trees/retry', '/harbor'],
    ['/trees/retry', '/trees/retry'],
  ])
})

test('whoever comes to another server from a session begins in the project there', () => {
  openHarbor()
  setCurrentSession('one', '/trees/retry')
  goTo('next')
  // The new server knows nothing of /trees/retry. The draft has to take the active project here
  // and not the folder of the session that was left behind.
  useProjectsStore.setState({ projects: [{ id: 'quay', path: '/quay' }] as ProjectRecord[], activeProjectId: 'quay' })
  openDraftWhereNothingIs()
  expect(useSessionUiStore.getState().newSessionDraft).toMatchObject({ target: 'project', selectedProjectId: 'quay' })
})

test('after a session that another device has archived, a new one begins in its worktree only while others work there', () => {
  openHarbor()
  setCurrentSession('one', '/trees/retry')
  const wishes = ['one', 'two'].map((id) => {
    // This tells the session list alone. The tests above use applyArchivedSessions, which is what
    // the window does when it archives by itself.
    useGlobalSessions.getState().archiveSessions([id])
    return wishOfNewSession()
  })
  expect(wishes).toEqual([{ follows: '/trees/retry' }, { follows: '/harbor' }])
})

test('a window that comes back to a server shows the same chat, or the same draft', () => {
  const home = current
  setCurrentSession('a', '/a')
  goTo('stranger')
  // A server that was not visited before shows neither a session nor a draft, whatever was on
  // screen at the last one.
  expect(shown()).toEqual([null, null, false])
  openNewSessionDraft({ directoryOverride: '/draft', title: 'Kept' })
  goTo(home)
  expect(shown()).toEqual(['a', '/a', false])
  // The client holds a folder of its own beside the stores, so the way back has to set that one
  // too.
  expect(opencodeClient.getDirectory()).toBe('/a')
  goTo('stranger')
  expect(shown()).toEqual([null, null, true])
  expect(useSessionUiStore.getState().newSessionDraft).toMatchObject({ title: 'Kept', directoryOverride: '/draft' })
})

test('at a server that only an earlier page has seen, the session that was last on screen there comes back', () => {
  const stored = new Map<string, string>()
  // As in a browser, a missing key gives null and not undefined.
  const localStorage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  }
  vi.stubGlobal('window', Object.assign(new EventTarget(), { localStorage }))
  const home = current
  // The entry stands under the key 'known', which this page has not visited, so nothing but the
  // storage can name the session 'earlier'.
  const runtimes = { known: { sessionId: 'earlier', directory: '/known', updatedAt: 1 } }
  stored.set('mv.sessions.last', JSON.stringify({ version: 1, runtimes }))
  goTo('known')
  expect(shown()).toEqual(['earlier', '/known', false])
  // From here on the page has its own memory of 'known'. On the way back the draft counts, and not
  // the older session in the storage.
  openNewSessionDraft({ automatic: true, directoryOverride: '/draft' })
  goTo(home)
  goTo('known')
  expect(shown()).toEqual([null, null, true])
  vi.unstubAllGlobals()
})

test('a draft that waits for its worktree goes on waiting after a look at another server', async () => {
  const stored = new Map<string, string>()
  const sessionStorage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  }
  vi.stubGlobal('window', Object.assign(new EventTarget(), { sessionStorage }))
  const goOn = vi.fn()
  onWorktreeAwaitedAgain(goOn)
  const home = current
  const awaited = noteAwaitedWorktree({ projectId: 'p', formerDirectory: '/p', wish: {} })
  openNewSessionDraft(draftAwaiting(awaited))
  goTo('stranger')
  // The second server waits for a worktree too. Exactly one call of `goOn`, with `awaited`, shows
  // that the way home does not take up the request of the other server.
  noteAwaitedWorktree({ projectId: 'other', formerDirectory: '/other', wish: {} })
  // Leaving the server ends the waiting promise with an error, but not the request: after the
  // return the same id can be waited for again.
  await expect(pendingWorktreeRequests.wait(awaited.requestId)).rejects.toThrow('Runtime changed')
  goTo(home)
  await expect.poll(() => goOn.mock.calls).toEqual([[awaited]])
  // The answer comes before anybody waits for it, and the wait that follows still gets it.
  pendingWorktreeRequests.resolve(awaited.requestId, '/trees/new')
  expect(await pendingWorktreeRequests.wait(awaited.requestId)).toBe('/trees/new')

  // Nobody knows of it any more.
  goTo('stranger')
  // With the stored note gone, the draft comes back with a request that cannot be taken up. It
  // gives up the waiting and falls back to `formerDirectory`, here /p.
  stored.clear()
  goTo(home)
  const draft = () => useSessionUiStore.getState().newSessionDraft
  await expect.poll(() => draft().pendingWorktreeRequestId).toBeNull()
  expect(draft()).toMatchObject({ directoryOverride: '/p', hasLostWorktree: true })
  vi.unstubAllGlobals()
})

test('a session of which nobody knows the folder takes the one that the server names', () => {
  setCurrentSession('late')
  expect(shown()).toEqual(['late', '/somewhere', false])
  // The folder on screen is a borrowed one: asked for the session itself, the answer is still
  // null.
  expect(getDirectoryForSession('late')).toBeNull()
  adoptAuthoritativeSessionDirectory()
  expect(shown()).toEqual(['late', '/somewhere', false])
  list('late', '/found/')
  // 'other' is not on screen, so this call changes nothing. The next one takes the record's folder
  // for 'late', without its last slash.
  adoptAuthoritativeSessionDirectory('other')
  adoptAuthoritativeSessionDirectory()
  expect(shown()).toEqual(['late', '/found', false])
  expect(useDirectoryStore.getState().currentDirectory).toBe('/found')

  // A folder that was given on opening counts as known. The record's /other does not replace it,
  // while an explicit move does.
  setCurrentSession('chosen', '/chosen')
  list('chosen', '/other')
  adoptAuthoritativeSessionDirectory()
  expect(shown()).toEqual(['chosen', '/chosen', false])
  setSessionDirectory('chosen', '/moved/')
  expect(shown()).toEqual(['chosen', '/moved', false])
  expect(useDirectoryStore.getState().currentDirectory).toBe('/moved')
})

test('of several sources the most reliable one counts, and a disagreement is told once', () => {
  // '/c/' and '/c' are the same folder once they are normalized, so `remembered` is the one that
  // disagrees. The order of the keys here has no influence.
  const sources = { remembered: '/d', selected: '/c/', worktreeMetadata: '/c', attachment: '', authoritative: null }
  const conflict = { source: 'remembered', directory: '/d' }
  expect(resolveSessionDirectoryFromSources(sources)).toEqual({ source: 'worktreeMetadata', directory: '/c', conflict })
  setWorktreeMetadata('s', { path: '/worktree' })
  expect(getDirectoryForSession('s')).toBe('/worktree')
  list('s', '/record')
  // The record outranks the worktree. It is asked twice to show that the second answer brings no
  // second warning.
  expect([getDirectoryForSession('s'), getDirectoryForSession('s')]).toEqual(['/record', '/record'])
  expect(warn).toHaveBeenCalledTimes(1)
  setWorktreeMetadata('s', null)
  expect(useSessionUiStore.getState().worktreeMetadata.size).toBe(0)
})

// While the worktrees are still being read, a missing one proves nothing and the folder is kept.
// Once the state is 'ready', /trees/gone is known to be gone and the project's folder takes its
// place.
test.each([
  ['in its worktree while git is still asked for the worktrees', 'loading', '/trees/gone'],
  ['in its project when another device has removed its worktree', 'ready', '/p'],
] as const)('after the session on screen a new one begins %s', (_rule, discovery, directoryOverride) => {
  useProjectsStore.setState({ projects: [{ id: 'p', path: '/p' }], activeProjectId: 'p' })
  useSessionUiStore.setState({ worktreeDiscoveryByProject: new Map([['/p', discovery]]) })
  // The record's project id, 'own', differs from the window's 'p'; what the two have in common is
  // the folder /p.
  useGlobalSessions.getState().upsertSession({
    id: 's',
    directory: '/trees/gone',
    project: { id: 'own', worktree: '/p' },
    time: { archived: 1 },
  } as unknown as SessionRecord)
  setCurrentSession('s', '/trees/gone')
  openNewSessionDraft(wishOfNewSession())
  expect(useSessionUiStore.getState().newSessionDraft).toMatchObject({ target: 'project', selectedProjectId: 'p', directoryOverride })
})
