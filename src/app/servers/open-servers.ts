import { useUIStore } from '../../shell/ui-store'

/** The page where servers are added. */
export function openServers(): void {
  const { setSettingsPage, setSettingsDialogOpen } = useUIStore.getState()
  setSettingsPage('remote-instances')
  setSettingsDialogOpen(true)
}
