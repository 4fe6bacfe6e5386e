import { useMemo } from 'react'
import {
  contextPanelDirectoryKey,
  getActiveZoneTab,
  getZoneState,
  getZoneTabs,
  surfaceHeightLimits,
  surfaceWidthLimits,
  type ContextPanelState,
} from '../../../shell/context-panel/context-panel'
import type { ContextPanelTab } from '../../../shell/context-panel/context-panel-tabs'
import { useContextSurfaceViews, type ContextSurface } from '../../../shell/context-panel/context-surface-views'
import {
  contextZones,
  zoneOfSurface,
  type ContextSurfaceMode,
  type ContextSurfaceZones,
  type ContextZone,
} from '../../../shell/context-panel/context-surfaces'
import { showChat } from '../../../shell/show-chat'
import { useUIStore } from '../../../shell/ui-store'
import { useLayoutStore } from '../../layout/layout-store'

/** What a zone around the chat shows now. */
export type ZoneView = {
  tabs: readonly ContextPanelTab[]
  activeTab: ContextPanelTab | null
  isOpen: boolean
  isExpanded: boolean
  /** The width of a panel beside the chat, the height of the one below it: as the user left it. */
  size: number
}

type Surfaces = { readonly [Mode in ContextSurfaceMode]?: ContextSurface }

const emptyZone: ZoneView = { tabs: [], activeTab: null, isOpen: false, isExpanded: false, size: 0 }

/** A stored tab may belong to a surface that is gone, such as that of a removed extension: it shows nothing. */
export function viewZone(
  panel: ContextPanelState | undefined,
  zones: ContextSurfaceZones,
  surfaces: Surfaces,
  zone: ContextZone,
): ZoneView {
  if (!panel) return emptyZone
  const tabs = getZoneTabs(panel, zones, zone).filter((tab) => surfaces[tab.mode])
  const chosen = getActiveZoneTab(panel, zones, zone)
  const activeTab = chosen && surfaces[chosen.mode] ? chosen : null
  const { isOpen, expanded } = getZoneState(panel, zone)
  const size = activeTab ? sizeOf(panel, zones, zone) : 0
  return { tabs, activeTab, isOpen: isOpen && activeTab !== null, isExpanded: isOpen && expanded, size }
}

/** What was sized last counts for all surfaces of the zone: the chat beside it stays as it is when another one is shown. */
function sizeOf(panel: ContextPanelState, zones: ContextSurfaceZones, zone: ContextZone): number {
  const [sizes, { fallback }] = zone === 'bottom' ? [panel.heightByMode, surfaceHeightLimits] : [panel.widthByMode, surfaceWidthLimits]
  const sized = (Object.keys(sizes) as ContextSurfaceMode[]).findLast((mode) => zoneOfSurface(zones, mode) === zone)
  return (sized && sizes[sized]) ?? fallback
}

/** For code outside of views. */
export function readZone(directory: string, zone: ContextZone): ZoneView {
  const { contextPanelByDirectory, contextSurfaceZones } = useUIStore.getState()
  const panel = contextPanelByDirectory[contextPanelDirectoryKey(directory)]
  return viewZone(panel, contextSurfaceZones, useContextSurfaceViews.getState().surfaces, zone)
}

export function useZoneViews(directory: string): Record<ContextZone, ZoneView> {
  const panel = useUIStore((state) => state.contextPanelByDirectory[contextPanelDirectoryKey(directory)])
  const zones = useUIStore((state) => state.contextSurfaceZones)
  const surfaces = useContextSurfaceViews((state) => state.surfaces)
  const isChatCovered = useLayoutStore((state) => state.isChatCovered)
  return useMemo(() => {
    const views = Object.fromEntries(contextZones.map((zone) => [zone, viewZone(panel, zones, surfaces, zone)]))
    const { left, right, bottom } = views as Record<ContextZone, ZoneView>
    return { left, right, bottom: isChatCovered ? { ...bottom, isOpen: false } : bottom }
  }, [panel, zones, surfaces, isChatCovered])
}

/** The zone that lies over the whole chat, if any: a large one, or one beside the chat where there is no room for both. */
export function useCoveringZone(directory: string): ContextZone | null {
  const views = useZoneViews(directory)
  return findCoveringZone(
    (zone) => views[zone],
    useLayoutStore((state) => state.isRowNarrow),
  )
}

export function readCoveringZone(directory: string): ContextZone | null {
  return findCoveringZone((zone) => readZone(directory, zone), useLayoutStore.getState().isRowNarrow)
}

/** A panel below the chat would open, or already lie, under the one that covers both. Answers whether that one had to go. */
export function uncoverSurface(directory: string, mode: ContextSurfaceMode): boolean {
  const coveringZone = readCoveringZone(directory)
  const isCovered = isBelowOther('bottom', coveringZone) && zoneOfSurface(useUIStore.getState().contextSurfaceZones, mode) === 'bottom'
  if (isCovered) showChat(directory)
  return isCovered
}

function findCoveringZone(view: (zone: ContextZone) => ZoneView, isRowNarrow: boolean): ContextZone | null {
  const covers = (zone: ContextZone) => view(zone).isOpen && (view(zone).isExpanded || (isRowNarrow && zone !== 'bottom'))
  return zonesFromAbove.find(covers) ?? null
}

/** As panels.css lays one over the other. */
const zonesFromAbove: readonly ContextZone[] = ['right', 'left', 'bottom']

/** Whether another panel hides the zone. The one below the chat covers that alone. */
export function isBelowOther(zone: ContextZone, coveringZone: ContextZone | null): boolean {
  return coveringZone !== null && coveringZone !== 'bottom' && coveringZone !== zone
}
