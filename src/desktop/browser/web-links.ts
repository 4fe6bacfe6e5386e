import { useEffect } from 'react'
import { registerWebPageOpener } from '../../markdown/links/open-web-link'
import { canDriveBrowser } from '../../runtime/platform'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { isLoopbackUrl } from '../../shell/context-panel/preview-urls'
import { useUIStore } from '../../shell/ui-store'
import { hasDevTunnels } from './dev-tunnels'
import { openOutside } from './open-outside'
import { isOwnMachineReachable } from './reachable-address'

/** The links in texts open beside the chat, unless the user wants their own browser. */
export function WebLinks(): null {
  useEffect(() => registerWebPageOpener(openPage), [])
  return null
}

function openPage(url: string, folder?: string): boolean {
  const { openLinksInBrowserPanel, isMobile, openContextPreview } = useUIStore.getState()
  const chat = getChatDirectory()
  if (!chat) return false
  const origin = folder || chat
  // The panel says so. The user's own browser would look for it on this device, where another page may be.
  const isOutOfReach = isLoopbackUrl(url) && !isOwnMachineReachable(origin)
  if (isOutOfReach || (openLinksInBrowserPanel && canDriveBrowser() && !isMobile)) openContextPreview(chat, url, origin)
  else if (isLoopbackUrl(url) && hasDevTunnels(origin)) void openOutside(url, origin)
  else return false
  return true
}
