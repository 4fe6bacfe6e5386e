import { useEffect } from 'react'
import { useDeviceInfo } from '../../runtime/platform'
import { useUIStore } from '../../shell/ui-store'
import { useFileOpenRequests } from '../panels/open-requests'
import { FireworksProvider } from './fireworks'
import { LayoutFrame } from './layout-frame'
import { ReachedGoal } from './reached-goal'
import { SessionListSync } from './session-list-sync'

/** The main window, once it has started: everything people see, and what keeps it current. */
export function MainLayout() {
  const { isMobile } = useDeviceInfo()
  const setIsMobile = useUIStore((state) => state.setIsMobile)
  useEffect(() => setIsMobile(isMobile), [isMobile, setIsMobile])
  useFileOpenRequests()
  return (
    <FireworksProvider>
      <SessionListSync />
      <ReachedGoal />
      <LayoutFrame />
    </FireworksProvider>
  )
}
