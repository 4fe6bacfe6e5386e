import { contextPanelDirectoryKey, type ContextPanels } from '../../../shell/context-panel/context-panel'
import { newestTab, type ContextPanelTab } from '../../../shell/context-panel/context-panel-tabs'
import { contextTabKey, type ContextSurface } from '../../../shell/context-panel/context-surface-views'
import {
  isPluginSurfaceMode,
  zoneOfSurface,
  type ContextSurfaceMode,
  type ContextSurfaceZones,
  type ContextZone,
} from '../../../shell/context-panel/context-surfaces'
import { isBelowOther, type ZoneView } from '../zones/zone-view'

/** One view of a surface: what it shows, and where. */
export type SurfaceBody = {
  key: string
  surface: ContextSurface
  zone: ContextZone
  directory: string
  tab: ContextPanelTab
  visible: boolean
  /** A page of another folder than that on screen. */
  isElsewhere?: boolean
}

type Layout = {
  /** The folder whose panels are on screen. */
  directory: string
  panels: ContextPanels
  zones: ContextSurfaceZones
  views: Record<ContextZone, ZoneView>
  /** The zone that lies over the chat. */
  coveringZone: ContextZone | null
  surfaces: { readonly [Mode in ContextSurfaceMode]?: ContextSurface }
}

/** Every view that the open tabs may have, in an order that doesn't change when tabs are sorted. */
export function listSurfaceBodies(layout: Layout): SurfaceBody[] {
  const { directory, panels, zones, views, coveringZone, surfaces } = layout
  const directoryKey = contextPanelDirectoryKey(directory)
  const tabs = panels[directoryKey]?.tabs ?? []

  const own = [...new Set(tabs.map((tab) => tab.mode))].flatMap((mode): SurfaceBody[] => {
    const surface = surfaces[mode]
    if (!surface) return []
    const zone = zoneOfSurface(zones, mode)
    const { isOpen, activeTab } = views[zone]
    const front = isOpen && !isBelowOther(zone, coveringZone) && activeTab?.mode === mode ? activeTab : null
    const ofMode = tabs.filter((tab) => tab.mode === mode)
    if (surface.bodies === 'shared') {
      const tab = front ?? newestTab(ofMode)!
      return [{ key: contextTabKey(directoryKey, mode), surface, zone, directory, tab, visible: front !== null }]
    }
    return ofMode.map((tab) => {
      return { key: contextTabKey(directoryKey, tab.id), surface, zone, directory, tab, visible: tab.id === front?.id }
    })
  })
  return [...own, ...listPagesElsewhere(layout, directoryKey), ...listExtensionPages(layout, directoryKey)].toSorted((one, other) =>
    one.key < other.key ? -1 : 1,
  )
}

/** An agent goes on working in its pages while the window shows another folder, and a user comes back to what is half filled in. */
function listPagesElsewhere({ panels, zones, surfaces }: Layout, shownKey: string): SurfaceBody[] {
  const surface = surfaces.browser
  if (!surface) return []
  const zone = zoneOfSurface(zones, 'browser')
  return Object.entries(panels).flatMap(([directory, { tabs }]) => {
    const own = directory === shownKey ? [] : tabs.filter(({ mode }) => mode === 'browser')
    return own.map((tab) => ({ key: contextTabKey(directory, tab.id), surface, zone, directory, tab, visible: false, isElsewhere: true }))
  })
}

/** What somebody has typed into the page of an extension is only in there. */
function listExtensionPages({ panels, zones, surfaces }: Layout, shownKey: string): SurfaceBody[] {
  return Object.entries(panels).flatMap(([directory, { tabs }]) =>
    (directory === shownKey ? [] : tabs).flatMap((tab) => {
      const surface = isPluginSurfaceMode(tab.mode) && surfaces[tab.mode]
      return surface
        ? { key: contextTabKey(directory, tab.id), surface, zone: zoneOfSurface(zones, tab.mode), directory, tab, visible: false }
        : []
    }),
  )
}

/** Each is a whole page that goes on running. */
const mostAgentPages = 5
/** Of the user's pages in other folders. */
const mostUserPages = 3

/**
 * The views that are made: those on screen, those an agent asked for, and those that were there already. So a view is made when
 * it is first looked at, and stays until its tab is closed or the window turns to another folder. Pages stay then, too, but only the
 * last few. `made`: as `noteMadeBodies` has answered.
 */
export function chooseMadeBodies(bodies: SurfaceBody[], made: ReadonlySet<string>, woken: ReadonlySet<string>): SurfaceBody[] {
  const agentPages = new Set(bodies.filter(({ tab }) => tab.ownerSessionId !== null).map(({ key }) => key))
  const leftPages = new Set(bodies.filter(({ isElsewhere, key }) => isElsewhere && !agentPages.has(key)).map(({ key }) => key))
  const resting = new Set([
    ...[...woken].filter((key) => agentPages.has(key)).slice(0, -mostAgentPages),
    ...[...made].filter((key) => leftPages.has(key)).slice(0, -mostUserPages),
  ])
  return bodies.filter(({ key, surface, visible }) => {
    const isWanted = made.has(key) || (woken.has(key) && !leftPages.has(key))
    return visible || (surface.bodies !== 'while-shown' && isWanted && !resting.has(key))
  })
}

/** The keys of the views that are made, those seen last at the end. Answers the same set while nothing changes. */
export function noteMadeBodies(made: ReadonlySet<string>, chosen: SurfaceBody[]): ReadonlySet<string> {
  const former = [...made]
  const keys = chosen
    .toSorted((one, other) => Number(one.visible) - Number(other.visible) || former.indexOf(one.key) - former.indexOf(other.key))
    .map(({ key }) => key)
  return keys.length === former.length && keys.every((key, index) => key === former[index]) ? made : new Set(keys)
}
