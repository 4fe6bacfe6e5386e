/*
 * Runs the interface store against a simulated browser and checks what ends up in memory and in
 * the stored record `ui-store`. Each test opens one or more windows with `openWindow`, which gives
 * separate stores over the same storage, calls setters, and lets the fake timers run before it
 * reads the record. The first group has two windows write in turn; the later ones feed in damaged
 * or older records, then go through the docked panel, the pages in place of the chat and the
 * sizes. Modules that work on a store are imported after the window is opened, so that they share
 * its instance.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { ContextPanels } from './context-panel/context-panel'
import { createTestBrowser } from './test-browser'

let browser: ReturnType<typeof createTestBrowser>

beforeEach(() => {
  // The clock stands at 1000 until a test moves it, so the order in time of two changes is decided
  // by the test and not by the speed of the machine.
  vi.useFakeTimers({ now: 1000 })
  // Keeps the output quiet and also records the calls, which the test of unreadable records counts
  // on.
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  browser = createTestBrowser()
})

// The clock, stubbed globals such as `Element` and `document`, and the spy on `console.warn` would
// otherwise leak into the next test.
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

/**
 * Where nothing is stored yet this reads as an empty object, so a test fails on its comparison and
 * not on a missing property.
 */
const storedState = () => browser.readRecord('ui-store')?.state ?? {}
const storedPanels = () => Object.keys(storedState().contextPanelByDirectory ?? {})

/**
 * The order matters: the browser has to switch to the new window before the import, as the store
 * reads its record while its module loads.
 */
async function openWindow() {
  browser.openWindow()
  return (await import('./ui-store')).useUIStore
}

