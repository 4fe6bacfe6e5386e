import { useEffect } from 'react'
import { registerWebPageOpener } from '../../markdown/links/open-web-link'
import { canDriveBrowser } from '../../runtime/platform'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { useUIStore } from '../../shell/ui-store'

/** The links in texts open beside the chat, unless the user wants their own browser. */
export function WebLinks(): null {
  useEffect(() => registerWebPageOpener(openBesideChat), [])
  return null
}

function openBesideChat(url: string): boolean {
  const { openLinksInBrowserPanel, isMobile, openContextPreview } = useUIStore.getState()
  const directory = getChatDirectory()
  if (!canDriveBrowser() || !openLinksInBrowserPanel || isMobile || !directory) return false
  openContextPreview(directory, url)
  return true
}
