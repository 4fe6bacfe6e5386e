import { useLayoutEffect } from 'react'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { getOpenMainSurface } from '../../../shell/ui-state/ui-main-surfaces'
import { useUIStore } from '../../../shell/ui-store'
import { closest } from '../../keys/places'

/** As in layout.css: in a window this narrow the sidebar lies over the chat. */
const narrowWindow = '(width < 640px)'

/** A sidebar that covers the chat shows only when it is asked for, and goes once it has served. A wider window gets it back. */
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
      if (page && page !== getOpenMainSurface(previous)) makeWay()
    })
    return () => {
      stopped.abort()
      stopFollowing()
      stopFollowingPages()
    }
  }, [])
}