describe('several windows', () => {
  test('each writes only what it changed itself', async () => {
    const one = await openWindow()
    one.getState().openContextFile('/shared', '/shared/a')
    one.getState().setShortcutOverrides({ open_settings: 'mod+1' })
    vi.runAllTimers()
    const two = await openWindow()

    // From here on both windows have changes that wait for their timers. Window two loaded a font
    // size of 100 and is not told of the 120.
    one.getState().setFontSize(120)
    one.getState().setShortcutOverrides({ open_settings: 'mod+1', open_help: 'mod+2' })
    one.getState().openContextFile('/one', '/one/a')
    two.getState().setShortcutOverrides({ open_settings: 'mod+3' })
    two.getState().openContextFile('/two', '/two/a')
    vi.runAllTimers()
    // By now 120 is stored. If window two wrote its whole state along with the padding, its own
    // 100 would replace that.
    two.getState().setPadding(110)
    one.getState().setShortcutOverrides({ open_help: 'mod+2' })
    vi.runAllTimers()

    expect(storedState()).toMatchObject({ fontSize: 120, padding: 110, shortcutOverrides: { open_help: 'mod+2' } })
    // Window one does not know `/two` and window two does not know `/one`, yet neither write drops
    // the folder of the other. Sorted, because the order of the keys is not under test.
    expect(storedPanels().toSorted()).toEqual(['/one', '/shared', '/two'])
    // Joining happens in the record alone. In memory window two keeps what it had, as no storage
    // event is sent here.
    expect(two.getState()).toMatchObject({ fontSize: 100, shortcutOverrides: { open_settings: 'mod+3' } })
  })

  test('a panel that both have changed keeps the files that either has opened, and loses those that were closed here', async () => {
    const one = await openWindow()
    one.getState().openContextFile('/p', '/p/old')
    one.getState().openContextFile('/p', '/p/shared')
    vi.runAllTimers()
    const two = await openWindow()
    // Sets the changes below apart in time from the two files that both windows loaded.
    vi.advanceTimersByTime(10)
    one.getState().openContextFileAtLine('/p', '/p/one', 3)
    one.getState().setContextSurfaceWidth('/p', 'file', 500)
    one.getState().setActiveContextPanelTab('/p', 'file:/p/one')
    vi.runAllTimers()
    // The record now holds old, shared and one. Window two knows old and shared, closes old and
    // adds two, so its write has to take away one tab, add one, and leave `/p/one`, which it has
    // never seen.
    two.getState().closeContextPanelTab('/p', 'file:/p/old')
    two.getState().openContextFile('/p', '/p/two')
    two.getState().closeContextPanel('/p')
    vi.runAllTimers()

    const { tabs, ...panel } = (storedState() as { contextPanelByDirectory: ContextPanels }).contextPanelByDirectory['/p']!
    expect(tabs.map(({ id }) => id).toSorted()).toEqual(['file:/p/one', 'file:/p/shared', 'file:/p/two'])
    // Each window contributes a part of the same panel: the closing comes from window two, which
    // wrote last, and the width of 500 from window one.
    expect(panel).toMatchObject({ isOpen: false, widthByMode: { file: 500 } })
  })

  test('a file that one has closed does not come back from the other, unless it is shown there', async () => {
    const one = await openWindow()
    for (const name of ['a', 'b', 'c']) one.getState().openContextFile('/p', `/p/${name}`)
    vi.runAllTimers()
    const two = await openWindow()
    // The record is down to b, while window one still has a, b and c in memory with c in front, as
    // it was opened last.
    two.getState().closeContextPanelTabs('/p', ['file:/p/a', 'file:/p/c'])
    vi.runAllTimers()
    // Closing the panel makes window one write the folder again. File a must stay away although
    // window one still lists it; c returns, because it is the tab shown there.
    one.getState().closeContextPanel('/p')
    vi.runAllTimers()
    const { tabs } = (storedState() as { contextPanelByDirectory: ContextPanels }).contextPanelByDirectory['/p']!
    expect(tabs.map(({ id }) => id).toSorted()).toEqual(['file:/p/b', 'file:/p/c'])
  })

  test('whoever goes to a chat uncovers it alone, also where its folder comes on screen a moment later', async () => {
    const one = await openWindow()
    // No element is found on the page, whatever the modules below look for.
    Object.assign(document, { querySelector: () => null })
    const { notePanelsInSight, showChat } = await import('./show-chat')
    for (const folder of ['/here', '/there', '/elsewhere']) {
      one.getState().openContextFile(folder, `${folder}/a`)
      one.getState().toggleContextPanelExpanded(folder, 'right')
    }
    // Lists the folders whose panel is enlarged, in the order in which they were opened.
    const listLarge = () => Object.entries(one.getState().contextPanelByDirectory).flatMap(([key, { expanded }]) => (expanded ? key : []))
    notePanelsInSight('/here')
    vi.advanceTimersByTime(10)
    // `/here` was in sight when the chat was asked for, so it shrinks at once. The other two stay
    // large, since nobody has looked at them.
    showChat()
    expect(listLarge()).toEqual(['/there', '/elsewhere'])
    // The clock has not moved since `showChat`, so `/there` counts as the folder that the chat
    // brought on screen and is uncovered as well.
    notePanelsInSight('/there')
    expect(listLarge()).toEqual(['/elsewhere'])
    vi.advanceTimersByTime(10)
    // Enlarged anew after the chat was shown, `/here` must keep its size when it is noted again.
    // Otherwise a user could not enlarge a panel after going to a chat.
    one.getState().toggleContextPanelExpanded('/here', 'right')
    notePanelsInSight('/here')
    expect(listLarge()).toEqual(['/here', '/elsewhere'])
  })

  test('a panel that one window no longer remembers stays while it is among the newest', async () => {
    const one = await openWindow()
    one.getState().openContextFile('/old', '/old/a')
    vi.runAllTimers()
    const two = await openWindow()
    // Twenty folders, 10 ms apart, push `/old` out of the memory of window one and give every
    // folder a time of its own.
    for (let index = 0; index < 20; index += 1) {
      vi.advanceTimersByTime(10)
      one.getState().toggleContextSurface(`/${index}`, 'git')
    }
    // This makes `/old` recent again, in the window that still remembers it. Of the 21 folders
    // `/0` is then the oldest, so the record keeps 20 with `/old` and without `/0`.
    two.getState().openContextFile('/old', '/old/b')
    vi.runAllTimers()
    expect(Object.keys(one.getState().contextPanelByDirectory)).not.toContain('/old')
    expect([storedPanels().length, storedPanels().includes('/old'), storedPanels().includes('/0')]).toEqual([20, true, false])
  })

  test.each([false, true])(
    'they follow one another in where surfaces are docked, unless that would restart a page: %j',
    async (isRunning) => {
      const one = await openWindow()
      one.getState().toggleContextSurface('/p', 'terminal')
      vi.runAllTimers()
      const two = await openWindow()
      // Imported after window two was opened, so it is the store of window two that follows the
      // changes.
      const { syncContextSurfaceZonesFromStorage } = await import('./context-panel/context-zone-sync')
      vi.stubGlobal('Element', class {})
      // Whatever is looked up on the page is either found or not. That answer alone separates the
      // two runs of this test.
      Object.assign(document, { querySelector: () => (isRunning ? {} : null) })
      const stop = syncContextSurfaceZonesFromStorage()
      one.getState().moveContextSurfaceToZone('terminal', 'bottom')
      one.getState().openContextFile('/p', '/p/a')
      vi.runAllTimers()

      const written = browser.values.get('ui-store')
      // The real record comes first. The broken text and the record without fields after it must
      // neither throw nor undo what was adopted.
      for (const newValue of [written, 'no json', '{"state":{}}']) {
        // A plain `Event` does not take over `key` and `newValue` from its options, so they are
        // put on the object afterwards.
        window.dispatchEvent(Object.assign(new Event('storage'), { key: 'ui-store', newValue }))
      }
      vi.runAllTimers()
      // When the terminal may move, its old zone closes and the bottom one opens. When it may not,
      // the panel of window two stays as it was.
      expect(two.getState().contextPanelByDirectory['/p']).toMatchObject(
        isRunning ? { isOpen: true } : { isOpen: false, zones: { bottom: { isOpen: true } } },
      )
      // Compared as text: following another window must not count as a change of one's own, or two
      // windows could answer each other's writes without end.
      expect(browser.values.get('ui-store')).toBe(written)
      stop()
    },
  )
})

