/*
 * Opens a window on a stored record of an older or the current version and checks what the store
 * makes of it.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createTestBrowser } from './test-browser'

afterEach(() => vi.unstubAllGlobals())

// Version 1 loses any project order, version 2 only "recent", and version 10 keeps it. Values of a
// wrong form become defaults, and unknown fields disappear.
test.each([
  [1, { projectSortOrder: 'a-z', displayMode: 'x' }, { projectSortOrder: 'manual' }],
  [2, { projectSortOrder: 'recent', worktreeSortOrder: undefined }, { projectSortOrder: 'manual', worktreeSortOrder: 'manual' }],
  [2, { projectSortOrder: 'a-z' }, { projectSortOrder: 'a-z' }],
  [10, { projectSortOrder: 'recent', showPinnedSection: 1 }, { projectSortOrder: 'recent', showPinnedSection: false }],
])('version %i with %j', async (version, stored, expected) => {
  const browser = createTestBrowser()
  browser.writeRecord('session-display-mode', stored, version)
  browser.openWindow()
  const { useSessionDisplayModeStore } = await import('./session-display-mode-store')
  expect(useSessionDisplayModeStore.getState()).toMatchObject(expected)
  expect(useSessionDisplayModeStore.getState()).not.toHaveProperty('displayMode')
})
