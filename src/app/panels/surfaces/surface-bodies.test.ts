/*
 * Checks which surface views are made, kept and dropped while tabs open and the window turns to
 * other folders. A simulated window lists the views, chooses among them and carries the noted keys
 * over to its next call, so the order of calls within a test is part of what it checks. Answers
 * come sorted by key, not by time of opening, and a star marks what is on screen.
 */
import { expect, test } from 'vitest'
import type { ContextPanels } from '../../../shell/context-panel/context-panel'
import { createContextPanel } from '../../../shell/context-panel/context-panel'
import { openTab } from '../../../shell/context-panel/context-panel-changes'
import type { ContextSurface, SurfaceBodies } from '../../../shell/context-panel/context-surface-views'
import type { ContextSurfaceMode, ContextSurfaceZones, ContextZone } from '../../../shell/context-panel/context-surfaces'
import { viewZone } from '../zones/zone-view'
import { chooseMadeBodies, listSurfaceBodies, noteMadeBodies } from './surface-bodies'

function surface(bodies: SurfaceBodies): ContextSurface {
  // The loader is never called here; the choice of views reads only the kind of bodies.
  return { load: async () => () => null, bodies, railSurface: null }
}

/**
 * One surface for each kind: a view for every tab, one view for all tabs, and a view that exists
 * only while shown.
 */
const surfaces = { browser: surface('each-tab'), file: surface('shared'), chat: surface('while-shown') }

/** A window that shows one folder after the other. Answers the views that are made in each, those on screen marked. */
function openWindow(panels: ContextPanels, zones: ContextSurfaceZones = {}) {
  // The memory of the window between calls. It starts empty, so nothing counts as seen before the
  // first call.
  let made: ReadonlySet<string> = new Set()
  return (directory: string, woken: string[] = [], coveringZone: ContextZone | null = null) => {
    const view = (zone: ContextZone) => viewZone(panels[directory], zones, surfaces, zone)
    const views = { left: view('left'), right: view('right'), bottom: view('bottom') }
    const bodies = chooseMadeBodies(listSurfaceBodies({ directory, panels, zones, views, coveringZone, surfaces }), made, new Set(woken))
    made = noteMadeBodies(made, bodies)
    // The key "/a\0browser:two" of a visible view reads "/a browser:two*".
    return bodies.map(({ key, visible }) => key.replace('\0', ' ') + (visible ? '*' : ''))
  }
}

function open(panels: ContextPanels, directory: string, mode: ContextSurfaceMode, targetPath: string, more: object = {}) {
  // Changes the given panels in place, so a window made earlier sees the new tab at its next call.
  // An owner session passed in `more` makes the tab a page of an agent.
  panels[directory] = openTab(panels[directory] ?? createContextPanel(), { mode, targetPath, dedupeKey: targetPath, ...more }, {})
}

test('views are made when they are first seen, and stay behind others', () => {
  const panels: ContextPanels = {}
  const show = openWindow(panels)
  open(panels, '/a', 'browser', 'one')
  open(panels, '/a', 'browser', 'two')
  // The first tab was never in front when the window was asked, so it has no view yet.
  expect(show('/a')).toEqual(['/a browser:two*'])
  open(panels, '/a', 'browser', 'one')
  expect(show('/a')).toEqual(['/a browser:one*', '/a browser:two'])
  // All files share a view; a chat is only there while it is seen.
  open(panels, '/a', 'chat', 'session:x')
  expect(show('/a')).toEqual(['/a browser:one', '/a browser:two', '/a chat:session:x*'])
  open(panels, '/a', 'file', '/a/1')
  open(panels, '/a', 'file', '/a/2')
  // The chat is gone as soon as a file covers it, and both files answer to a single key.
  expect(show('/a')).toEqual(['/a browser:one', '/a browser:two', '/a file*'])
})

test("another folder's views go, but for pages that somebody or an agent works in", () => {
  const panels: ContextPanels = {}
  const show = openWindow(panels)
  open(panels, '/a', 'browser', 'not looked at')
  open(panels, '/a', 'browser', 'own')
  show('/a')
  open(panels, '/a', 'file', '/a/1')
  open(panels, '/a', 'browser', 'agent', { ownerSessionId: 's' })
  show('/a')
  // The page never looked at has no view to keep. The file view goes, since of other folders only
  // browser and extension pages are listed.
  expect(show('/b')).toEqual(['/a browser:agent', '/a browser:own'])
  expect(show('/a')).toEqual(['/a browser:agent*', '/a browser:own'])
  open(panels, '/b', 'browser', 'unseen', { ownerSessionId: 's' })
  // Being woken is enough for a page that an agent owns, even in a folder that was never on
  // screen.
  expect(show('/a', ['/b\0browser:unseen'])).toEqual(['/a browser:agent*', '/a browser:own', '/b browser:unseen'])
})

test("of the user's pages in other folders the three seen last stay", () => {
  const panels: ContextPanels = {}
  const show = openWindow(panels)
  for (const folder of ['/1', '/2', '/3', '/4']) {
    open(panels, folder, 'browser', 'form')
    show(folder)
  }
  // Four pages are left behind and three may stay, so the one seen longest ago, in /1, goes.
  expect(show('/5')).toEqual(['/2 browser:form', '/3 browser:form', '/4 browser:form'])
  show('/2')
  open(panels, '/5', 'browser', 'form')
  show('/5')
  // The second look at /2 moved it behind /3 and /4. The order is now /3, /4, /2, /5, and /3 is
  // the one to go.
  expect(show('/6')).toEqual(['/2 browser:form', '/4 browser:form', '/5 browser:form'])
})

test('of the pages that agents have used, the last five stay', () => {
  const panels: ContextPanels = {}
  const show = openWindow(panels)
  const pages = ['1', '2', '3', '4', '5', '6', '7']
  for (const page of pages) open(panels, '/a', 'browser', page, { ownerSessionId: 's' })
  open(panels, '/a', 'browser', 'own')
  const woken = pages.map((page) => `/a\0browser:${page}`)
  const left = ['/a browser:3', '/a browser:4', '/a browser:5', '/a browser:6', '/a browser:7', '/a browser:own*']
  // Seven pages were woken and five may stay, so the first two rest. The user's own page takes
  // none of the five places.
  expect(show('/a', woken)).toEqual(left)
  // Asking again with the same keys must not bring the resting pages back or push out others.
  expect(show('/a', woken)).toEqual(left)
})

test('what lies below another panel is not seen', () => {
  const panels: ContextPanels = {}
  const show = openWindow(panels, { chat: 'left' })
  open(panels, '/a', 'browser', 'one')
  // Written out because the helper passes no zones, while this tab has to open with the chat on
  // the left.
  panels['/a'] = openTab(panels['/a']!, { mode: 'chat', targetPath: 'session:x', dedupeKey: 'session:x' }, { chat: 'left' })
  expect(show('/a')).toEqual(['/a browser:one*', '/a chat:session:x*'])
  expect(show('/a', [], 'bottom')).toEqual(['/a browser:one*', '/a chat:session:x*'])
  // The chat now lies below the right zone. Being shown only while seen, it disappears instead of
  // staying without a star.
  expect(show('/a', [], 'right')).toEqual(['/a browser:one*'])
})
