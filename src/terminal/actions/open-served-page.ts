import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { useContextSurfaceViews } from '../../shell/context-panel/context-surface-views'
import { useUIStore } from '../../shell/ui-store'
import { openExternalLink } from '../../ui/external-link'

/** Beside the chat, in windows that have a browser of their own. */
export function openServedPage(address: string): void {
  const directory = getChatDirectory()
  if (directory && useContextSurfaceViews.getState().surfaces.browser) useUIStore.getState().openContextPreview(directory, address)
  else void openExternalLink(address)
}
