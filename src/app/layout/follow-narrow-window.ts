import { flushSync } from 'react-dom'
import { isMiniChatWindow } from '../../runtime/platform'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import type { ContextZone } from '../../shell/context-panel/context-surfaces'
import { isChatRowNarrow, uncoverChat } from '../../shell/show-chat'
import { useUIStore } from '../../shell/ui-store'
import { isTextEntryTarget } from '../../ui/text-entry'
import { closest } from '../keys/places'
import { leastChatWidth } from '../panels/zones/side-zone-space'
import { readZone } from '../panels/zones/zone-view'
import { useLayoutStore } from './layout-store'
import { effectiveSidebarWidth } from './sidebar/sidebar-width'

const sides = ['right', 'left'] as const

/** In the chat, or on a page in its place. */
const isWriting = () => isTextEntryTarget(document.activeElement) && closest(document.activeElement, '[data-chat-area]') !== null

/** Of the window. `innerWidth` also changes with two fingers that enlarge the page. */
const readWidth = () => document.documentElement.clientWidth

/**
 * Where a window becomes too narrow for chat and panel, the panel would come to lie over the chat. The sidebar makes way, as for a
 * panel that opens, until there is room for all again. Where that is too little, the panel itself does for whoever writes below it.
 * Answers how to stop.
 */
export function followNarrowWindow(): (() => void) | undefined {
  if (isMiniChatWindow()) return undefined
  /** For which room has been made. */
  let windowWidth = readWidth()
  /** The panel whose end brings the sidebar back, or null for two of them. */
  let madeWayFor: ContextZone | null | undefined
  /** The panel that made way for somebody who wrote, as long as none has opened in its folder. */
  let closedPanel: { directory: string; tabId: string } | null = null
  const reopenPanel = () => {
    if (!closedPanel || isChatRowNarrow()) return
    const { directory, tabId } = closedPanel
    closedPanel = null
    useUIStore.getState().setActiveContextPanelTab(directory, tabId)
  }
  const giveBack = () => {
    const { isSidebarOpen, sidebarClosedFor, sidebarWidth, setSidebarOpen } = useUIStore.getState()
    if (isSidebarOpen || sidebarClosedFor !== madeWayFor) madeWayFor = undefined
    const isForWindow = madeWayFor !== undefined
    if (!isForWindow && sidebarClosedFor === null) return
    const row = document.querySelector('[data-workspace-row]')
    const taken = effectiveSidebarWidth(sidebarWidth)
    // For a panel that opened it made way so that this has all of its width.
    const open = isForWindow ? [] : sides.map((side) => readZone(getChatDirectory() ?? '', side)).filter(({ isOpen }) => isOpen)
    const needed = open.reduce((width, { size }) => width + size, taken + leastChatWidth)
    if (row && row.clientWidth >= needed && !isChatRowNarrow(taken)) setSidebarOpen(true)
  }
  const makeWay = () => {
    const directory = getChatDirectory() ?? ''
    const [side, other] = sides.filter((zone) => readZone(directory, zone).isOpen)
    if (!side || useLayoutStore.getState().isRowNarrow || !isChatRowNarrow()) return
    // All of it before the next picture: what lies below a panel even for a moment loses the focus.
    const { classList } = document.documentElement
    classList.add('mv-resizing')
    const { isSidebarOpen, setSidebarOpen, setSidebarClosedFor } = useUIStore.getState()
    if (isSidebarOpen) {
      flushSync(() => setSidebarOpen(false))
      // It comes back with the end of the panel, unless another one needs the room.
      madeWayFor = other ? null : side
      setSidebarClosedFor(madeWayFor)
    }
    if (isChatRowNarrow() && isWriting()) {
      const { activeTab } = readZone(directory, side)
      uncoverChat(directory)
      closedPanel = activeTab && { directory, tabId: activeTab.id }
    }
    requestAnimationFrame(() => classList.remove('mv-resizing'))
  }
  // By then the sidebar knows whether it floats.
  const handleResize = () =>
    requestAnimationFrame(() => {
      reopenPanel()
      giveBack()
      makeWay()
      windowWidth = readWidth()
      useLayoutStore.setState({ isRowNarrow: isChatRowNarrow() })
    })
  // Safari measures the row before it tells of the window's new size. A panel that covered the chat until then would take the focus
  // from whoever writes.
  const stopWaiting = useLayoutStore.subscribe(({ isRowNarrow }, previous) => {
    if (isRowNarrow && !previous.isRowNarrow && readWidth() !== windowWidth) useLayoutStore.setState({ isRowNarrow: false })
  })
  // Whoever opens the sidebar while writing keeps the message in sight: there is no room for a panel, too.
  const stopFollowing = useUIStore.subscribe(({ isSidebarOpen, isSidebarOpenWhenWide, sidebarWidth, closeContextZone }, previous) => {
    const panelFolder = closedPanel?.directory
    if (panelFolder !== undefined && sides.some((side) => readZone(panelFolder, side).isOpen)) closedPanel = null
    if (!isSidebarOpen || previous.isSidebarOpen || isSidebarOpenWhenWide !== null) return
    if (!isChatRowNarrow(effectiveSidebarWidth(sidebarWidth)) || !isWriting()) return
    // The end of the left one may bring back the right one, which had made way for it.
    for (const side of [...sides, 'right'] as const) closeContextZone(getChatDirectory() ?? '', side)
  })
  window.addEventListener('resize', handleResize)
  return () => {
    stopWaiting()
    stopFollowing()
    window.removeEventListener('resize', handleResize)
  }
}
