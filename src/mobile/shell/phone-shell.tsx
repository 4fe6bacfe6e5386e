import { useEffect } from 'react'
import { useConfigStore } from '../../config/config-store'
import { useUIStore } from '../../shell/ui-store'
import { loadMonoFont, loadUiFont } from '../../theme/fonts/fonts'
import { feedHomeScreen } from './app-snapshot'
import { followBackButton } from './back-button'
import { subscribeHardwareKeyboard } from './hardware-keyboard'
import { followKeyboard } from './keyboard'
import { followLinks } from './links'
import { followReturn } from './return'
import { usePhonePush } from './push'
import { followShortcuts } from './shortcuts'
import { followStatusBar } from './status-bar'
import { useMobileUpdateToast } from './update-toast'

/** What the application does as a part of the phone: mounted for as long as the page lives, with a server or without. */
export function PhoneShell() {
  usePhonePush()
  useMobileUpdateToast()
  useFontsOfServer()
  useEffect(() => {
    const stops = [
      followBackButton(),
      followKeyboard(),
      subscribeHardwareKeyboard(),
      followLinks(),
      followShortcuts(),
      followReturn(),
      followStatusBar(),
      feedHomeScreen(),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [])
  return null
}

/** Fonts come from the server, which the page may have found only now. */
function useFontsOfServer(): void {
  const isConnected = useConfigStore((state) => state.isConnected)
  const uiFont = useUIStore((state) => state.uiFont)
  const monoFont = useUIStore((state) => state.monoFont)
  useEffect(() => {
    if (!isConnected) return
    void loadUiFont(uiFont)
    void loadMonoFont(monoFont)
  }, [isConnected, uiFont, monoFont])
}
