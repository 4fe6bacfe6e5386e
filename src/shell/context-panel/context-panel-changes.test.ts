/*
 * Runs the functions that change a context panel on small panels and checks the panel that comes
 * back. `panelWith` builds most of the starting states by feeding inputs through `openTab`, so a
 * test begins from what real openings produce. The changes leave the panel they are given
 * untouched, which lets one test try several outcomes from the same `panel`. Age decides which tab
 * counts as newest and which has to go, so the tests run on a fake clock.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { createContextPanel, getActiveZoneTab, limitPanels, type ContextPanelState } from './context-panel'
import {
  closeTabs,
  focusTab,
  moveFilePaths,
  moveSurface,
  openTab,
  reorderTabs,
  toggleSurface,
  toggleZoneExpanded,
} from './context-panel-changes'
import type { ContextPanelTabInput } from './context-panel-tabs'
import type { ContextSurfaceZones } from './context-surfaces'

// On the real clock several openings could fall into one millisecond and tie. Vitest runs the
// returned function after each test, which puts the real clock back.
beforeEach(() => {
  vi.useFakeTimers({ now: 1000 })
  return () => vi.useRealTimers()
})

const file = (targetPath: string, preview = false): ContextPanelTabInput => ({ mode: 'file', targetPath, preview })

/** Opens the tabs one after the other, a second apart. */
function panelWith(inputs: ContextPanelTabInput[], zones: ContextSurfaceZones = {}, from = createContextPanel()): ContextPanelState {
  // The clock moves before each opening, so in a fresh test the tabs are stamped 2000, 3000 and so
  // on. A change made right afterwards shares the stamp of the last opening.
  return inputs.reduce((panel, input) => {
    vi.advanceTimersByTime(1000)
    return openTab(panel, input, zones)
  }, from)
}

const ids = (panel: ContextPanelState) => panel.tabs.map((tab) => tab.id)
const right = ({ isOpen, expanded, activeTabId }: ContextPanelState) => ({ isOpen, expanded, activeTabId })

describe('which openings are the same tab', () => {
  // Each input is opened twice and must leave one tab with the id beside it. A diff ignores its
  // key and path, a terminal ignores its path, and a given key wins over the address of a pull
  // request.
  const cases: [ContextPanelTabInput, string][] = [
    [{ mode: 'file' }, 'file'],
    [{ mode: 'file', targetPath: ' C:\\repo\\a.ts ' }, 'file:C:/repo/a.ts'],
    [{ mode: 'diff', targetPath: 'a.ts', dedupeKey: 'x' }, 'diff'],
    [{ mode: 'terminal', targetPath: 'a.ts' }, 'terminal'],
    [{ mode: 'browser', targetPath: 'http://localhost:3000/' }, 'browser:http://localhost:3000/'],
    [{ mode: 'pr', targetPath: 'https://x/1', dedupeKey: 'tracker:A-1' }, 'pr:tracker:A-1'],
    [{ mode: 'chat', dedupeKey: 'session:s1' }, 'chat:session:s1'],
    [{ mode: 'plugin:notes-board' }, 'plugin:notes-board'],
  ]
  test.each(cases)('%j', (input, id) => {
    expect(ids(panelWith([input, input]))).toEqual([id])
  })
})

