import { contextPanelDirectoryKey, getZoneState } from './context-panel/context-panel'
import { contextZones } from './context-panel/context-surfaces'
import { useUIStore } from './ui-store'

/** Where the row of chat and panels is narrower, a panel beside the chat lies over it, as in panels.css. */
const narrowestRow = 680

/** Whether a panel beside the chat hides it. */
export function isChatRowNarrow(): boolean {
  const row = document.querySelector('[data-workspace-row]')
  return row !== null && row.clientWidth < narrowestRow
}

/** For whoever opens a session: nothing lies over the chat any longer, neither a page nor, in a narrow window, a panel. */
export function showChat(): void {
  const { contextPanelByDirectory, closeMainSurfaces, closeContextZone, toggleContextPanelExpanded } = useUIStore.getState()
  closeMainSurfaces()
  if (!isChatRowNarrow()) return
  for (const [directory, panel] of Object.entries(contextPanelByDirectory)) {
    for (const zone of contextZones) {
      const { isOpen, expanded } = getZoneState(panel, zone)
      if (!isOpen) continue
      if (zone !== 'bottom') closeContextZone(directory, zone)
      else if (expanded) toggleContextPanelExpanded(directory, zone)
    }
  }
}

/** The same for whoever goes on in the chat of this folder: a panel that fills the window gets its former size back, too. */
export function uncoverChat(directory: string): void {
  showChat()
  const { contextPanelByDirectory, toggleContextPanelExpanded } = useUIStore.getState()
  const panel = contextPanelByDirectory[contextPanelDirectoryKey(directory)]
  if (!panel) return
  for (const zone of contextZones) {
    const { isOpen, expanded } = getZoneState(panel, zone)
    if (isOpen && expanded) toggleContextPanelExpanded(directory, zone)
  }
}
