import { useEffect } from 'react'
import type { SessionRecord } from '../runtime/opencode/records'
import { setSessionDirectory } from './current-session'
import { resolveSessionDirectory } from './session-records'
import { useSessionUiStore } from './session-ui-store'

type IdentitySync = {
  enabled?: boolean
  /** The list is the server's whole one, not what this browser remembers. */
  hasAuthoritativeGlobalSessions: boolean
  sessions: readonly SessionRecord[]
}

/** Another device may have moved the session on screen while this window heard nothing: it follows as soon as a list says so. */
export function useGlobalSessionIdentitySync({ enabled = true, hasAuthoritativeGlobalSessions, sessions }: IdentitySync): void {
  const isActive = enabled && hasAuthoritativeGlobalSessions
  useEffect(() => {
    if (!isActive) return
    const { currentSessionId, currentSessionDirectory } = useSessionUiStore.getState()
    const session = sessions.find(({ id }) => id === currentSessionId)
    const directory = session && resolveSessionDirectory(session)
    if (directory && directory !== currentSessionDirectory) setSessionDirectory(session.id, directory)
  }, [isActive, sessions])
}
