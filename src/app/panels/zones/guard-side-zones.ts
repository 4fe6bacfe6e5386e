import { useEffect } from 'react'
import { contextPanelDirectoryKey, getZoneState } from '../../../shell/context-panel/context-panel'
import { useContextSurfaceViews } from '../../../shell/context-panel/context-surface-views'
import { useLayoutViews } from '../../../shell/layout-views'
import { useUIStore } from '../../../shell/ui-store'
import { effectiveSidebarWidth } from '../../layout/sidebar/sidebar-width'
import { usePanelDirectory } from '../panel-directory'
import { oppositeSide, resolveSideZoneSpace, type SideZone } from './side-zone-space'
import { readZone } from './zone-view'

const sides: readonly SideZone[] = ['left', 'right']

/** Keeps room for the chat when a panel opens beside it, and gives back what made way. */
export function SideZoneSpaceGuard() {
  const key = contextPanelDirectoryKey(usePanelDirectory())
  useEffect(() => (key ? guardSideZones(key) : undefined), [key])
  return null
}

const sidebarClosedFor = () => useUIStore.getState().sidebarClosedFor
const isSidebarFloating = () => useUIStore.getState().isSidebarOpenWhenWide !== null

type Displacement = { side: SideZone; by: SideZone; tabId: string }

/** Watches the panels of one folder. Answers how to stop. */
function guardSideZones(key: string): () => void {
  const { setSidebarClosedFor, contextPanelByDirectory } = useUIStore.getState()
  const isOpen = (side: SideZone) => readZone(key, side).isOpen
  const widthOf = (side: SideZone) => (isOpen(side) ? readZone(key, side).size : 0)
  let open: Record<SideZone, boolean> = { left: isOpen('left'), right: isOpen('right') }
  let displacement: Displacement | null = null
  let isMovingSidebar = false

  const showSidebar = (isSidebarOpen: boolean) => {
    if (useUIStore.getState().isSidebarOpen === isSidebarOpen) return
    isMovingSidebar = true
    useUIStore.getState().setSidebarOpen(isSidebarOpen)
    isMovingSidebar = false
  }
  const giveSidebarBack = () => {
    setSidebarClosedFor(null)
    // In a narrow window it would cover the chat. It comes back when there is room again.
    if (isSidebarFloating()) useUIStore.setState({ isSidebarOpenWhenWide: true })
    else showSidebar(true)
  }

  const handleOpened = (opening: SideZone) => {
    const rowWidth = document.querySelector('[data-workspace-row]')?.getBoundingClientRect().width
    if (!rowWidth) return
    const { isSidebarOpen, sidebarWidth, closeContextZone } = useUIStore.getState()
    const hasSidebar = isSidebarOpen && useLayoutViews.getState().sidebar !== null
    const { collapseSidebar, displace } = resolveSideZoneSpace({
      rowWidth,
      leftWidth: widthOf('left'),
      rightWidth: widthOf('right'),
      sidebarWidth: hasSidebar ? effectiveSidebarWidth(sidebarWidth) : null,
      opening,
    })
    const tabId = displace && readZone(key, displace).activeTab?.id
    if (displace && tabId) displacement = { side: displace, by: opening, tabId }
    if (collapseSidebar) {
      if (!isSidebarFloating()) setSidebarClosedFor(opening)
      showSidebar(false)
    }
    if (displace) closeContextZone(key, displace)
  }

  const handleClosed = (closed: SideZone) => {
    if (displacement?.side === closed) {
      if (sidebarClosedFor() === closed) setSidebarClosedFor(displacement.by)
      return
    }
    const displaced = displacement?.by === closed ? displacement : null
    if (displaced) displacement = null
    if (sidebarClosedFor() === closed) {
      if (displaced) setSidebarClosedFor(displaced.side)
      else giveSidebarBack()
    }
    if (displaced) useUIStore.getState().setActiveContextPanelTab(key, displaced.tabId)
  }

  // What an extension shows comes late after a reload. Its panel was open before: it takes no room anew, and the sidebar waits for its end.
  const [keeper, panel] = [sidebarClosedFor(), contextPanelByDirectory[key]]
  if (keeper && !(panel && getZoneState(panel, keeper).isOpen)) giveSidebarBack()

  const stopFollowingSurfaces = useContextSurfaceViews.subscribe(() => {
    for (const side of sides) open[side] ||= isOpen(side)
  })
  const stopFollowingPanels = useUIStore.subscribe((state, previous) => {
    // The user decides about the sidebar: from now on it stays as it is.
    if (state.isSidebarOpen !== previous.isSidebarOpen && !isMovingSidebar) setSidebarClosedFor(null)
    const before = open
    open = { left: isOpen('left'), right: isOpen('right') }
    const opened = sides.filter((side) => open[side] && !before[side])
    const closed = sides.filter((side) => before[side] && !open[side])
    for (const side of closed) {
      // One panel took the other's place, as when a surface moves from side to side.
      if (!opened.includes(oppositeSide(side))) continue
      if (sidebarClosedFor() === side) setSidebarClosedFor(oppositeSide(side))
      if (displacement?.by === side) displacement = null
    }
    closed.forEach(handleClosed)
    opened.forEach(handleOpened)
  })
  return () => {
    stopFollowingSurfaces()
    stopFollowingPanels()
  }
}
