import { callPhone, followPhone } from '../../runtime/phone-plugins'
import { countLayerEntries } from '../../shell/history-places'
import { useUIStore } from '../../shell/ui-store'
import { consumeOverlayBack } from '../../ui/dialogs/overlay-stack'

/** The button closes what lies open, the topmost first, as Back does in a browser. From the chat it leaves the application. */
export function followBackButton(): () => void {
  return followPhone('App', 'backButton', () => {
    if (countLayerEntries() > 0 || useUIStore.getState().isSettingsDialogOpen) history.back()
    // What has only just opened has no entry of the history yet.
    else if (!consumeOverlayBack()) callPhone('App', 'minimizeApp').catch(() => {})
  })
}
