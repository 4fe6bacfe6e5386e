import { normalizePath } from '../../lib/paths'
import { useChatDirectory } from '../../sessions/directories/chat-directory'

/** The folder whose panels are on screen: that of the chat. Empty: there is none. */
export function usePanelDirectory(): string {
  return normalizePath(useChatDirectory())
}