describe('what was stored', () => {
  // Three ways to be unreadable: text that breaks off, JSON of the wrong shape, and a proper
  // record whose state is null.
  test.each(['{"state":', '[]', '{"state":null,"version":23}'])('%j is no record: the window starts afresh and says so', async (text) => {
    browser.values.set('ui-store', text)
    const store = await openWindow()
    expect(store.getState()).toMatchObject({ fontSize: 100, contextPanelByDirectory: {} })
    expect(console.warn).toHaveBeenCalled()
    // A bad record must not block later writes either; the next change replaces it.
    store.getState().setFontSize(110)
    vi.runAllTimers()
    expect(storedState()).toMatchObject({ fontSize: 110 })
  })

  test('fields that make no sense read as their defaults', async () => {
    // Each field is judged for itself, so the valid padding of 120 survives among the others.
    // Lists lose their bad entries and keep the rest, as `['git', ' ', 3]` reads as `['git']`, and
    // a width of 1000 comes down to 480.
    browser.writeRecord(
      'ui-store',
      {
        fontSize: 'big',
        fileEditorKeymap: 'emacs',
        largeTextPasteBehavior: 1,
        toolJsonViewMode: null,
        autoSaveEnabled: 'no',
        contextRailOrder: ['git', ' ', 3],
        contextRailHiddenSurfaces: 'git',
        contextSurfaceZones: { git: 'left', diff: 'right', x: 'left' },
        contextEditorTreeWidth: 1000,
        contextPanelByDirectory: [],
        padding: 120,
      },
      23,
    )
    expect((await openWindow()).getState()).toMatchObject({
      fontSize: 100,
      fileEditorKeymap: 'default',
      largeTextPasteBehavior: 'ask',
      toolJsonViewMode: 'summary',
      autoSaveEnabled: true,
      contextRailOrder: ['git'],
      contextRailHiddenSurfaces: [],
      contextSurfaceZones: { git: 'left' },
      contextEditorTreeWidth: 480,
      contextPanelByDirectory: {},
      padding: 120,
    })
  })

  test('no damaged field keeps a window from starting', async () => {
    const intact = (await openWindow()).getState()
    // The fields are taken from a fresh store, so a field that is added later is covered without a
    // change here.
    const fields = Object.entries(intact).filter(([, value]) => typeof value !== 'function')
    for (const damaged of [null, 7, 'x', [null, 'x', {}], { a: null, b: 'x', c: { tabs: [null], zones: 3 }, mode: [] }]) {
      // Version 0 passes through the whole migration, 13 through a part of it, and 23 is the
      // current one, which is read without migrating. With five kinds of damage that makes 15
      // starts.
      for (const version of [0, 13, 23]) {
        browser.writeRecord('ui-store', Object.fromEntries(fields.map(([field]) => [field, damaged])), version)
        const store = await openWindow()
        // `persist` swallows an error thrown while it loads and merely leaves this flag false, so
        // the test has to ask for it.
        expect(store.persist.hasHydrated()).toBe(true)
        // Damage may also show up later, when the panels are used, so one of them is changed as
        // well.
        store.getState().toggleContextSurface('/p', 'git')
      }
    }
  })

  // Builds a template as older versions stored it; the message was the same for all four kinds.
  const former = (title: string) => ({ title, message: '{last_message}' })
  const formerTemplates = {
    completion: former('{agent_name} is ready'),
    error: former('Tool error'),
    question: former('{agent_name} needs input'),
    subtask: former('Subtask complete'),
  }
  // Each row holds the stored version, the stored fields and what must come out. Neighbouring rows
  // mark where a step ends: a terminal font size of 13 becomes 14 from version 10 but stays 13
  // from version 11, and a template is emptied if it still has its former text but kept if the
  // title was changed to "Oh".
  const cases: [number, Record<string, unknown>, Record<string, unknown>][] = [
    [0, { notificationTemplates: formerTemplates }, { notificationTemplates: { error: { title: '', message: '' } } }],
    [0, { notificationTemplates: { ...formerTemplates, error: former('Oh') } }, { notificationTemplates: { error: former('Oh') } }],
    [10, { terminalFontSize: 13 }, { terminalFontSize: 14 }],
    [11, { terminalFontSize: 13, desktopWindowControlsPosition: 'auto' }, { terminalFontSize: 13, desktopWindowControlsPosition: 'right' }],
    [12, { autoSaveEnabled: true }, { autoSaveEnabled: true }],
    [12, {}, { autoSaveEnabled: false }],
    [17, { shortcutOverrides: { a: 'b' } }, { shortcutOverrides: {} }],
    [18, { shortcutOverrides: { a: 'b' } }, { shortcutOverrides: { a: 'b' } }],
    [20, { workStatusHiddenSections: ['telemetry', 'mcp', 'mcp', 'x'] }, { workStatusHiddenSections: ['mcp'] }],
    [20, { workStatusHiddenSections: ['telemetry'], workStatusHiddenSectionsExplicit: true }, { workStatusHiddenSections: ['telemetry'] }],
    [21, { readbackTurnLimit: 5 }, { readbackTurnLimit: 2 }],
    [22, { tableCellWrap: false, readbackTurnLimit: 5 }, { tableCellWrap: true, readbackTurnLimit: 5 }],
  ]
  test.each(cases)('version %i with %j', async (version, stored, expected) => {
    // The auto-save choice also had a key of its own. In version 12 it counts where the record has
    // no such field, which gives false; a stored true wins over it.
    browser.values.set('morvalen:files:auto-save-enabled', 'false')
    browser.writeRecord('ui-store', { ...stored, diffViewMode: 'x' }, version)
    const store = await openWindow()
    expect(store.getState()).toMatchObject(expected)
    // No setter was called, so what is read next shows that the migrated state is written back by
    // itself, under version 23 and without the dropped `diffViewMode`.
    vi.runAllTimers()
    expect(browser.readRecord('ui-store')).toMatchObject({ version: 23, state: expected })
    expect(storedState()).not.toHaveProperty('diffViewMode')
  })

  test('previews of version 13 are browser tabs now', async () => {
    // The first preview takes its id from its address, and the one without an address becomes
    // plain `browser`. `preview:x` belongs to none of these tabs, so the first one ends up active.
    const tabs = [{ mode: 'preview', targetPath: 'http://localhost:3000/' }, { mode: 'git' }, { mode: 'preview' }]
    const panel = { isOpen: true, activeTabId: 'preview:x', tabs, widthByMode: { preview: 700 } }
    browser.writeRecord('ui-store', { contextPanelByDirectory: { '/p': panel } }, 13)
    expect((await openWindow()).getState().contextPanelByDirectory['/p']).toMatchObject({
      activeTabId: 'browser:http://localhost:3000/',
      tabs: [{ id: 'browser:http://localhost:3000/' }, { id: 'git' }, { id: 'browser' }],
      widthByMode: { browser: 700 },
    })
  })
})

