/*
 * Derives what a zone shows from the panel state stored for a folder, the table of surfaces and
 * their zones, and the surfaces registered now. viewZone does the work without reading a store.
 * readZone feeds it a snapshot, useZoneViews feeds it subscribed state. Only the hook heeds
 * isChatCovered, so the two can differ about the bottom zone.
 */
import { useMemo } from 'react'
import {
  contextPanelDirectoryKey, getActiveZoneTab, getZoneState, getZoneTabs, surfaceHeightLimits, type ContextPanelState,
} from '../../shell/context-panel/context-panel'
import type { ContextPanelTab } from '../../shell/context-panel/context-panel-tabs'
import { defaultSurfaceWidth } from '../../shell/context-panel/context-rail'
import { useContextSurfaceViews, type ContextSurface } from '../../shell/context-panel/context-surface-views'
import {
  contextZones, type ContextSurfaceMode, type ContextSurfaceZones, type ContextZone,
} from '../../shell/context-panel/context-surfaces'
import { useUIStore } from '../../shell/ui-store'
import { useLayoutStore } from '../layout/layout-store'

/** What a zone around the chat shows now. */
export type ZoneView = {
  tabs: readonly ContextPanelTab[]
  activeTab: ContextPanelTab | null
  isOpen: boolean
  isExpanded: boolean
  /** The width of a panel beside the chat, the height of the one below it: as the user left it for this surface. */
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
  // The choice does not move on to a neighbour: if the chosen tab's surface is gone, there is no
  // active tab, even when other tabs are left.
  const activeTab = chosen && surfaces[chosen.mode] ? chosen : null
  const { isOpen, expanded } = getZoneState(panel, zone)
  const size = activeTab ? sizeOf(panel, zone, activeTab.mode) : 0
  // Without an active tab the zone counts as closed, whatever the stored state says.
  return { tabs, activeTab, isOpen: isOpen && activeTab !== null, isExpanded: isOpen && expanded, size }
}

/**
 * Sizes are kept by mode, not by zone: a surface that moves from left to right keeps its width,
 * and below the chat its height applies.
 */
function sizeOf({ heightByMode, widthByMode }: ContextPanelState, zone: ContextZone, mode: ContextSurfaceMode): number {
  if (zone === 'bottom') return heightByMode[mode] ?? surfaceHeightLimits.fallback
  return widthByMode[mode] ?? defaultSurfaceWidth(mode)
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
  // viewZone filters into a new array each time, and the memos of the zone header depend on that
  // array staying the same.
  return useMemo(() => {
    const views = Object.fromEntries(contextZones.map((zone) => [zone, viewZone(panel, zones, surfaces, zone)]))
    const { left, right, bottom } = views as Record<ContextZone, ZoneView>
    // The bottom zone is shut in this view only. The stored state stays open, so the panel is back
    // once the chat is uncovered.
    return { left, right, bottom: isChatCovered ? { ...bottom, isOpen: false } : bottom }
  }, [panel, zones, surfaces, isChatCovered])
}
