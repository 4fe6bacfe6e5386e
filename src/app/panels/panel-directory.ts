import { useCallback, useContext, useSyncExternalStore } from 'react'
import { normalizePath } from '../../lib/paths'
import { getChatDirectory, useChatDirectory } from '../../sessions/directories/chat-directory'
import { SyncContextObject } from '../../sync/sync-context'

/** The folder whose panels are on screen: that of the chat. Empty: there is none. */
export function usePanelDirectory(): string {
  // After an outage the folders' own lists may be the last to hear that the session was moved, and nothing else would wake this.
  const folders = useContext(SyncContextObject)?.childStores
  const subscribe = useCallback(
    (wake: () => void) => folders?.subscribeAllSelected(({ session }) => session, wake) ?? (() => {}),
    [folders],
  )
  useSyncExternalStore(subscribe, getChatDirectory)
  return normalizePath(useChatDirectory())
}