describe('opening', () => {
  test('without revealing it, a tab leaves the zone as it was', () => {
    const shown = panelWith([file('/a'), { mode: 'git' }])
    const reopened = openTab(shown, file('/a'), {}, { reveal: false })
    expect([ids(reopened), right(reopened)]).toEqual([['file:/a', 'git'], { isOpen: true, expanded: false, activeTabId: 'git' }])
    // With nothing shown before there is no tab to go back to, so the closed zone names the new
    // one.
    expect(right(openTab(createContextPanel(), file('/a'), {}, { reveal: false }))).toMatchObject({ isOpen: false, activeTabId: 'file:/a' })
  })

  test('where a large panel would hide it, that one gets its former size back', () => {
    const zones: ContextSurfaceZones = { terminal: 'bottom' }
    const options = { hasLiveProjectAction: () => false }
    // The terminal is open at the bottom but lies under the large file panel, so it does not count
    // as shown. The first toggle therefore reveals it, and the second closes its zone.
    const covered = toggleZoneExpanded(panelWith([{ mode: 'terminal' }, file('/a')], zones), 'right')
    const shown = toggleSurface(covered, 'terminal', zones, options)
    expect([right(shown), shown.zones.bottom.isOpen]).toEqual([{ isOpen: true, expanded: false, activeTabId: 'file:/a' }, true])
    expect(toggleSurface(shown, 'terminal', zones, options).zones.bottom.isOpen).toBe(false)
  })

  test('a previewed file takes the place of the last one, and stays when it is opened for good or moved', () => {
    const panel = panelWith([file('/a', true), file('/b'), file('/c', true)])
    // `/c` lands in the slot of `/a`, the previewed tab, and not at the end.
    expect(ids(panel)).toEqual(['file:/c', 'file:/b'])
    const kept = panelWith([file('/c'), file('/d', true)], {}, panel)
    expect(ids(kept)).toEqual(['file:/c', 'file:/b', 'file:/d'])
    // Moving a tab clears its preview mark, so `/d` finds nothing to replace and is appended.
    const moved = reorderTabs(panel, 'file:/c', 'file:/b')
    expect(ids(openTab(moved, file('/d', true), {}))).toEqual(['file:/b', 'file:/c', 'file:/d'])
    const unsaved = openTab(panel, file('/d', true), {}, { isProtected: (tab) => tab.id === 'file:/c' })
    expect(ids(unsaved)).toEqual(['file:/c', 'file:/b', 'file:/d'])
  })

  test('one tab too many of a kind pushes out the oldest that nobody needs', () => {
    const files = Array.from({ length: 50 }, (_, index) => file(`/${index}`))
    const panel = panelWith([{ mode: 'git' }, ...files])
    // Focusing stamps `/0` anew. With `/new` there are 51 files for 50 places; `/1` is protected,
    // which leaves `/2` as the oldest. The older git tab is safe because each mode is counted by
    // itself.
    const focused = focusTab(panel, 'file:/0', {})
    const isProtected = (tab: { id: string }) => tab.id === 'file:/1'
    const gone = ids(focused).filter((id) => !ids(openTab(focused, file('/new'), {}, { isProtected })).includes(id))
    expect(gone).toEqual(['file:/2'])

    const items = Array.from({ length: 13 }, (_, index) => ({ mode: 'pr', targetPath: `https://x/${index}` }) as const)
    // The list counts towards the 12 places but is never dropped: opening item 11 pushes out item
    // 0, and item 12 pushes out item 1.
    const requests = ids(panelWith([{ mode: 'pr' }, ...items]))
    expect([requests.length, requests.includes('pr'), requests.includes('pr:https://x/1')]).toEqual([12, true, false])
  })

  test('a tab goes to the zone of its surface and leaves the others alone', () => {
    const panel = panelWith([{ mode: 'git' }, { mode: 'terminal' }], { terminal: 'bottom' })
    expect(right(panel)).toMatchObject({ isOpen: true, activeTabId: 'git' })
    expect(panel.zones.bottom).toEqual({ isOpen: true, expanded: false, activeTabId: 'terminal' })
  })
})

