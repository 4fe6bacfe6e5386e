/*
 * Runs the theme store with importing, deleting, publishing and following against a fake server. A
 * request stays open until the test answers it, so answers can come late, out of order or after a
 * change of server. Requests are taken in the order they were sent, and a test must take each one
 * it wants answered. Saving settings is mocked, so its calls show what would have been saved.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { ThemeDefinition } from '../contract/themes'
import { pause } from '../lib/pause'
import { setRuntimeEndpoint } from '../runtime/endpoint'
import { updateSettings } from '../runtime/settings/settings-record'
import { getLocalStorage } from '../runtime/storage'
import { getDefaultTheme } from './built-in-themes/built-in-themes'
import { deleteImportedTheme, importTheme, reloadCustomThemes } from './custom-themes'
import { expandTheme } from './expand-theme'
import { publishTheme } from './publish-theme'
import { setThemeMode } from './theme-choices'
import { runtimePreferenceKey } from './theme-preference'
import { followThemeSources } from './theme-sources'
import { initialThemeState, selectCurrentTheme, useThemeStore } from './theme-store'

const server = vi.hoisted(() => {
  vi.stubGlobal('window', new EventTarget())
  vi.stubGlobal('matchMedia', () => Object.assign(new EventTarget(), { matches: false }))
  vi.stubGlobal('cancelAnimationFrame', () => {})
  /** Requests wait here until the test answers them. */
  return { waiting: [] as { answer: (body: object, status?: number) => Promise<void>; fail: () => void }[] }
})

vi.mock('../runtime/settings/settings-record', () => ({ updateSettings: vi.fn() }))
vi.mock('../runtime/request', () => ({
  runtimeFetch: () =>
    new Promise<Response>((resolve, reject) => {
      const answer = async (body: object, status = 200) => {
        // After the answer the test waits a turn, so that the code awaiting the response can go on
        // before the store is looked at.
        resolve(Response.json(body, { status }))
        await pause(0)
      }
      // fetch rejects with a TypeError when the network fails, unlike an error status, which still
      // resolves.
      server.waiting.push({ answer, fail: () => reject(new TypeError('Failed to fetch')) })
    }),
}))

/**
 * Takes the oldest open request, and throws at once when the code under test has sent none.
 */
function takeRequest() {
  const request = server.waiting.shift()
  if (!request) throw new Error('No request is waiting')
  return request
}

function makeTheme(id: string): ThemeDefinition {
  const { colors } = getDefaultTheme('dark')
  return { metadata: { id, name: id, variant: 'dark' }, colors }
}

const shownTheme = () => selectCurrentTheme(useThemeStore.getState()).metadata.id
const customIds = () => useThemeStore.getState().customThemes.map(({ metadata }) => metadata.id)

// The endpoint and the storage come before the store, because the initial state is read from what
// is stored for the current server.
beforeEach(() => {
  setRuntimeEndpoint({ apiBaseUrl: 'https://one.test', runtimeKey: 'host:one' })
  getLocalStorage().clear()
  server.waiting = []
  vi.mocked(updateSettings).mockClear()
  useThemeStore.setState(initialThemeState())
})

test('an imported theme is shown and saved, and one that is deleted gives way to the default', async () => {
  const imported = importTheme(makeTheme('vscode-import-dark'))
  // The server answers with another id than the one sent; from here on the server's id counts.
  await takeRequest().answer({ theme: makeTheme('mine') })
  expect((await imported).metadata.id).toBe('mine')
  expect(shownTheme()).toBe('mine')
  expect(updateSettings).toHaveBeenCalledExactlyOnceWith({
    themeId: 'mine',
    themeVariant: 'dark',
    useSystemTheme: false,
    darkThemeId: 'mine',
  })

  const deleted = deleteImportedTheme('mine')
  await takeRequest().answer({ success: true })
  await deleted
  expect([shownTheme(), customIds()]).toEqual(['morvalen-dark', []])
  // No request is answered here, so a built-in theme has to be refused without waiting for the
  // server.
  await expect(deleteImportedTheme('morvalen-dark')).rejects.toThrow('unsupported')
})

// An answer with status 200 but no success counts as a failure too, just like an error status or a
// lost connection.
test.each<[string, (request: ReturnType<typeof takeRequest>) => unknown]>([
  ['refuses', ({ answer }) => answer({ error: 'locked' }, 500)],
  ['answers something else', ({ answer }) => answer({})],
  ['can’t be reached', ({ fail }) => fail()],
])('a theme stays when the server %s', async (_name, reply) => {
  useThemeStore.setState({ customThemes: [expandTheme(makeTheme('mine'))] })
  // The expectation is attached before the reply, so the rejection already has a handler when it
  // comes.
  const outcome = expect(deleteImportedTheme('mine')).rejects.toThrow('delete')
  reply(takeRequest())
  await outcome
  expect(customIds()).toEqual(['mine'])
})

