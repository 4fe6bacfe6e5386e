import { useEffect } from 'react'
import { registerWebPageOpener } from '../../markdown/links/open-web-link'
import { canDriveBrowser } from '../../runtime/platform'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { isLoopbackUrl } from '../../shell/context-panel/preview-urls'
import { useUIStore } from '../../shell/ui-store'
import { hasDevTunnels } from './dev-tunnels'

/** The links in texts open beside the chat, unless the user wants their own browser. */
export function WebLinks(): null {
  useEffect(() => registerWebPageOpener(openBesideChat), [])
  return null
}

function openBesideChat(url: string): boolean {
  const { openLinksInBrowserPanel, isMobile, openContextPreview } = useUIStore.getState()
  const directory = getChatDirectory()
  if (!canDriveBrowser() || isMobile || !directory) return false
  // Another browser would look for it on this device.
  const isOfOtherMachine = isLoopbackUrl(url) && hasDevTunnels(directory)
  if (!openLinksInBrowserPanel && !isOfOtherMachine) return false
  openContextPreview(directory, url)
  return true
}