describe('closing', () => {
  test('the last file gives way to the tree, and a file to the tree in turn', () => {
    // Opening `/a` has already removed the tree tab, so closing `/a` has to create it again.
    const tree = closeTabs(panelWith([{ mode: 'file' }, file('/a')]), ['file:/a'], {})
    expect([ids(tree), right(tree)]).toEqual([['file'], { isOpen: true, expanded: false, activeTabId: 'file' }])
    expect(ids(panelWith([file('/b')], {}, tree))).toEqual(['file:/b'])
  })

  test('the zone stays with the surface, at its newest tab, and closes without one', () => {
    const panel = panelWith([file('/a'), file('/b'), { mode: 'git' }, file('/c')])
    // Git was opened after `/b`, yet the zone goes to `/b` because a successor must have the mode
    // of the closed tab.
    const onB = closeTabs(panel, ['file:/c'], {})
    expect(right(onB)).toMatchObject({ isOpen: true, activeTabId: 'file:/b' })
    const onGit = focusTab(onB, 'git', {})
    // No git tab is left, so the zone closes. It still names its last remaining tab, the one it
    // would show when opened again.
    expect(right(closeTabs(onGit, ['git'], {}))).toMatchObject({ isOpen: false, activeTabId: 'file:/b' })
    expect(closeTabs(panel, ['unknown'], {})).toBe(panel)
  })
})

test.each([
  ['a', 'c', 'b c a'],
  ['c', 'a', 'c a b'],
  ['a', 'a', 'a b c'],
  ['a', 'x', 'a b c'],
])('moving tab %s onto %s', (moved, target, expected) => {
  const panel = panelWith(['a', 'b', 'c'].map((name) => file(name)))
  const reordered = reorderTabs(panel, `file:${moved}`, `file:${target}`)
  expect(reordered.tabs.map((tab) => tab.targetPath).join(' ')).toBe(expected)
  // An unchanged order must give back the very same object, not an equal copy.
  expect(reordered === panel).toBe(expected === 'a b c')
})

test('tabs follow files that moved on disk', () => {
  const panel = panelWith([file('/p/lib/a.md'), file('/p/srcx/b.md'), { ...file('/p/src/c.md'), dedupeKey: 'own' }, file('/p/src/a.md')])
  // `/p/srcx` merely starts with the same letters and stays. A key of its own survives the move
  // while the path changes. The moved `a.md` takes over the id of the tab already at
  // `/p/lib/a.md`, so that older tab is dropped.
  const moved = moveFilePaths(panel, '/p/src', '/p/lib/')
  expect(moved.tabs.map(({ id, targetPath }) => [id, targetPath])).toEqual([
    ['file:/p/srcx/b.md', '/p/srcx/b.md'],
    ['file:own', '/p/lib/c.md'],
    ['file:/p/lib/a.md', '/p/lib/a.md'],
  ])
  expect(getActiveZoneTab(moved, {}, 'right')?.id).toBe('file:/p/lib/a.md')
  expect(moveFilePaths(panel, '/q', '/r')).toBe(panel)
})

test('a surface that moves to another zone is shown there if it was shown before', () => {
  // The right zone's state stands at the top of the panel, so this makes the right zone large. The
  // size does not travel with the terminal.
  const panel = { ...panelWith([{ mode: 'git' }, { mode: 'terminal' }]), expanded: true }
  const moved = moveSurface(panel, 'terminal', 'right', 'bottom', { terminal: 'bottom' })
  expect([right(moved), moved.zones.bottom]).toEqual([
    { isOpen: false, expanded: false, activeTabId: 'git' },
    { isOpen: true, expanded: false, activeTabId: 'terminal' },
  ])
  // Git was in the right zone but not shown there, so the left zone names it and stays closed.
  const hidden = moveSurface(panel, 'git', 'right', 'left', { git: 'left' })
  expect([right(hidden).isOpen, hidden.zones.left]).toEqual([true, { isOpen: false, expanded: false, activeTabId: 'git' }])
})

test('the twenty-first panel pushes out the one used longest ago, also within one millisecond', () => {
  // The clock stands still here, so the 21 panels carry the same stamp and the order of entry
  // decides.
  const panels = Object.fromEntries(Array.from({ length: 21 }, (_, index) => [`/${index}`, createContextPanel()]))
  expect(Object.keys(limitPanels(panels))).not.toContain('/0')
  const older = { ...panels, '/7': { ...createContextPanel(), touchedAt: 1 } }
  expect(Object.keys(limitPanels(older))).toEqual(Object.keys(panels).filter((key) => key !== '/7'))
})
