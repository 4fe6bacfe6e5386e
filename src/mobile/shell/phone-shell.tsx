import { useEffect } from 'react'
import { followBackButton } from './back-button'
import { followKeyboard } from './keyboard'
import { followLinks } from './links'
import { followReturn } from './return'
import { usePhonePush } from './push'
import { followStatusBar } from './status-bar'

/** What the application does as a part of the phone: mounted for as long as the page lives, with a server or without. */
export function PhoneShell() {
  usePhonePush()
  useEffect(() => {
    const stops = [followBackButton(), followKeyboard(), followLinks(), followReturn(), followStatusBar()]
    return () => {
      for (const stop of stops) stop()
    }
  }, [])
  return null
}
