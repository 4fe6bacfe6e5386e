import { normalizePath } from '../../lib/paths'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { isFileTab } from '../../shell/context-panel/context-panel-tabs'
import { contextZones, type ContextZone } from '../../shell/context-panel/context-surfaces'
import { closeLayersOnBack } from '../../shell/history-places'
import { showChat } from '../../shell/show-chat'
import { getOpenMainSurface } from '../../shell/ui-state/ui-main-surfaces'
import { useUIStore } from '../../shell/ui-store'
import { consumeOverlayBack, countOverlays, followOverlays } from '../../ui/dialogs/overlay-stack'
import { useLayoutStore } from '../layout/layout-store'
import { readCoveringZone, readZone } from '../panels/zones/zone-view'

/**
 * On phones and tablets Back closes menus, dialogs and sheets, then the panel or page that hides the chat, and then the panels
 * beside it. From a file that was chosen in the list of files it leads to that list. Answers how to stop.
 */
export function closeOnBack(): () => void {
  let place: Place = 'chat'
  let wasListBefore = false
  const isFromList = () => place === 'file' && wasListBefore
  const countPlaces = () => {
    const next = readPlace()
    if (next === 'file') wasListBefore ||= place === 'files'
    // Held sideways, a phone shows the file beside the chat. Upright again, the list is still the step before it.
    else if (useLayoutStore.getState().isRowNarrow) wasListBefore = false
    place = next
    return Number(place !== 'chat') + Number(isFromList()) + readZonesBeside().length
  }
  const { follow, stop } = closeLayersOnBack({
    // The settings have an entry of their own, and so has each of their pages.
    count: () => (useUIStore.getState().isSettingsDialogOpen ? Math.max(0, countOverlays() - 1) : countOverlays() + countPlaces()),
    closeTop() {
      if (consumeOverlayBack()) return
      const directory = getChatDirectory() ?? ''
      const beside = readZonesBeside().at(-1)
      if (isFromList()) useUIStore.getState().setContextEditorVisible(false)
      else if (place === 'chat' && beside) useUIStore.getState().closeContextZone(directory, beside)
      else showChat(directory)
    },
  })
  const stops = [stop, followOverlays(follow), useUIStore.subscribe(follow)]
  return () => {
    for (const end of stops) end()
  }
}

/** The panels that stay open when nothing hides the chat any longer. */
function readZonesBeside(): ContextZone[] {
  const directory = normalizePath(getChatDirectory())
  const { isRowNarrow } = useLayoutStore.getState()
  return contextZones.filter((zone) => readZone(directory, zone).isOpen && !(isRowNarrow && zone !== 'bottom'))
}

type Place = 'chat' | 'files' | 'file' | 'other'

function readPlace(): Place {
  const state = useUIStore.getState()
  if (getOpenMainSurface(state) !== null) return 'other'
  const directory = normalizePath(getChatDirectory())
  const zone = readCoveringZone(directory)
  const tab = zone && readZone(directory, zone).activeTab
  if (!tab) return 'chat'
  if (tab.mode !== 'file') return 'other'
  return isFileTab(tab) && state.contextEditorVisible ? 'file' : 'files'
}
