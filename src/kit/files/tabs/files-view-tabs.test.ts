/*
 * Checks the tabs store through the windows of a test browser: a test opens one, calls the actions
 * and looks at `byRoot`, or at the stored record once windows have closed. The browser is shared
 * by the tests, so what one stores is there for the next.
 */
import { expect, test } from 'vitest'
import { createTestBrowser } from '../../../shell/test-browser'

const storageName = 'files-view-tabs-store'
const browser = createTestBrowser()

async function openWindow() {
  browser.openWindow()
  // Imported once the window is open, because the store reads its storage and the active server as
  // soon as the module is loaded.
  const { useFilesViewTabsStore } = await import('./files-view-tabs-store')
  const { beginWorkspacePathMove, isWorkspacePathMovePending } = await import('./workspace-path-moves')
  // Kept here, because by the time `close` is called the global may be a later window.
  const own = window
  const close = () => own.dispatchEvent(new Event('pagehide'))
  return { tabs: () => useFilesViewTabsStore.getState(), beginWorkspacePathMove, isWorkspacePathMovePending, close }
}

test('follows open files, closes them and keeps to its workspace', async () => {
  const { tabs } = await openWindow()
  const { setSelectedPath, removeOpenPath, removeOpenPathsByPrefix, removeUnselectedOpenPath } = tabs()
  setSelectedPath('/p/', '/p/a')
  setSelectedPath('/p', '/p/src/c')
  setSelectedPath('/p', '/elsewhere')
  expect(tabs().byRoot['/p']?.selectedPath).toBe('/p/src/c')
  setSelectedPath('/p', '/elsewhere', { allowOutsideRoot: true })
  setSelectedPath('/p', '/p/src/b')
  expect(tabs().byRoot['/p']).toMatchObject({ openPaths: ['/p/a', '/p/src/c', '/elsewhere', '/p/src/b'], selectedPath: '/p/src/b' })
  // `/p/src/b` is on screen, so this leaves it open; the next call closes it together with
  // `/p/src/c`.
  removeUnselectedOpenPath('/p', '/p/src/b')
  removeOpenPathsByPrefix('/p', '/p/src')
  expect(tabs().byRoot['/p']).toMatchObject({ openPaths: ['/p/a', '/elsewhere'], selectedPath: '/p/a' })
  removeOpenPath('/p', '/p/a')
  removeOpenPath('/p', '/elsewhere')
  expect(tabs().byRoot['/p']?.selectedPath).toBeNull()

  setSelectedPath('C:/Plans', 'c:/plans/Read.md')
  removeOpenPath('C:/Plans', 'C:/PLANS/read.md')
  expect(tabs().byRoot['C:/Plans']?.openPaths).toEqual([])
})

test('a moved folder takes its files and open folders along, once it has moved', async () => {
  const { tabs, beginWorkspacePathMove, isWorkspacePathMovePending } = await openWindow()
  tabs().setSelectedPath('/p', '/p/src/Deep/b')
  // `/q` lies outside the workspace and isn't taken. `/p/src-old` shares only its first letters
  // with `/p/src`, so it must not move along.
  tabs().expandPaths('/p', ['/p/src', '/p/src/Deep', '/p/src-old', '/q'])
  const failed = beginWorkspacePathMove('/p/src')
  expect([isWorkspacePathMovePending('/p/src/x'), isWorkspacePathMovePending('/p/src-old')]).toEqual([true, false])
  failed.abort()
  // The move has ended with `abort`, so this does nothing and `/p/never` turns up nowhere. The
  // second commit below is ignored likewise.
  failed.commit('/p/never')
  const move = beginWorkspacePathMove('/p/src')
  move.commit('/p/lib')
  move.commit('/p/again')
  expect(isWorkspacePathMovePending('/p/src/x')).toBe(false)
  expect(tabs().byRoot['/p']).toMatchObject({
    selectedPath: '/p/lib/Deep/b',
    openPaths: ['/p/lib/Deep/b'],
    expandedPaths: ['/p/lib', '/p/lib/Deep', '/p/src-old'],
  })
})

test('two windows keep their own folders, each server has its own, and old ones go', async () => {
  browser.values.delete(storageName)
  // Both open before either has changed anything, so neither knows of the folder the other adds.
  const [one, two] = [await openWindow(), await openWindow()]
  one.tabs().expandPath('/one', '/one/src')
  two.tabs().expandPath('/two', '/two/src')
  // Only this window switches. Its `/two/src` has to last in the snapshot of the former server.
  two.tabs().resetForRuntimeSwitch('host:other')
  expect(two.tabs().byRoot).toEqual({})
  two.tabs().expandPath('/two', '/two/other')
  one.close()
  two.close()

  const record = browser.readRecord(storageName)!
  const snapshots = record.state.runtimeSnapshots as Record<string, { byRoot: Record<string, object>; updatedAt: number }>
  const own = Object.keys(snapshots).find((key) => key !== 'host:other')!
  expect(Object.keys(snapshots[own]!.byRoot).sort()).toEqual(['/one', '/two'])
  const day = 24 * 60 * 60 * 1000
  // 89 and 91 days lie on either side of the limit of 90. `7` is no path, `/x` is outside `/one`
  // and null is no list; with no selection stored, `/one/a` is selected.
  snapshots[own]!.byRoot['/one'] = { openPaths: [7, '/one/a', '/x'], expandedPaths: null, touchedAt: Date.now() - 89 * day }
  snapshots[own]!.byRoot['/two'] = { openPaths: ['/two/a'], touchedAt: Date.now() - 91 * day }
  // 3 is the version of the store; with another one `migrate` would empty the record.
  browser.writeRecord(storageName, record.state, 3)
  const three = await openWindow()
  expect(three.tabs().byRoot).toMatchObject({ '/one': { openPaths: ['/one/a'], selectedPath: '/one/a', expandedPaths: [] } })
  expect(three.tabs().byRoot['/two']).toBeUndefined()
})
