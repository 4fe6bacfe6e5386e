/*
 * Runs the directory store in a simulated browser window and checks its history, the expansion of
 * "~" and what happens once the home folder becomes known. The store reads its first folder while
 * its module loads, so stored values are put in place before the import. Fake timers hold back
 * what would be sent to the server later. Most checks compare the store's folder with that of
 * OpenCode's client, since the two have to move together.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createTestBrowser } from '../../shell/test-browser'

let browser: ReturnType<typeof createTestBrowser>

beforeEach(() => {
  browser = createTestBrowser()
  // What would be sent to the server is sent later.
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
  // Takes back the replaced process of the home folder cases, which would otherwise leak into
  // later tests.
  vi.unstubAllGlobals()
})

async function openWindow(stored: Record<string, string> = {}) {
  // Has to happen before the import below: the initial state is read from storage only once, when
  // the store is created.
  for (const [key, value] of Object.entries(stored)) browser.values.set(key, value)
  browser.openWindow()
  const { useDirectoryStore, expandHomePath } = await import('./directory-store')
  const { opencodeClient } = await import('../../runtime/opencode/client')
  const { getRuntimeApis, setActiveRuntimeApis, createWebRuntimeApis } = await import('../../runtime/apis')
  // Comes after the import of the store, which registers the files API as a side effect; hasFiles
  // shows that it arrived.
  setActiveRuntimeApis(createWebRuntimeApis())
  const state = () => useDirectoryStore.getState()
  return {
    state,
    expandHomePath,
    hasFiles: () => getRuntimeApis()?.files !== undefined,
    /** The store and OpenCode's client must name the same folder. */
    directory: () => [state().currentDirectory, opencodeClient.getDirectory()],
  }
}

test('moves through the folders as a browser does through pages', async () => {
  const { state, directory, hasFiles } = await openWindow({ homeDirectory: '/home/u', lastDirectory: '/home/u/a/' })
  expect([directory(), state().isHomeReady, hasFiles()]).toEqual([['/home/u/a', '/home/u/a'], true, true])
  state().setDirectory('~/b')
  // The same place as before once the last slash is gone, so the history gets no second entry.
  state().setDirectory('/home/u/b/')
  state().setDirectory('/c')
  state().goBack()
  state().goBack()
  // One step more than the history has: the index would be -1, no folder is found there, and
  // nothing changes.
  state().goBack()
  expect([directory(), state().directoryHistory]).toEqual([
    ['/home/u/a', '/home/u/a'],
    ['/home/u/a', '/home/u/b', '/c'],
  ])
  state().goForward()
  // Going forward led to index 1. Visiting "/d" from there keeps the first two entries and drops
  // "/c", so the next step forward finds nothing.
  state().setDirectory('/d')
  state().goForward()
  expect([directory(), state().directoryHistory]).toEqual([
    ['/d', '/d'],
    ['/home/u/a', '/home/u/b', '/d'],
  ])
})

// "~" is replaced only at the end of the text or before a slash or backslash, so "~other/x" stays.
// Without a known home folder it stays as well, and blanks alone give an empty path.
test.each([
  ['~', '/home/u', '/home/u'],
  ['~', null, '~'],
  ['~/x//y/', '/home/u', '/home/u/x/y'],
  ['~\\x', 'C:\\Users\\u', 'C:/Users/u/x'],
  ['~other/x', '/home/u', '~other/x'],
  [' ', '/home/u', ''],
])('reads the path %j with the home folder %s as %s', async (path, home, expected) => {
  const { expandHomePath } = await import('./directory-store')
  expect(expandHomePath(path, home)).toBe(expected)
})

// A window without a stored folder takes the chats root, or shows the home folder unready until
// that root is told. Stored folders are kept; "~/a" could not be expanded at the start and becomes
// "/home/u/a" now. "/" counts as an unknown home, so nothing becomes ready.
test.each([
  ['a window without a folder shows the chats', {}, '/home/u', '/chats', '/chats', true],
  ['and waits as long as nobody knows where they are', {}, '/home/u', null, '/home/u', false],
  ['a chosen folder stays', { lastDirectory: '/a' }, '/home/u', '/chats', '/a', true],
  ['a path below the home folder finds its place', { lastDirectory: '~/a' }, '/home/u', '/chats', '/home/u/a', true],
  ['without a home folder nothing is ready', {}, '/', null, '/', false],
])('when the home folder becomes known, %s', async (_rule, stored, home, chatsRoot, expected, isReady) => {
  // Leaves no environment and no working directory from which a home folder could be taken.
  vi.stubGlobal('process', { ...process, env: {}, cwd: undefined })
  const { state, directory } = await openWindow(stored as Record<string, string>)
  state().synchronizeHomeDirectory(home, chatsRoot)
  const { currentDirectory, isHomeReady, homeDirectory } = state()
  expect([currentDirectory, isHomeReady, homeDirectory]).toEqual([expected, isReady, home])
  // With "/" as home the store does not hand the client a folder, so the two are compared only
  // when ready.
  if (isReady) expect(directory()).toEqual([expected, expected])
})
