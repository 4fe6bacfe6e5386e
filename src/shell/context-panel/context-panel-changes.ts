import { isPathWithin, normalizePath } from '../../lib/paths'
import {
  closedZone,
  getActiveZoneTab,
  getZoneState,
  isSurfaceShown,
  normalizePanel,
  withZoneState,
  type ContextPanelState,
} from './context-panel'
import {
  contextTabId,
  createContextTab,
  isFileBrowserTab,
  isFileTab,
  limitTabsPerMode,
  newestTab,
  type ContextPanelTab,
  type ContextPanelTabInput,
} from './context-panel-tabs'
import { contextZones, zoneOfSurface, type ContextSurfaceMode, type ContextSurfaceZones, type ContextZone } from './context-surfaces'
import { moveItem } from '../move-item'

// Everything that can happen to a context panel. Each function answers the panel after it, or the same panel when there
// was nothing to change.

export type OpenTabOptions = {
  /** False: the tab is there, but the zone goes on showing what it showed. */
  reveal?: boolean
  /** Tabs that must not make room for this one. */
  isProtected?: (tab: ContextPanelTab) => boolean
}

export function openTab(
  panel: ContextPanelState,
  input: ContextPanelTabInput,
  zones: ContextSurfaceZones,
  { reveal = true, isProtected = () => false }: OpenTabOptions = {},
): ContextPanelState {
  const opened = createContextTab(input)
  const zone = zoneOfSurface(zones, opened.mode)
  const shownBefore = getActiveZoneTab(panel, zones, zone)?.id
  const others = isFileTab(opened) ? panel.tabs.filter((tab) => !isFileBrowserTab(tab)) : panel.tabs
  const tabs = placeTab(others, opened, (tab) => tab.preview && !isProtected(tab))
  const activeTabId = reveal || !tabs.some((tab) => tab.id === shownBefore) ? opened.id : shownBefore!

  const isStaying = (tab: ContextPanelTab) => tab.id === activeTabId || tab.id === opened.id || isProtected(tab)
  const next = { ...panel, tabs: limitTabsPerMode(tabs, isStaying), touchedAt: Date.now() }
  return normalizePanel(reveal ? openZone(next, zone, activeTabId) : withZoneState(next, zone, { activeTabId }), zones)
}

/** A large panel that lies over this one gets its former size back. */
function openZone(panel: ContextPanelState, zone: ContextZone, activeTabId: string): ContextPanelState {
  const large = (['left', 'right'] as const).find((side) => side !== zone && getZoneState(panel, side).expanded)
  return withZoneState(large ? withZoneState(panel, large, { expanded: false }) : panel, zone, { isOpen: true, activeTabId })
}

function placeTab(tabs: ContextPanelTab[], opened: ContextPanelTab, isReplaceable: (tab: ContextPanelTab) => boolean): ContextPanelTab[] {
  const known = tabs.find((tab) => tab.id === opened.id)
  if (known) return tabs.map((tab) => (tab === known ? reopened(known, opened) : tab))
  const replaced = opened.preview ? tabs.findIndex(isReplaceable) : -1
  return replaced < 0 ? [...tabs, opened] : tabs.with(replaced, opened)
}

function reopened(known: ContextPanelTab, opened: ContextPanelTab): ContextPanelTab {
  return {
    ...opened,
    targetPath: opened.targetPath ?? known.targetPath,
    sessionTitleFallback: opened.sessionTitleFallback ?? known.sessionTitleFallback,
    preview: known.preview && opened.preview,
    ownerSessionId: known.ownerSessionId,
  }
}

/** What a rail button does: shows the surface at its newest tab, or closes its zone when it is shown already. */
export function toggleSurface(
  panel: ContextPanelState,
  mode: ContextSurfaceMode,
  zones: ContextSurfaceZones,
  options: Pick<OpenTabOptions, 'isProtected'> & { hasLiveProjectAction: (directory: string) => boolean },
): ContextPanelState {
  const settled = mode === 'terminal' ? bringTerminalHome(panel, zones, options.hasLiveProjectAction) : panel
  if (isSurfaceShown(panel, zones, mode)) return closeZone(settled, zoneOfSurface(zones, mode))
  const newest = newestTab(panel.tabs.filter((tab) => tab.mode === mode))
  // A chat needs a session, which a button does not name.
  if (!newest) return mode === 'chat' ? panel : openTab(panel, { mode }, zones, options)
  if ((mode === 'diff' || mode === 'walkthrough') && newest.targetDirectory) {
    const { targetPath, stagedDiff, diffScope } = newest
    return openTab(panel, { mode, targetPath, stagedDiff, diffScope }, zones, options)
  }
  return focusTab(settled, newest.id, zones)
}

/** A terminal that showed another folder returns to its panel's own, unless a command of the project runs there. */
function bringTerminalHome(
  panel: ContextPanelState,
  zones: ContextSurfaceZones,
  hasLiveProjectAction: (directory: string) => boolean,
): ContextPanelState {
  const elsewhere = panel.tabs.find((tab) => tab.mode === 'terminal')?.targetDirectory
  return !elsewhere || hasLiveProjectAction(elsewhere) ? panel : openTab(panel, { mode: 'terminal' }, zones, { reveal: false })
}

/** The tabs of a closed zone stay. */
export function closeZone(panel: ContextPanelState, zone: ContextZone): ContextPanelState {
  if (!getZoneState(panel, zone).isOpen) return panel
  return withZoneState({ ...panel, touchedAt: Date.now() }, zone, { isOpen: false, expanded: false })
}

