/*
 * Takes a window's settings through a fake browser and two fake servers: in from the server, into
 * the stores and the browser's storage, and back out by PUT. The tests set `records`, call
 * openPage, move the fake clock and then compare stores, `notices`, `browser.values` and `sent`.
 * openPage opens the window before it imports the modules, and sets the endpoint before a sync
 * starts, since syncSettings captures its context at once. Time moves only when a test advances
 * it, so an answer under way has to be awaited together with the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { pause } from '../../lib/pause'
import type { SettingsSyncedNotice } from '../../runtime/settings/setting-bindings'
import { createTestBrowser } from '../test-browser'

// A window's settings between its stores, its browser and two servers.

let browser: ReturnType<typeof createTestBrowser>
/** The settings of each server; "down" doesn't answer them. */
let records: Record<string, Record<string, unknown>>
/**
 * The PUT bodies in the order in which they came, so an empty list proves that nothing was saved.
 */
let sent: { server: string; body: Record<string, unknown> }[]

beforeEach(() => {
  vi.useFakeTimers({ now: 1000 })
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  browser = createTestBrowser()
  // A host without an entry here gets a 404, which is how "down" works; a test adds further
  // servers by adding entries.
  records = { one: {}, two: {} }
  sent = []
})

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

/** Answers 50 ms after the request, with the record as it was then. */
async function answer(input: RequestInfo | URL, init: RequestInit = {}): Promise<Response> {
  const { hostname, pathname } = new URL(String(input))
  const record = records[hostname]
  if (pathname !== '/api/config/settings' || !record) return new Response(null, { status: 404 })
  if (init.method === 'PUT') {
    const body = JSON.parse(String(init.body)) as Record<string, unknown>
    sent.push({ server: hostname, body })
    // A PUT is merged into the record, so fields that it leaves out keep their values, and it is
    // answered with the whole record.
    Object.assign(record, body)
  }
  // Turned into text before the pause: what a test changes in `records` during the 50 ms can't get
  // into this answer any more.
  const text = JSON.stringify(record)
  await pause(50)
  return new Response(text)
}

/**
 * Opens a window on the same `browser` as before, so a second call in one test finds what the
 * first window stored.
 */
async function openPage(server = 'one') {
  browser.openWindow()
  const { useUIStore: store } = await import('../ui-store')
  vi.stubGlobal('fetch', answer)
  // Stubbed although it is undefined, so that unstubAllGlobals puts back the former value whatever
  // the settings write here meanwhile.
  vi.stubGlobal('__MORVALEN_HOME__', undefined)
  const { setRuntimeEndpoint } = await import('../../runtime/endpoint')
  // Successes and failures share one list, so a test can check their number and order at once.
  const notices: (SettingsSyncedNotice | 'failed')[] = []
  window.addEventListener('morvalen:settings-synced', (event) => notices.push((event as CustomEvent<SettingsSyncedNotice>).detail))
  window.addEventListener('morvalen:settings-sync-failed', () => notices.push('failed'))
  const switchTo = (host: string) => setRuntimeEndpoint({ apiBaseUrl: `http://${host}`, runtimeKey: host })
  switchTo(server)
  const { syncSettings } = await import('./settings-sync')
  // The sync waits for an answer that comes after 50 ms of fake time, so awaiting it alone would
  // never end. 60 ms bring the answer; 3000 more let timers run that were started on the way.
  const synchronise = async () => {
    await Promise.all([syncSettings(), vi.advanceTimersByTimeAsync(60)])
    await vi.advanceTimersByTimeAsync(3000)
  }
  return { store, notices, switchTo, syncSettings, synchronise, ...(await import('./shared-preferences')) }
}

// The first sync marks the device as seeded for "one". In the second, withoutDeviceSettings takes
// the size out, so 90 stays and 150 is ignored, while the line wrap still follows the server. The
// second notice therefore has no fontSize.
test('a device takes sizes from a server once and keeps its own from then on', async () => {
  records.one = { fontSize: 130, codeBlockLineWrap: true }
  const page = await openPage()
  await page.synchronise()
  expect(page.store.getState()).toMatchObject({ fontSize: 130, codeBlockLineWrap: true })
  page.store.getState().setFontSize(90)
  records.one = { fontSize: 150, codeBlockLineWrap: false }
  await page.synchronise()
  expect(page.store.getState()).toMatchObject({ fontSize: 90, codeBlockLineWrap: false })
  expect(page.notices.map((notice) => notice !== 'failed' && notice.settings.fontSize)).toEqual([130, undefined])
})

