import { useEffect } from 'react'
import { setSessionDirectory } from './current-session'
import { useGlobalSessions } from './lists/global-sessions'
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
      if (!session && before.has(currentSessionId)) void lookUpUnlistedSession(currentSessionId)
    }
    follow()
    // Whoever changed the list may be about to change the session on screen, too.
    return useGlobalSessions.subscribe(() => queueMicrotask(follow))
  }, [])
}
