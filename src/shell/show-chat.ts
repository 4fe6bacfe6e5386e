import { closeOverlays } from '../ui/dialogs/overlay-stack'
import { contextPanelDirectoryKey, getZoneState } from './context-panel/context-panel'
import { contextZones } from './context-panel/context-surfaces'
import { useUIStore } from './ui-store'
import { leaveForms } from './unsaved-forms'

/** Where the row of chat and panels is narrower, a panel beside the chat lies over it, as in panels.css. */
const narrowestRow = 680

/** Whether a panel beside the chat hides it. `taken`: what else shall stand there. */
export function isChatRowNarrow(taken = 0): boolean {
  // A session that a link names may be there before a slow phone has drawn the row.
  const width = document.querySelector('[data-workspace-row]')?.clientWidth ?? window.innerWidth
  return width - taken < narrowestRow
}

/**
 * For whoever opens a session: nothing lies over the chat any longer, neither a page nor a panel. `directory`: for whoever goes on in
 * the session that is shown there. The panels of other folders stay as they are.
 */
export function showChat(directory?: string): void {
  useUIStore.getState().closeMainSurfaces()
  // The large field of a message was for the chat that was there.
  if (directory === undefined) useUIStore.getState().setExpandedInput(false)
  uncoverChat(directory)
}

/** Names the panels that are on screen. */
let keyInSight = ''
/** When somebody last went to a chat, whose folder may come on screen only after that. */
let wentToChatAt = 0

/** No panel lies over the chat any longer, nor over a page in its place. `before`: what has changed there since stays as it is. */
export function uncoverChat(directory?: string, before = Infinity): void {
  if (directory !== undefined) return uncover(contextPanelDirectoryKey(directory), before)
  wentToChatAt = Date.now()
  uncover(keyInSight)
}

/** For the layout: the panels of this folder are on screen. Those of others stay as they are, as other windows may show them. */
export function notePanelsInSight(directory: string): void {
  const key = contextPanelDirectoryKey(directory)
  if (key === keyInSight) return
  keyInSight = key
  uncover(key, wentToChatAt)
}

function uncover(key: string, before = Infinity): void {
  const { contextPanelByDirectory, closeContextZone, toggleContextPanelExpanded } = useUIStore.getState()
  const panel = contextPanelByDirectory[key]
  if (!panel || panel.touchedAt >= before) return
  const isNarrow = isChatRowNarrow()
  let hasClosed = false
  for (const zone of contextZones) {
    const { isOpen, expanded } = getZoneState(panel, zone)
    if (!isOpen) continue
    if (isNarrow && zone !== 'bottom') {
      closeContextZone(key, zone)
      hasClosed = true
    }
    // The zone gets its former size back.
    else if (expanded) toggleContextPanelExpanded(key, zone)
  }
  // The panel that had made way for this one is back.
  if (hasClosed) uncover(key)
}

/**
 * For the button of a notice that opens a panel or a page: by the time that is pressed, settings, a dialog, sheet or menu may lie over it.
 * They close first. Answers whether it is so, for what is half typed there may keep the user.
 */
export async function openInSight(open: () => unknown): Promise<boolean> {
  if (!(await closeOverlays())) return false
  // Settings and session list may still be loading, and are no overlays yet.
  const { isSettingsDialogOpen, setSettingsDialogOpen, setSessionSwitcherOpen } = useUIStore.getState()
  if (isSettingsDialogOpen && !(await leaveForms(() => setSettingsDialogOpen(false)))) return false
  setSessionSwitcherOpen(false)
  open()
  return true
}

/** `showChat` for whoever comes from outside the window, such as from a notice of the system. */
export const returnToChat = (): Promise<boolean> => openInSight(showChat)

/** For the button of a notice that leads to a chat. */
export const openInChat = (open: () => void): Promise<boolean> =>
  openInSight(() => {
    showChat()
    open()
  })
