import { isWindowLocked } from '../../access/gate/session-lock'
import { callPhone, followPhone } from '../../runtime/phone-plugins'
import { closeTopLayer } from '../../shell/history-places'
import { useUIStore } from '../../shell/ui-store'
import { consumeOverlayBack } from '../../ui/dialogs/overlay-stack'

/** The button closes what lies open, the topmost first, as Back does in a browser. From the chat it leaves the application. */
export function followBackButton(): () => void {
  return followPhone('App', 'backButton', () => {
    // What lies open below the screen to sign in stays as it is.
    if (isWindowLocked()) callPhone('App', 'minimizeApp').catch(() => {})
    // The settings have entries of their own.
    else if (useUIStore.getState().isSettingsDialogOpen) history.back()
    // Before there is a server, nothing has entries.
    else if (!closeTopLayer() && !consumeOverlayBack()) callPhone('App', 'minimizeApp').catch(() => {})
  })
}