test('of two imports only the later one is shown, and none after another choice', async () => {
  const both = [importTheme(makeTheme('first')), importTheme(makeTheme('second'))]
  const [first, second] = [takeRequest(), takeRequest()]
  // The answers arrive in reverse. The list follows the order of arrival, but the theme shown is
  // the one asked for last.
  await second.answer({ theme: makeTheme('second') })
  await first.answer({ theme: makeTheme('first') })
  await Promise.all(both)
  expect([shownTheme(), customIds()]).toEqual(['second', ['second', 'first']])

  const third = importTheme(makeTheme('third'))
  // Choosing a mode while the import is under way counts as a newer choice: the third theme still
  // joins the list but isn't shown.
  setThemeMode('light')
  await takeRequest().answer({ theme: makeTheme('third') })
  await third
  expect([shownTheme(), customIds()]).toEqual(['morvalen-light', ['second', 'first', 'third']])
})

// The last case is a success by status, but its theme doesn't fit the schema and so counts as not
// saved.
test.each([
  [{}, 409, 'conflict'],
  [{}, 413, 'size'],
  [{}, 500, 'save'],
  [{ theme: { metadata: {} } }, 200, 'save'],
])('an import that is answered with %j and %i fails', async (body, status, code) => {
  const imported = importTheme(makeTheme('mine'))
  const outcome = expect(imported).rejects.toMatchObject({ name: 'ThemeImportError', code })
  await takeRequest().answer(body, status)
  await outcome
})

test('a list that was asked for before an import does not take the new theme away', async () => {
  const list = reloadCustomThemes()
  const imported = importTheme(makeTheme('mine'))
  const [oldList, save] = [takeRequest(), takeRequest()]
  await save.answer({ theme: makeTheme('mine') })
  // This list is older than the import and lacks the theme. It must not replace the newer list,
  // yet it still has to end the loading state.
  await oldList.answer({ themes: [] })
  await Promise.all([list, imported])
  expect([customIds(), useThemeStore.getState().customThemesLoading]).toEqual([['mine'], false])
})

test('a chosen theme of the server is there at the next start, and its arrival changes nothing', async () => {
  const stop = publishTheme()
  const imported = importTheme(makeTheme('mine'))
  await takeRequest().answer({ theme: makeTheme('mine') })
  await imported
  stop()

  // Resetting the store while the storage keeps its content acts as a new start. The theme is
  // shown before the server's list has been asked for.
  useThemeStore.setState(initialThemeState())
  expect(shownTheme()).toBe('mine')
  const shown = selectCurrentTheme(useThemeStore.getState())
  const list = reloadCustomThemes()
  await takeRequest().answer({ themes: [makeTheme('other'), makeTheme('mine')] })
  await list
  expect(customIds()).toEqual(['other', 'mine'])
  // Compares the object itself, not its content: an equal theme from the server must not replace
  // the one shown.
  expect(selectCurrentTheme(useThemeStore.getState())).toBe(shown)
})

test('with another server come its themes and what was chosen there, and nothing of the old one arrives', async () => {
  // The second server has a stored choice in advance. Its dark theme will arrive with the list,
  // its light theme never does.
  getLocalStorage().setItem('themePreference:host:two', JSON.stringify({ themeMode: 'dark', lightThemeId: 'a', darkThemeId: 'theirs' }))
  const stop = followThemeSources()
  const oldList = takeRequest()
  const imported = importTheme(makeTheme('mine'))
  const outcome = expect(imported).rejects.toMatchObject({ code: 'connection' })
  const save = takeRequest()

  // The server changes while a list and an import are still open; both are answered afterwards and
  // must leave no trace in the store.
  setRuntimeEndpoint({ apiBaseUrl: 'https://two.test', runtimeKey: 'host:two' })
  await oldList.answer({ themes: [makeTheme('old')] })
  await save.answer({ theme: makeTheme('mine') })
  await outcome
  // The chosen dark theme isn't known until the new server's list is there, so the default stands
  // in for it.
  expect([shownTheme(), customIds()]).toEqual(['morvalen-dark', []])
  await takeRequest().answer({ themes: [makeTheme('theirs')] })
  expect([shownTheme(), customIds()]).toEqual(['theirs', ['theirs']])

  // The light theme "a" is still unknown: it is looked for once, and not for ever.
  await takeRequest().answer({ themes: [makeTheme('theirs')] })
  expect(server.waiting).toEqual([])
  // Changing servers and receiving themes are not choices by the user, so nothing may be saved.
  expect(updateSettings).not.toHaveBeenCalled()
  stop()
})

test('of two quick choices in another window the last one counts', async () => {
  const stops = [publishTheme(), followThemeSources()]
  const key = runtimePreferenceKey('host:one')
  const choice = (themeMode: string) => JSON.stringify({ ...useThemeStore.getState().preference, themeMode })
  // The storage already holds the last choice when the events arrive, as it can when another
  // window writes twice in quick succession.
  getLocalStorage().setItem(key, choice('light'))
  for (const newValue of [choice('dark'), choice('light')]) {
    window.dispatchEvent(Object.assign(new Event('storage'), { key, newValue }))
    // Following the first event must not write dark back, which would overwrite the newer light in
    // the storage shared by both windows.
    expect(getLocalStorage().getItem(key)).toBe(choice('light'))
  }
  expect(useThemeStore.getState().preference.themeMode).toBe('light')
  stops.forEach((stop) => stop())
})
