import { useUIStore } from '../../shell/ui-store'
import { setActiveTab } from '../sessions/terminal-store'

export function showRun(directory: string, tabId: string): void {
  setActiveTab(directory, tabId)
  useUIStore.getState().openContextPanelTab(directory, { mode: 'terminal' })
}
