import { useLayoutEffect } from 'react'
import { getChatDirectory } from '../../../sessions/directories/chat-directory'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { contextPanelDirectoryKey, getActiveZoneTab, getZoneState } from '../../../shell/context-panel/context-panel'
import { type ContextZone, contextZones } from '../../../shell/context-panel/context-surfaces'
import { getOpenMainSurface } from '../../../shell/ui-state/ui-main-surfaces'
import { type UIState, useUIStore } from '../../../shell/ui-store'
import { closest } from '../../keys/places'

/** As in layout.css: in a window this narrow the sidebar lies over the chat. */
const narrowWindow = '(width < 640px)'

/** Whether a panel shows beside the chat that did not before. */
function opensPanel(state: UIState, previous: UIState): boolean {
  if (state.contextPanelByDirectory === previous.contextPanelByDirectory) return false
  const key = contextPanelDirectoryKey(getChatDirectory() ?? '')
  const shownIn = ({ contextPanelByDirectory, contextSurfaceZones }: UIState, zone: ContextZone) => {
    const panel = contextPanelByDirectory[key]
    return panel && getZoneState(panel, zone).isOpen ? getActiveZoneTab(panel, contextSurfaceZones, zone)?.id : undefined
  }
  return contextZones.some((zone) => shownIn(state, zone) !== undefined && shownIn(state, zone) !== shownIn(previous, zone))
}

/** A sidebar that covers the chat shows only when it is asked for, and goes once it has served. A wider window gets it back. The sheet of a phone makes way for what opens below it. */
export function useFloatingSidebar(): void {
  useLayoutEffect(() => {
    const narrow = matchMedia(narrowWindow)
    const { setSidebarOpen } = useUIStore.getState()
    const followWidth = () => {
      const { isSidebarOpen, isSidebarOpenWhenWide } = useUIStore.getState()
      if (narrow.matches) useUIStore.setState({ isSidebarOpenWhenWide: isSidebarOpenWhenWide ?? isSidebarOpen, isSidebarOpen: false })
      else useUIStore.setState({ isSidebarOpenWhenWide: null, isSidebarOpen: isSidebarOpen || isSidebarOpenWhenWide === true })
    }
    const makeWay = () => narrow.matches && setSidebarOpen(false)

    const stopped = new AbortController()
    const { signal } = stopped
    if (narrow.matches) followWidth()
    narrow.addEventListener('change', followWidth, { signal })
    window.addEventListener('pointerdown', ({ target }) => closest(target, '[data-workspace-row]') && makeWay(), { capture: true, signal })
    const stopFollowing = useSessionUiStore.subscribe(({ currentSessionId, newSessionDraft }, previous) => {
      if (currentSessionId !== previous.currentSessionId || newSessionDraft.draftId !== previous.newSessionDraft.draftId) makeWay()
    })
    const stopFollowingPages = useUIStore.subscribe((state, previous) => {
      const page = getOpenMainSurface(state)
      const opensPage = page !== null && state[page] !== previous[page]
      if (opensPage) makeWay()
      if (state.isSessionSwitcherOpen && (opensPage || opensPanel(state, previous))) state.setSessionSwitcherOpen(false)
    })
    return () => {
      stopped.abort()
      stopFollowing()
      stopFollowingPages()
    }
  }, [])
}
