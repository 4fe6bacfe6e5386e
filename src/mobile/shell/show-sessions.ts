import { useUIStore } from '../../shell/ui-store'

/** On a phone they have a sheet of their own, on a tablet the sidebar. */
export function showSessions(): void {
  const { isMobile, setSessionSwitcherOpen, setSidebarOpen } = useUIStore.getState()
  if (isMobile) setSessionSwitcherOpen(true)
  else setSidebarOpen(true)
}
