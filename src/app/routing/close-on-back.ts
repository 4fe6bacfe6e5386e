import { normalizePath } from '../../lib/paths'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { isFileTab, type ContextPanelTab } from '../../shell/context-panel/context-panel-tabs'
import { contextZones, type ContextZone } from '../../shell/context-panel/context-surfaces'
import { closeLayersOnBack } from '../../shell/history-places'
import { showChat } from '../../shell/show-chat'
import { getOpenMainSurface } from '../../shell/ui-state/ui-main-surfaces'
import { useUIStore } from '../../shell/ui-store'
import { consumeOverlayBack, countCovering, countOverlays, followOverlays } from '../../ui/dialogs/overlay-stack'
import { useLayoutStore } from '../layout/layout-store'
import { readCoveringZone, readZone, type ZoneView } from '../panels/zones/zone-view'

/**
 * On phones and tablets Back closes menus, dialogs and sheets, then the panel or page that hides the chat, and then the panels
 * beside it. What was opened in a panel, such as a file in the changes or these in a pull request, leads back there first. With a mouse
 * it closes only what hides the chat.
 */
export function closeOnBack(): () => void {
  let place: Place = 'chat'
  let openedIn: ContextPanelTab | null = null
  /** The buttons of the panels lead from one to the other, as equals. */
  let isByPanelButton = false
  const notePress = ({ target }: MouseEvent) => {
    isByPanelButton = target instanceof Element && target.closest('.mv-rail-buttons') !== null
  }
  const findOrigin = () => {
    const isPanel = place !== 'chat' && place !== 'page'
    return isPanel && openedIn && (isFileList(openedIn) || isInSameZone(openedIn)) ? openedIn : null
  }
  const countPlaces = () => {
    const [former, next] = [place, readPlace()]
    place = next
    if (next === 'chat' || next === 'page') {
      // Held sideways, a phone shows the file beside the chat. Upright again, the way back is still the same.
      if (useLayoutStore.getState().isRowNarrow) openedIn = null
    } else if (typeof former === 'object' && (next === 'file' || next.id !== former.id)) {
      const isBack = next !== 'file' && (next.id === openedIn?.id || isFileList(former))
      openedIn = isBack || isByPanelButton ? null : former
    } else if (former === 'file' && next !== 'file') openedIn = null
    return Number(next !== 'chat') + Number(findOrigin() !== null) + readZonesBeside().length
  }
  // The settings have an entry of their own, and so has each of their pages. A search may be open behind them.
  const count = () => (useUIStore.getState().isSettingsDialogOpen ? Math.max(0, countCovering() - 1) : countOverlays() + countPlaces())
  const { follow, stop } = closeLayersOnBack({
    count,
    countEntries() {
      const open = count()
      if (isTouchScreen()) return open
      return Number(place !== 'chat' && !useUIStore.getState().isSettingsDialogOpen)
    },
    closeTop() {
      if (consumeOverlayBack()) return
      const directory = getChatDirectory() ?? ''
      const beside = readZonesBeside().at(-1)
      const origin = findOrigin()
      if (origin && isFileList(origin)) useUIStore.getState().setContextEditorVisible(false)
      else if (origin) useUIStore.getState().setActiveContextPanelTab(directory, origin.id)
      else if (place === 'chat' && beside) useUIStore.getState().closeContextZone(directory, beside)
      else showChat(directory)
    },
  })
  document.addEventListener('click', notePress, { capture: true })
  const stops = [
    stop,
    followOverlays(follow),
    useUIStore.subscribe(follow),
    useLayoutStore.subscribe(follow),
    () => document.removeEventListener('click', notePress, { capture: true }),
  ]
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

const isTouchScreen = () => matchMedia('(pointer: coarse)').matches

/** A tab of a panel, among them the list of files. */
type Place = 'chat' | 'page' | 'file' | ContextPanelTab

function readPlace(): Place {
  const state = useUIStore.getState()
  if (getOpenMainSurface(state) !== null) return 'page'
  const tab = readCoveringView()?.activeTab
  if (!tab) return 'chat'
  // With a mouse the list is mostly in sight beside the file: there is nothing to go back to.
  return isFileTab(tab) && state.contextEditorVisible && isTouchScreen() ? 'file' : tab
}

function readCoveringView(): ZoneView | null {
  const directory = normalizePath(getChatDirectory())
  const zone = readCoveringZone(directory)
  return zone && readZone(directory, zone)
}

/** An open file is a place of its own. */
const isFileList = ({ mode }: ContextPanelTab) => mode === 'file'

/** It may have been closed meanwhile. */
const isInSameZone = ({ id }: ContextPanelTab) => readCoveringView()?.tabs.some((tab) => tab.id === id) ?? false