// Auto-save has to run before the change, since its subscription hands the change to
// updateSettings. Pending changes are spread over the answer last, so the user's false wins over
// the server's true.
test('what the user changes while the answer is on its way stays', async () => {
  records.one = { diffHideWhitespace: true, showDeletionDialog: false }
  const page = await openPage()
  page.startSettingsAutoSave()
  const synchronised = page.syncSettings({ bootstrap: false })
  page.store.getState().setTableCellWrap(false)
  records.one.tableCellWrap = true
  await Promise.all([synchronised, vi.advanceTimersByTimeAsync(60)])
  expect(page.store.getState()).toMatchObject({ diffHideWhitespace: true, showDeletionDialog: false, tableCellWrap: false })
  // adoptTheme was not given and takes the value of bootstrap.
  expect(page.notices).toMatchObject([{ bootstrap: false, adoptTheme: false }])
  await vi.advanceTimersByTimeAsync(1000)
  // Only the user's change goes out: the values that the sync wrote into the store are not sent
  // back.
  expect(sent).toEqual([{ server: 'one', body: { tableCellWrap: false } }])
})

// The switch comes 20 ms into an answer of 50. The context is then no longer current, so
// syncSettings returns before it applies anything, and reports neither success nor failure.
test('settings of a server that the window has left are dropped', async () => {
  records = { one: { codeBlockLineWrap: true, lastDirectory: '/one' }, two: { lastDirectory: '/two' } }
  const page = await openPage()
  const synchronised = page.syncSettings()
  await vi.advanceTimersByTimeAsync(20)
  page.switchTo('two')
  await Promise.all([synchronised, vi.advanceTimersByTimeAsync(60)])
  expect([page.store.getState().codeBlockLineWrap, page.notices, browser.values.has('lastDirectory')]).toEqual([false, [], false])
  await page.synchronise()
  expect([page.notices.length, browser.values.get('lastDirectory')]).toEqual([1, '/two'])
})

// Without a loaded record `apply` never runs, so not even the mark that seeds the device is
// stored.
test('a server without settings changes nothing', async () => {
  const page = await openPage('down')
  await page.synchronise()
  expect([page.notices, browser.values.size]).toEqual([['failed'], 0])
})

// The index has the latest server first. The second visit moves "one" to the front, giving one,
// three, two; "four" and "five" fill the five places, and "six" pushes out "two", although "one"
// was opened before it.
test('the browser keeps the settings of the last five servers', async () => {
  const page = await openPage()
  for (const server of ['one', 'two', 'three', 'one', 'four', 'five', 'http://six']) {
    const host = server.replace('http://', '')
    records[host] = { defaultAgent: host, fontSize: 120 }
    page.switchTo(host)
    await page.synchronise()
  }
  const mirrors = [...browser.values].filter(([key]) => key.startsWith('morvalen.settingsMirror.v2:'))
  expect(mirrors.map(([key]) => key.split(':')[1]).toSorted()).toEqual(['five', 'four', 'one', 'six', 'three'])
  // The font size is missing although this first sync of "six" still had it in its record: the
  // mirror leaves it out.
  expect(JSON.parse(browser.values.get('morvalen.settingsMirror.v2:six') ?? '')).toEqual({ defaultAgent: 'six' })
  expect(browser.values.get('morvalen.settingsMirror.v2.index')).toBe('["six","five","four","one","three"]')
})

// The app's name has its spaces collapsed and is cut to 64 characters: "My app " takes 7, which
// leaves 57 of the 100 x. Of the projects only "a" is collapsed, so the list of collapsed ones
// holds just its id.
test('single values are written for those who read them directly, and removed with their settings', async () => {
  const projects = [
    { id: 'a', path: '/a', sidebarCollapsed: true },
    { id: 'b', path: '/b' },
  ]
  records.one = {
    projects,
    homeDirectory: '/home/u',
    pwaAppName: `  My   app ${'x'.repeat(100)}`,
    mobileKeyboardMode: 'native',
    directoryShowHidden: false,
    sttModel: '',
    dictationEnabled: false,
  }
  const page = await openPage()
  const { getDirectoryShowHidden } = await import('../file-listing-switches')
  await page.synchronise()
  expect(Object.fromEntries(browser.values)).toMatchObject({
    projects: JSON.stringify(projects),
    homeDirectory: '/home/u',
    'mv.sessions.projectCollapse': '["a"]',
    'morvalen.pwaName': `My app ${'x'.repeat(57)}`,
    'morvalen.mobileKeyboardMode': 'native',
    directoryTreeShowHidden: 'false',
    sttModel: '',
    dictationEnabled: 'false',
  })
  expect(getDirectoryShowHidden()).toBe(false)
  expect((globalThis as Record<string, unknown>).__MORVALEN_HOME__).toBe('/home/u')
  // Resets are installed for this one switch, which has to clear the home folder before "two" has
  // answered anything.
  const stopResets = (await import('../../runtime/switch-reset')).installRuntimeSwitchReset()
  page.switchTo('two')
  stopResets()
  // Else that one would be told of the other's home folder as its own.
  expect((globalThis as Record<string, unknown>).__MORVALEN_HOME__).toBeUndefined()
  page.switchTo('one')

  records.one = {}
  await page.synchronise()
  // Keys that start with "morvalen." are filtered out here, so the keyboard mode is checked on its
  // own.
  const left = [...browser.values.keys()].filter((key) => !key.startsWith('morvalen.') && !key.endsWith('store'))
  expect([left, browser.values.has('morvalen.mobileKeyboardMode')]).toEqual([[], false])
})