describe('the context panel', () => {
  const panelOf = (state: { contextPanelByDirectory: Record<string, unknown> }) => state.contextPanelByDirectory['/p']

  test('a rail button opens, focuses and closes its surface', async () => {
    const { getState } = await openWindow()
    // The chat is no surface to dock, so not even an empty panel is created for the folder.
    getState().toggleContextSurface('/p', 'chat')
    expect(panelOf(getState())).toBeUndefined()

    // Opens the diff for another folder. Coming back to it by its rail button, after git was in
    // front, keeps the file and the staged scope but resets the folder to null.
    getState().openContextPanelTab('/p', { mode: 'diff', targetPath: 'a', stagedDiff: true, targetDirectory: '/q' })
    getState().toggleContextSurface('/p', 'git')
    getState().toggleContextSurface('/p', 'diff')
    expect(panelOf(getState())).toMatchObject({
      activeTabId: 'diff',
      tabs: [{ mode: 'diff', targetPath: 'a', diffScope: 'staged', targetDirectory: null }, { mode: 'git' }],
    })
    // The trailing slash means the same folder. As the diff is in front already, this second press
    // closes the panel, which still remembers its active tab.
    getState().toggleContextSurface('/p/', 'diff')
    expect(panelOf(getState())).toMatchObject({ isOpen: false, activeTabId: 'diff' })
    getState().showContextSurface('/p', 'diff')
    // Unlike the toggle, showing a surface twice leaves it open.
    getState().showContextSurface('/p', 'diff')
    expect(panelOf(getState())).toMatchObject({ isOpen: true, activeTabId: 'diff' })
  })

  test('a stored zone without a tab counts as closed, so a tab opened in the background stays there', async () => {
    // The record claims to be open and enlarged but has nothing to show. Taken at its word, the
    // tab opened next by the agent would jump into view.
    browser.writeRecord('ui-store', { contextPanelByDirectory: { '/p': { isOpen: true, expanded: true, tabs: [] } } }, 23)
    const { getState } = await openWindow()
    getState().openAgentBrowserTab('/p', 'localhost:3000', 'ses_1')
    expect(panelOf(getState())).toMatchObject({ isOpen: false, expanded: false, tabs: [{ mode: 'browser' }] })
  })

  test('a terminal comes home unless a command of the project runs in it', async () => {
    const { getState } = await openWindow()
    const { registerLiveTerminalTest } = await import('./context-panel/context-panel-rooms')
    // Stands in for the check whether a command is running; only `/busy` says yes.
    registerLiveTerminalTest((directory) => directory === '/busy')
    for (const [targetDirectory, expected] of [
      ['/busy', '/busy'],
      ['/idle', null],
    ] as const) {
      getState().openContextPanelTab('/p', { mode: 'terminal', targetDirectory })
      // Opening has put the terminal in front, so the toggle closes it. On that occasion its
      // folder falls back to null, unless it is busy. Both passes work with one and the same tab.
      getState().toggleContextSurface('/p', 'terminal')
      expect(panelOf(getState())).toMatchObject({ isOpen: false, tabs: [{ targetDirectory: expected }] })
    }
  })

  test('tracked items open beside the list of pull requests, which stays', async () => {
    const { getState } = await openWindow()
    const item = { url: 'https://tracker/A-1', key: 'A-1', label: 'A-1', targetDirectory: '/p/' }
    // Opening the same item twice answers the same id and adds no second tab.
    expect([getState().openTrackerItem('/p', item), getState().openTrackerItem('/p', item)]).toEqual(['pr:tracker:A-1', 'pr:tracker:A-1'])
    expect([getState().openTrackerItem('', item), getState().openTrackerItem('/p', { ...item, url: ' ' })]).toEqual([null, null])
    const before = getState()
    getState().closeContextPanelTabs('/p', ['pr', '', 'unknown'])
    // The list cannot be closed while the item is there, and the other two ids match nothing. The
    // very same state object must remain, so that no subscriber is woken for nothing.
    expect(getState()).toBe(before)
    expect(panelOf(getState())).toMatchObject({ activeTabId: 'pr:tracker:A-1', tabs: [{ id: 'pr' }, { targetDirectory: null }] })
  })

  test('a file with unsaved text closes only when that text is settled', async () => {
    const { getState } = await openWindow()
    const { registerContextFilesRoom } = await import('./context-panel/context-panel-rooms')
    const settled = vi.fn<(directory: string, paths: string[]) => Promise<boolean>>()
    const forgotten: string[] = []
    // A room in which only the draft has unsaved text. It notes which files the store tells it to
    // forget.
    registerContextFilesRoom({
      hasUnsavedText: (_directory, path) => path === '/p/draft',
      settleUnsavedText: settled,
      forgetFiles: (_directory, paths) => void forgotten.push(...paths),
    })
    const openFiles = () => getState().contextPanelByDirectory['/p']?.tabs.map((tab) => tab.targetPath)
    getState().openContextFile('/p', '/p/saved')
    getState().openContextFile('/p', '/p/draft')

    getState().closeContextFile('/p', '/p/saved')
    expect([openFiles(), forgotten]).toEqual([['/p/draft'], ['/p/saved']])
    // The first answer refuses, so the draft stays. The second agrees, and what remains is a file
    // tab without a path, hence the null.
    for (const [answer, expected] of [
      [false, '/p/draft'],
      [true, null],
    ] as const) {
      settled.mockResolvedValueOnce(answer)
      getState().closeContextFile('/p', '/p/draft')
      // The answer comes by promise, so right after the call the file is still there in both
      // passes.
      expect(openFiles()).toEqual(['/p/draft'])
      await vi.runAllTimersAsync()
      expect(openFiles()).toEqual([expected])
    }
    // The draft is forgotten once although it was closed twice: the refused attempt must not
    // discard its text. With no file left, the file tree is visible.
    expect([settled.mock.calls[0], forgotten, getState().contextEditorTreeVisible]).toEqual([
      ['/p', ['/p/draft']],
      ['/p/saved', '/p/draft'],
      true,
    ])
  })

  test('an address reaches the browser tab that has it', async () => {
    const { getState } = await openWindow()
    const navigation = await import('./context-panel/pending-browser-navigation')
    const id = 'browser:http://localhost:3000/'
    getState().openContextPreview('/p', 'localhost:3000')
    // No browser tab listens yet, so the address waits until one picks it up.
    expect(navigation.hasPendingBrowserNavigation('/p', id)).toBe(true)
    navigation.clearPendingBrowserNavigation('/p', id)
    // The page has moved on to `/login`, but the tab keeps the id of its first address, and by
    // that id the next call finds it.
    getState().setBrowserTabAddress('/p', id, 'http://localhost:3000/login')

    const heard = vi.fn()
    const stop = navigation.subscribeToBrowserNavigation('/p', id, heard)
    getState().openContextPreview('/p', 'http://localhost:3000')
    stop()
    // Sent after `stop`, so an accepted address would be left waiting or add a tab. The checks
    // below find neither.
    getState().openContextPreview('/p', 'javascript://alert')
    expect(heard.mock.calls).toEqual([[{ url: 'http://localhost:3000/' }]])
    expect(navigation.hasPendingBrowserNavigation('/p', id)).toBe(false)
    expect(panelOf(getState())).toMatchObject({ tabs: [{ id, targetPath: 'http://localhost:3000/' }] })
  })
})

