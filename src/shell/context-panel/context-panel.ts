import { isRecord } from '../../lib/is-record'
import {
  createContextTab,
  limitTabsPerMode,
  readStoredTabs,
  readTime,
  type ContextPanelTab,
  type ContextPanelTabInput,
} from './context-panel-tabs'
import {
  contextZones,
  isBuiltInSurfaceMode,
  zoneOfSurface,
  type ContextSurfaceMode,
  type ContextSurfaceZones,
  type ContextZone,
} from './context-surfaces'

// The context panel of one project folder: its tabs, and what each of the three zones around the chat shows of them.

export type ZoneState = { isOpen: boolean; expanded: boolean; activeTabId: string | null }

/** The right zone's state stands at the top: it was the only one once. */
export type ContextPanelState = ZoneState & {
  zones: { left: ZoneState; bottom: ZoneState }
  /** All tabs in the order shown, whatever their zone. */
  tabs: ContextPanelTab[]
  /** Pixels that the user gave a surface; the one sized last comes last, and sizes its whole zone. */
  widthByMode: SurfaceSizes
  heightByMode: SurfaceSizes
  touchedAt: number
}

export type SurfaceSizes = { [Mode in ContextSurfaceMode]?: number }
export type ContextPanels = Record<string, ContextPanelState>

export const closedZone: ZoneState = { isOpen: false, expanded: false, activeTabId: null }
const mostPanels = 20

export function createContextPanel(): ContextPanelState {
  const zones = { left: closedZone, bottom: closedZone }
  return { ...closedZone, zones, tabs: [], widthByMode: {}, heightByMode: {}, touchedAt: Date.now() }
}

/** Names a folder's panel. It is no path: a drive's root loses its slash. */
export function contextPanelDirectoryKey(directory: string): string {
  const path = directory.replaceAll('\\', '/')
  const key = path.replace(/\/+$/, '').replace(/\/{2,}/g, '/')
  if (!key) return path ? '/' : ''
  return path.startsWith('//') ? `/${key}` : key
}

// ---- zones

export function getZoneState(panel: ContextPanelState, zone: ContextZone): ZoneState {
  return zone === 'right' ? panel : panel.zones[zone]
}

export function withZoneState(panel: ContextPanelState, zone: ContextZone, change: Partial<ZoneState>): ContextPanelState {
  if (zone === 'right') return { ...panel, ...change }
  return { ...panel, zones: { ...panel.zones, [zone]: { ...panel.zones[zone], ...change } } }
}

export function getZoneTabs(panel: ContextPanelState, zones: ContextSurfaceZones, zone: ContextZone): ContextPanelTab[] {
  return panel.tabs.filter((tab) => zoneOfSurface(zones, tab.mode) === zone)
}

/** The tab a zone shows, or would show when it opened: the chosen one, else the last. */
export function getActiveZoneTab(panel: ContextPanelState, zones: ContextSurfaceZones, zone: ContextZone): ContextPanelTab | null {
  const tabs = getZoneTabs(panel, zones, zone)
  const { activeTabId } = getZoneState(panel, zone)
  return tabs.find((tab) => tab.id === activeTabId) ?? tabs.at(-1) ?? null
}

function hasOpenZoneTab(panel: ContextPanelState | undefined, zones: ContextSurfaceZones, zone: ContextZone): boolean {
  return panel !== undefined && getZoneState(panel, zone).isOpen && getActiveZoneTab(panel, zones, zone) !== null
}

export function isSurfaceShown(panel: ContextPanelState | undefined, zones: ContextSurfaceZones, mode: ContextSurfaceMode): boolean {
  return panel !== undefined && getVisibleModes(panel, zones).includes(mode)
}

/** The surfaces that can be seen now. A large panel beside the chat lies over all others. */
function getVisibleModes(panel: ContextPanelState, zones: ContextSurfaceZones): ContextSurfaceMode[] {
  const open = contextZones.filter((zone) => hasOpenZoneTab(panel, zones, zone))
  const large = open.find((zone) => zone !== 'bottom' && getZoneState(panel, zone).expanded)
  return (large ? [large] : open).map((zone) => getActiveZoneTab(panel, zones, zone)!.mode)
}

