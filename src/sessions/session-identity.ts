import { useEffect, useRef } from 'react'
import type { SessionRecord } from '../runtime/opencode/records'
import { setSessionDirectory } from './current-session'
import { resolveSessionDirectory } from './lists/session-records'
import { useSessionUiStore } from './session-ui-store'
import { lookUpUnlistedSession } from './vanished-session'

type IdentitySync = {
  enabled?: boolean
  /** The list is the server's whole one, not what this browser remembers. */
  hasAuthoritativeGlobalSessions: boolean
  sessions: readonly SessionRecord[]
}

/** Another device may have moved or deleted the session on screen while this window heard nothing: it follows when a list says so. */
export function useGlobalSessionIdentitySync({ enabled = true, hasAuthoritativeGlobalSessions, sessions }: IdentitySync): void {
  const isActive = enabled && hasAuthoritativeGlobalSessions
  const listedBefore = useRef(sessions)
  useEffect(() => {
    if (!isActive) return
    const before = listedBefore.current
    listedBefore.current = sessions
    const { currentSessionId, currentSessionDirectory } = useSessionUiStore.getState()
    const session = sessions.find(({ id }) => id === currentSessionId)
    const directory = session && resolveSessionDirectory(session)
    if (directory && directory !== currentSessionDirectory) setSessionDirectory(session.id, directory)
    if (!session && currentSessionId && before.some(({ id }) => id === currentSessionId)) void lookUpUnlistedSession(currentSessionId)
  }, [isActive, sessions])
}