// Auto-save runs during the switch, so the empty `sent` also shows that resetting the stores
// doesn't save the defaults to "two". The keymap is no setting of one server and stays "vim"
// throughout.
test('what agents may do, what is cleared up and who reads texts holds for one server alone', async () => {
  records.one = {
    permissionDefaultMode: 'auto',
    autoDeleteEnabled: true,
    readbackModel: 'one/small',
    fileEditorKeymap: 'vim',
    openaiCompatibleUrl: 'http://voice.one',
  }
  const page = await openPage()
  let readingAddress = ''
  const { registerSettingBinding } = await import('../../runtime/settings/setting-bindings')
  // The test holds this setting in a variable of its own, so what the sync and the reset write can
  // be read back.
  registerSettingBinding('openaiCompatibleUrl', { read: () => readingAddress, write: (address) => void (readingAddress = address) })
  page.startSettingsAutoSave()
  const stopResets = (await import('../../runtime/switch-reset')).installRuntimeSwitchReset()
  await page.synchronise()
  const read = () => {
    const { permissionDefaultMode, autoDeleteEnabled, readbackModel, fileEditorKeymap } = page.store.getState()
    return [permissionDefaultMode, autoDeleteEnabled, readbackModel, readingAddress, fileEditorKeymap]
  }
  expect(read()).toEqual(['auto', true, 'one/small', 'http://voice.one', 'vim'])
  page.switchTo('two')
  // Read right after the switch, with no answer from "two" yet: these are the initial settings of
  // a server.
  expect(read()).toEqual(['ask', false, '', '', 'vim'])
  await page.synchronise()
  stopResets()
  expect([read(), sent]).toEqual([['ask', false, '', '', 'vim'], []])

  page.switchTo('one')
  await page.synchronise()
  // The last sync left "auto" in the browser's reach, and the new window doesn't sync, so it must
  // start with "ask" by itself.
  const next = await openPage('two')
  expect(next.store.getState()).toMatchObject({ permissionDefaultMode: 'ask', autoDeleteEnabled: false, fileEditorKeymap: 'vim' })
})

test('a window saves what changes in its stores, each change once', async () => {
  records.one = { favoriteAgents: ['plan'] }
  const page = await openPage()
  const { useSessionDisplayModeStore } = await import('../session-display-mode-store')
  const settled = vi.fn()
  page.initializeSharedPreferences({ logLabel: '[test]', onAppearanceSettled: settled })
  await vi.advanceTimersByTimeAsync(500)
  expect([settled.mock.calls.length, page.store.getState().favoriteAgents, sent]).toEqual([1, ['plan'], []])

  page.store.getState().toggleFavoriteAgent('build')
  page.store.getState().setUiFont('serif')
  page.store.getState().setFontSize(120)
  page.store.getState().setEnterToSend(false)
  useSessionDisplayModeStore.getState().setAnimatedActivityIndicators(true)
  await vi.advanceTimersByTimeAsync(500)
  // Five changes make one PUT with three fields, from both stores. The font size and enterToSend
  // changed too, but are not sent.
  expect(sent).toEqual([{ server: 'one', body: { favoriteAgents: ['plan', 'build'], uiFont: 'serif', animatedActivityIndicators: true } }])
})

// "no" is not a boolean, so that field keeps its default of true while the other is taken over. In
// the second window the user's later true must win over the former false.
test('the former record of appearance counts once', async () => {
  browser.values.set('appearance-preferences', '{"showReasoningTraces":false,"collapsibleThinkingBlocks":"no"}')
  await openPage()
  const { initializeAppearancePreferences } = await import('./appearance-preferences')
  await initializeAppearancePreferences()
  const { useUIStore } = await import('../ui-store')
  expect(useUIStore.getState()).toMatchObject({ showReasoningTraces: false, collapsibleThinkingBlocks: true })
  useUIStore.getState().setShowReasoningTraces(true)
  vi.runAllTimers()

  browser.openWindow()
  const { useUIStore: next } = await import('../ui-store')
  await (await import('./appearance-preferences')).initializeAppearancePreferences()
  expect(next.getState().showReasoningTraces).toBe(true)
})