export function toggleZoneExpanded(panel: ContextPanelState, zone: ContextZone): ContextPanelState {
  const { isOpen, expanded } = getZoneState(panel, zone)
  return isOpen ? withZoneState({ ...panel, touchedAt: Date.now() }, zone, { expanded: !expanded }) : panel
}

export function closeTabs(panel: ContextPanelState, ids: readonly string[], zones: ContextSurfaceZones): ContextPanelState {
  const closed = panel.tabs.filter((tab) => ids.includes(tab.id))
  if (closed.length === 0) return panel
  let next: ContextPanelState = { ...panel, tabs: panel.tabs.filter((tab) => !closed.includes(tab)), touchedAt: Date.now() }
  for (const zone of contextZones) {
    const shown = getActiveZoneTab(panel, zones, zone)
    if (shown && closed.includes(shown)) next = showSuccessor(next, zone, shown.mode, closed)
  }
  return normalizePanel(next, zones)
}

/** The zone stays with the same surface while there is a tab of it; after the last file that is the tree. */
function showSuccessor(
  panel: ContextPanelState,
  zone: ContextZone,
  mode: ContextSurfaceMode,
  closed: ContextPanelTab[],
): ContextPanelState {
  const successor = newestTab(panel.tabs.filter((tab) => tab.mode === mode))
  if (successor) return withZoneState(panel, zone, { activeTabId: successor.id })
  if (!closed.some(isFileTab) || mode !== 'file') return withZoneState(panel, zone, closedZone)
  const browser = createContextTab({ mode: 'file' })
  return withZoneState({ ...panel, tabs: [...panel.tabs, browser] }, zone, { activeTabId: browser.id })
}

export function focusTab(panel: ContextPanelState, id: string, zones: ContextSurfaceZones): ContextPanelState {
  const tab = panel.tabs.find((candidate) => candidate.id === id)
  if (!tab) return panel
  const zone = zoneOfSurface(zones, tab.mode)
  if (isSurfaceShown(panel, zones, tab.mode) && getActiveZoneTab(panel, zones, zone) === tab) return panel
  const touchedAt = Date.now()
  const tabs = panel.tabs.map((candidate) => (candidate === tab ? { ...tab, touchedAt } : candidate))
  return normalizePanel(openZone({ ...panel, tabs, touchedAt }, zone, id), zones)
}

/** The moved tab takes the place that the other had, and keeps it: no other file is previewed in it. */
export function reorderTabs(panel: ContextPanelState, movedId: string, targetId: string): ContextPanelState {
  const placeOf = (id: string) => panel.tabs.findIndex((tab) => tab.id === id)
  const tabs = moveItem(panel.tabs, placeOf(movedId), placeOf(targetId))
  const kept = tabs.map((tab) => (tab.id === movedId ? { ...tab, preview: false } : tab))
  return tabs === panel.tabs ? panel : { ...panel, tabs: kept, touchedAt: Date.now() }
}

/** Lets file tabs follow a file or folder that moved on disk. */
export function moveFilePaths(panel: ContextPanelState, from: string, to: string): ContextPanelState {
  const [oldPath, newPath] = [normalizePath(from), normalizePath(to)]
  const newIds = new Map<string, string>()
  const moved = panel.tabs.map((tab) => {
    if (!isFileTab(tab) || !isPathWithin(tab.targetPath, oldPath)) return tab
    const targetPath = newPath + normalizePath(tab.targetPath).slice(oldPath.length)
    const dedupeKey = tab.dedupeKey === tab.targetPath ? targetPath : tab.dedupeKey
    const id = contextTabId(tab.mode, dedupeKey)
    newIds.set(tab.id, id)
    return { ...tab, id, targetPath, dedupeKey }
  })
  if (newIds.size === 0) return panel

  const taken = new Set(newIds.values())
  const tabs = moved.filter((tab, index) => tab !== panel.tabs[index] || !taken.has(tab.id))
  return contextZones.reduce<ContextPanelState>(
    (next, zone) => {
      const newId = newIds.get(getZoneState(panel, zone).activeTabId ?? '')
      return newId ? withZoneState(next, zone, { activeTabId: newId }) : next
    },
    { ...panel, tabs, touchedAt: Date.now() },
  )
}

/** Remembers where a tab went by itself, such as a page that followed a link. */
export function setTabTarget(panel: ContextPanelState, id: string, targetPath: string): ContextPanelState {
  if (!panel.tabs.some((tab) => tab.id === id && tab.targetPath !== targetPath)) return panel
  return { ...panel, tabs: panel.tabs.map((tab) => (tab.id === id ? { ...tab, targetPath } : tab)) }
}

/** After a surface was docked elsewhere (`zones` says so already): what was shown before is shown there. */
export function moveSurface(
  panel: ContextPanelState,
  mode: ContextSurfaceMode,
  from: ContextZone,
  to: ContextZone,
  zones: ContextSurfaceZones,
): ContextPanelState {
  if (from === to) return panel
  const { isOpen, activeTabId } = getZoneState(panel, from)
  const shown = panel.tabs.find((tab) => tab.id === activeTabId)
  if (!isOpen || shown?.mode !== mode) return normalizePanel(panel, zones)
  const left = withZoneState(panel, from, closedZone)
  return normalizePanel(withZoneState(left, to, { isOpen: true, expanded: false, activeTabId }), zones)
}
