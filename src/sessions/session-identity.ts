import { useEffect } from 'react'
import { setSessionDirectory } from './current-session'
import { useDirectoryStore } from './directories/directory-store'
import { useGlobalSessions } from './lists/global-sessions'
import { isMiniChatWindow } from '../runtime/platform'
import { getMessageLoader } from '../sync/messages/message-loader'
import { resolveSessionDirectory } from '../sync/session-records'
import { useSessionUiStore } from './session-ui-store'
import { lookUpUnlistedSession } from './vanished-session'

/**
 * Another device may have moved or deleted the session on screen while this window heard nothing: it follows when a list says so.
 * Only the server's whole list counts, not what this browser remembers.
 */
export function useGlobalSessionIdentitySync(): void {
  useEffect(() => {
    let listedBefore = useGlobalSessions.getState().entityById
    let seen: typeof listedBefore | undefined
    const follow = () => {
      const { entityById, hasLoaded } = useGlobalSessions.getState()
      if (!hasLoaded || entityById === seen) return
      const before = listedBefore
      listedBefore = seen = entityById
      const { currentSessionId, currentSessionDirectory } = useSessionUiStore.getState()
      if (!currentSessionId) return
      const session = entityById.get(currentSessionId)
      const directory = session && resolveSessionDirectory(session)
      if (directory && directory !== currentSessionDirectory) setSessionDirectory(currentSessionId, directory)
      const isGone = !session && before.has(currentSessionId)
      if (isGone && !isSaidInPlace(currentSessionId, currentSessionDirectory)) void lookUpUnlistedSession(currentSessionId)
    }
    follow()
    // Whoever changed the list may be about to change the session on screen, too.
    return useGlobalSessions.subscribe(() => queueMicrotask(follow))
  }, [])
}

/** A small window that was opened for a session that isn't there says so in place of the chat. */
function isSaidInPlace(sessionID: string, folder: string | null): boolean {
  const directory = folder ?? useDirectoryStore.getState().currentDirectory
  return isMiniChatWindow() && getMessageLoader()?.getSnapshot({ sessionID, directory }).resolved === false
}