test('beside a chat, an address of an isolated space keeps leading into that space', async () => {
  const { getState } = await openWindow()
  // `/p/other` is dropped to null while `/spaces/s-1` is kept. The same address therefore gives
  // two tabs, since they lead to different places.
  getState().openContextPreview('/p', 'localhost:3000', '/p/other')
  getState().openContextPreview('/p', 'localhost:3000', '/spaces/s-1')
  const places = getState().contextPanelByDirectory['/p']?.tabs.map(({ targetPath, targetDirectory }) => [targetPath, targetDirectory])
  expect(places).toEqual([
    ['http://localhost:3000/', null],
    ['http://localhost:3000/', '/spaces/s-1'],
  ])
})

test('of the pages in place of the chat one is open at most', async () => {
  const { getState } = await openWindow()
  getState().setSpacesPageProjectId('p1')
  getState().setArchivePageOpen(true, 'old')
  // Opening again without a search text clears "old" and raises the count to 2, although the page
  // was open all along.
  getState().setArchivePageOpen(true)
  expect(getState()).toMatchObject({ spacesPageProjectId: null, isArchivePageOpen: true, archivePageSearch: '', archivePageOpenCount: 2 })
  getState().setOpenGuestPage('board')
  // The guest page has already replaced the archive. Closing the archive once more must not take
  // that page away.
  getState().setArchivePageOpen(false)
  expect(getState()).toMatchObject({ isArchivePageOpen: false, openGuestPageId: 'board' })
  const { resetStoresForRuntimeSwitch } = await import('../runtime/switch-reset')
  resetStoresForRuntimeSwitch({ runtimeKey: 'b', previousRuntimeKey: 'a', apiBaseUrl: '', previousApiBaseUrl: '' })
  const closed = getState()
  // With nothing open this has to leave the state object itself untouched.
  getState().closeMainSurfaces()
  expect([closed.openGuestPageId, getState() === closed]).toEqual([null, true])
})

test('sizes reach the page, within what can still be read', async () => {
  const { getState } = await openWindow()
  const styles = new Map<string, string>()
  const style = {
    fontSize: '',
    setProperty: (name: string, value: string) => styles.set(name, value),
    removeProperty: (name: string) => styles.delete(name),
  }
  vi.stubGlobal('document', { documentElement: { style } })
  getState().setPadding(121)
  getState().applyPadding()
  expect([styles.get('--padding-scale'), styles.get('--line-height-normal')]).toEqual(['1.1', '1.547'])
  // At 100 the properties are removed, not set to a neutral value, which leaves the map empty and
  // the stylesheet in charge. The font size of 5000 is held at 200%.
  getState().setPadding(100)
  getState().applyPadding()
  getState().setFontSize(5000)
  getState().applyFontSize()
  expect([styles.size, style.fontSize]).toEqual([0, '200%'])
})