/** Lets every zone name a tab of its own. A zone without one is closed. */
export function normalizePanel(panel: ContextPanelState, zones: ContextSurfaceZones): ContextPanelState {
  return contextZones.reduce((normalized, zone) => {
    const state = getZoneState(normalized, zone)
    const activeTabId = getActiveZoneTab(normalized, zones, zone)?.id ?? null
    const isOpen = state.isOpen && activeTabId !== null
    const expanded = state.expanded && isOpen
    if (state.activeTabId === activeTabId && state.isOpen === isOpen && state.expanded === expanded) return normalized
    return withZoneState(normalized, zone, { isOpen, expanded, activeTabId })
  }, panel)
}

/** Keeps the panels used last. Of equally old ones, those entered later stay. */
export function limitPanels(panels: ContextPanels, limit = mostPanels): ContextPanels {
  const entries = Object.entries(panels)
  if (entries.length <= limit) return panels
  const kept = entries.toReversed().toSorted(([, left], [, right]) => (right.touchedAt || 0) - (left.touchedAt || 0))
  return Object.fromEntries(kept.slice(0, limit).toReversed())
}

// ---- reading what was stored

/** At first a terminal has room for the 80 columns that most output is made for. */
export const surfaceWidthLimits = { least: 320, most: 10_000, fallback: 700 }
export const surfaceHeightLimits = { least: 160, most: 10_000, fallback: 320 }

export function limitSurfaceSize(value: unknown, { least, most, fallback }: typeof surfaceWidthLimits): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return fallback
  return Math.min(most, Math.max(least, Math.round(value)))
}

export function readStoredPanels(value: unknown): ContextPanels {
  if (!isRecord(value)) return {}
  const panels: ContextPanels = {}
  for (const [directory, stored] of Object.entries(value)) {
    const key = contextPanelDirectoryKey(directory)
    if (key && isRecord(stored)) panels[key] = readStoredPanel(stored)
  }
  return panels
}

function readStoredPanel(stored: Record<string, unknown>): ContextPanelState {
  const given = readStoredTabs(stored.tabs)
  const single = given.length === 0 ? readSingleSurface(stored) : null
  const tabs = single ? [single] : given
  const activeTabId = tabs.find((tab) => tab.id === stored.activeTabId)?.id ?? tabs.at(-1)?.id ?? null
  const kept = limitTabsPerMode(tabs, (tab) => tab.id === activeTabId)
  const zones = isRecord(stored.zones) ? stored.zones : {}
  return {
    isOpen: stored.isOpen === true,
    expanded: stored.expanded === true,
    activeTabId,
    zones: { left: readZone(zones.left, kept), bottom: readZone(zones.bottom, kept) },
    tabs: kept,
    widthByMode: readSizes(stored.widthByMode, surfaceWidthLimits),
    heightByMode: readSizes(stored.heightByMode, surfaceHeightLimits),
    touchedAt: readTime(stored.touchedAt),
  }
}

/** A panel showed a single surface once, and stored it in place of tabs. */
function readSingleSurface(stored: Record<string, unknown>): ContextPanelTab | null {
  const { mode, targetPath, targetDirectory, dedupeKey, label } = stored
  if (!['diff', 'file', 'context', 'chat', 'terminal'].includes(mode as string)) return null
  return createContextTab({ mode, targetPath, targetDirectory, dedupeKey, label } as ContextPanelTabInput)
}

function readZone(value: unknown, tabs: ContextPanelTab[]): ZoneState {
  const stored = isRecord(value) ? value : {}
  const activeTabId = tabs.find((tab) => tab.id === stored.activeTabId)?.id ?? null
  const isOpen = stored.isOpen === true && activeTabId !== null
  return { isOpen, expanded: stored.expanded === true && isOpen, activeTabId }
}

function readSizes(value: unknown, limits: typeof surfaceWidthLimits): SurfaceSizes {
  if (!isRecord(value)) return {}
  const known = Object.entries(value).filter(([mode]) => isBuiltInSurfaceMode(mode))
  return Object.fromEntries(known.map(([mode, size]) => [mode, limitSurfaceSize(size, limits)]))
}
