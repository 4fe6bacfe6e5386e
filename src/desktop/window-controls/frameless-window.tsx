import { useEffect, useRef, useState } from 'react'
import { useSetting } from '../../kit/preferences/setting-values'
import { isDesktopLocalRuntime } from '../../runtime/desktop-bridge'
import { hadNativeFrame, rememberNativeFrame } from '../../runtime/native-frame'
import { isDesktopShell, operatingSystem } from '../../runtime/platform'
import { registerWindowControls } from '../../shell/layout-views'

/** On macOS the system draws its buttons into the window. On Linux the user can have the frame of the system's. */
export function FramelessWindow() {
  const system = isDesktopShell() ? operatingSystem() : ''
  if (system === 'win32') return <EnteredControls />
  return system === 'linux' && <OnLinux />
}

function OnLinux() {
  const [stored] = useSetting('desktopLinuxNativeFrame')
  const isOwnServer = isDesktopLocalRuntime()
  // The setting holds from the next start on: without this the window would lose its buttons before it has a frame. Until somebody has
  // signed in, and at another server, what was known last counts.
  const [hasNativeFrame, keep] = useState(hadNativeFrame)
  const isRead = useRef(false)
  useEffect(() => {
    if (!isOwnServer || stored === undefined) return
    rememberNativeFrame(stored)
    if (!isRead.current) keep(stored)
    isRead.current = true
  }, [isOwnServer, stored])
  return !hasNativeFrame && <EnteredControls />
}

function EnteredControls() {
  useEffect(() => registerWindowControls({ load: () => import('./window-controls').then((module) => module.WindowControls) }), [])
  return null
}
