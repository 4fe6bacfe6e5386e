import { translateNow } from '../../i18n/translate-now'
import { previewUrlHost } from '../../shell/context-panel/preview-urls'
import { openExternalLink } from '../../ui/external-link'
import { toast } from '../../ui/toast'
import { openDevTunnelUrl } from './dev-tunnels'

/** In the user's own browser, which would look for "localhost" on this device. `directory`: where the program works that serves it. */
export async function openOutside(address: string, directory: string): Promise<void> {
  try {
    await openExternalLink(await openDevTunnelUrl(address, directory))
  } catch (error) {
    toast.failure(translateNow('contextPanel.browser.failed.title', { url: previewUrlHost(address) }), error)
  }
}
