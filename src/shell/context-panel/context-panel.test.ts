/*
 * Checks how folder paths become panel keys and how stored panels are rebuilt from values that may
 * be damaged or in a former shape. Reading repairs or drops each bad part by itself, so one broken
 * entry does not cost the others.
 */
import { expect, test, vi } from 'vitest'
import { contextPanelDirectoryKey, readStoredPanels } from './context-panel'

// The doubled slash in front of a server name survives while later ones shrink to one. Slashes
// alone become the root, and an empty path has an empty key.
test.each([
  ['C:\\repo\\', 'C:/repo'],
  ['//server//share/', '//server/share'],
  ['/a//b/', '/a/b'],
  ['///', '/'],
  ['', ''],
])('the panel of %j has the key %j', (directory, key) => {
  expect(contextPanelDirectoryKey(directory)).toBe(key)
})

test('stored panels are read as far as they make sense', () => {
  const panels = readStoredPanels({
    '/p/': {
      isOpen: true,
      expanded: 'yes',
      activeTabId: 'gone',
      tabs: [
        { mode: 'file', targetPath: '/p/a', touchedAt: 5, label: 7 },
        { mode: 'file', targetPath: '/p/a', touchedAt: 9 },
        { mode: 'nonsense' },
        null,
        { mode: 'terminal', targetDirectory: '/q/' },
      ],
      zones: { left: { isOpen: true, expanded: true, activeTabId: 'gone' }, bottom: { isOpen: true, activeTabId: 'terminal' } },
      widthByMode: { file: 20, git: 700.4, diff: 'wide', unknown: 400 },
      heightByMode: null,
      touchedAt: 12,
    },
    '/former': { mode: 'file', targetPath: '/former/b', isOpen: true },
    '/broken': 'text',
    '': {},
  })
  // The trailing slash is gone from `/p/`. A text is no panel, and an entry with an empty key is
  // skipped.
  expect(Object.keys(panels)).toEqual(['/p', '/former'])
  // Of the two tabs for `/p/a` the first wins, with its stamp 5. The unknown active id falls back
  // to the last tab on the right, but closes the left zone. Width 20 is raised to 320, and a text
  // becomes the fallback of 700.
  expect(panels['/p']).toMatchObject({
    isOpen: true,
    expanded: false,
    activeTabId: 'terminal',
    tabs: [
      { id: 'file:/p/a', touchedAt: 5, label: null },
      { id: 'terminal', targetDirectory: '/q' },
    ],
    zones: {
      left: { isOpen: false, expanded: false, activeTabId: null },
      bottom: { isOpen: true, expanded: false, activeTabId: 'terminal' },
    },
    widthByMode: { file: 320, git: 700, diff: 700 },
    heightByMode: {},
    touchedAt: 12,
  })
  expect(panels['/former']).toMatchObject({ isOpen: true, activeTabId: 'file:/former/b', tabs: [{ mode: 'file' }] })
})

test('an editor keeps no browser tabs', () => {
  vi.stubGlobal('__VSCODE_CONFIG__', {})
  const panels = readStoredPanels({ '/p': { tabs: [{ mode: 'browser' }, { mode: 'git' }] } })
  // The global is removed before the assertion, so a failure here cannot leak it into later tests.
  vi.unstubAllGlobals()
  expect(panels['/p']?.tabs.map((tab) => tab.mode)).toEqual(['git'])
})
