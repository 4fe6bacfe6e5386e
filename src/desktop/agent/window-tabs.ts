import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { isOfShownChat } from '../../sessions/directories/place-for-agent'
import { contextPanelDirectoryKey, getActiveZoneTab, getZoneState, isSurfaceShown } from '../../shell/context-panel/context-panel'
import { zoneOfSurface } from '../../shell/context-panel/context-surfaces'
import { isWriting, offerPanel } from '../../shell/context-panel/show-for-agent'
import { useUIStore } from '../../shell/ui-store'
import { parseUrl } from '../../lib/parse-url'
import type { KnownTab } from './choose-tab'
import { findLiveTab } from './live-tabs'

export function shownDirectoryKey(): string | null {
  return contextPanelDirectoryKey(getChatDirectory() ?? '') || null
}

/** Every browser tab that the agent could be given: those of the folder on screen, and the agents' own in all others. */
export function listWindowTabs(): KnownTab[] {
  const { contextPanelByDirectory, contextSurfaceZones } = useUIStore.getState()
  const shownKey = shownDirectoryKey()
  return Object.entries(contextPanelByDirectory).flatMap(([directoryKey, panel]) => {
    const isShown = directoryKey === shownKey && isSurfaceShown(panel, contextSurfaceZones, 'browser')
    const front = isShown ? getActiveZoneTab(panel, contextSurfaceZones, zoneOfSurface(contextSurfaceZones, 'browser')) : null
    const tabs = panel.tabs.filter(
      ({ mode, ownerSessionId }) => mode === 'browser' && (directoryKey === shownKey || ownerSessionId !== null),
    )
    return tabs.map((tab) => {
      const live = findLiveTab(directoryKey, tab.id)
      const { id, ownerSessionId, targetPath, touchedAt } = tab
      const state = { isLive: live !== null, isSeen: tab === front, title: live?.readTitle().slice(0, 200) ?? '' }
      return { id, directoryKey, ownerSessionId, url: targetPath ?? '', touchedAt, ...state }
    })
  })
}

export function isShowingSession(sessionId: string | null): boolean {
  return sessionId !== null && !document.hidden && isOfShownChat(sessionId)
}

/**
 * Opens a tab for an agent. It comes to the front only where it hides nothing that somebody looks at: over another page of the same
 * agent, or in a closed panel, and that once for each chat. Whoever writes just then is only offered it. `address`: what it will show.
 */
export function openTabForAgent(directoryKey: string, url: string, sessionId: string | null, address = url): string | null {
  const { contextPanelByDirectory, contextSurfaceZones: zones, isMobile, openAgentBrowserTab } = useUIStore.getState()
  const panel = contextPanelByDirectory[directoryKey]
  const zone = zoneOfSurface(zones, 'browser')
  const isOpen = panel !== undefined && getZoneState(panel, zone).isOpen
  const front = isOpen ? getActiveZoneTab(panel, zones, zone) : null
  const isOfSameChat = (id: string | null) => id === sessionId || (id !== null && isOfShownChat(id))
  const isFirst = !panel?.tabs.some(({ ownerSessionId }) => isOfSameChat(ownerSessionId))
  const isFree = front ? front.mode === 'browser' && (front.ownerSessionId === sessionId || !front.targetPath) : isFirst
  const isToBeSeen = isFree && !isMobile && directoryKey === shownDirectoryKey() && isShowingSession(sessionId)
  // In the place of another page it hides that alone.
  const isInTheWay = isWriting() && (!front || document.activeElement?.closest(`[data-context-zone="${zone}"]`) != null)
  const id = openAgentBrowserTab(directoryKey, url, sessionId, { reveal: isToBeSeen && !isInTheWay })
  if (id && isToBeSeen && isInTheWay) {
    offerPanel(parseUrl(address)?.host || address, () => useUIStore.getState().setActiveContextPanelTab(directoryKey, id))
  }
  return id
}
