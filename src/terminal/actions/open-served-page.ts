import { spaceIdOfDirectory } from '../../contract/space-folders'
import { isServerOnThisDevice } from '../../runtime/server-place'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { useContextSurfaceViews } from '../../shell/context-panel/context-surface-views'
import { isLoopbackUrl } from '../../shell/context-panel/preview-urls'
import { useUIStore } from '../../shell/ui-store'
import { openExternalLink } from '../../ui/external-link'
import { readServerAddress } from './server-addresses'

/** Of a program that runs in this folder. Beside the chat, in windows that have a browser of their own. */
export function openServedPage(address: string, folder: string): void {
  const chat = getChatDirectory()
  if (chat && useContextSurfaceViews.getState().surfaces.browser) useUIStore.getState().openContextPreview(chat, address, folder)
  else void openExternalLink(address)
}

/** What a terminal in this folder calls "localhost" may be another machine, where only the browser beside the chat finds it. */
export function openTerminalLink(printed: string, folder: string): void {
  const link = readServerAddress(printed)?.href ?? printed
  const isHere = isServerOnThisDevice() && spaceIdOfDirectory(folder) === null
  if (isHere || !isLoopbackUrl(link)) void openExternalLink(link)
  else openServedPage(link, folder)
}
