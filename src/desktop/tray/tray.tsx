import { useEffect } from 'react'
import { isDesktopShell } from '../../runtime/platform'
import { feedTray } from './tray-feed'

/** Draws nothing here: the desktop shell has the menu. */
export function Tray() {
  useEffect(() => (isDesktopShell() ? feedTray() : undefined), [])
  return null
}
