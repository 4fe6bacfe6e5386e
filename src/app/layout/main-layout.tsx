import { useLayoutEffect } from 'react'
import { useDeviceInfo } from '../../runtime/platform'
import { useUIStore } from '../../shell/ui-store'
import { SessionListSync } from '../effects/session-list-sync'
import { LayoutFrame } from './layout-frame'

/** The main window, once it has started: everything people see, and what keeps it current. */
export function MainLayout() {
  const { isMobile } = useDeviceInfo()
  const setIsMobile = useUIStore((state) => state.setIsMobile)
  // Before the first picture: a phone would begin with that of a wide window.
  useLayoutEffect(() => setIsMobile(isMobile), [isMobile, setIsMobile])
  return (
    <>
      <SessionListSync />
      <LayoutFrame />
    </>
  )
}
