import { useEffect } from 'react'
import { useWindowActions } from './window-actions'
import { listenToWindowKeys } from './window-keys'

/** The keyboard of the main window. Mounted once, by what belongs to the window itself. */
export function useGlobalShortcuts(): void {
  useWindowActions()
  useEffect(listenToWindowKeys, [])
}
