import { useEffect, useState } from 'react'
import { useStoredSetting } from '../../kit/preferences/use-stored-setting'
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
  const [stored] = useStoredSetting('desktopLinuxNativeFrame')
  const isOwnServer = isDesktopLocalRuntime()
  useEffect(() => {
    if (isOwnServer && stored !== undefined) rememberNativeFrame(stored)
  }, [isOwnServer, stored])
  const isWanted = isOwnServer ? stored : hadNativeFrame()
  // The setting holds from the next start on. Without this the window would lose its buttons before it has a frame.
  const [hasNativeFrame, keep] = useState<boolean>()
  if (hasNativeFrame === undefined && isWanted !== undefined) keep(isWanted)
  return hasNativeFrame === false && <EnteredControls />
}

function EnteredControls() {
  useEffect(() => registerWindowControls({ load: () => import('./window-controls').then((module) => module.WindowControls) }), [])
  return null
}
