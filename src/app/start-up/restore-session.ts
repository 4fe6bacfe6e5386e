import { useEffect } from 'react'
import { useConfigStore } from '../../config/config-store'
import { getRuntimeKey } from '../../runtime/endpoint'
import { setCurrentSession } from '../../sessions/current-session'
import { confirmRestoredSession, restoreLastActiveSession, type RestoreOutcome } from '../../sessions/operations/restore-session'
import { readPersistedSession } from '../../sessions/session-memory'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { readDeepLink } from '../routing/deep-link'

// The window comes back to the session that was last on screen: it shows before the server has said a word, and is then
// checked against the server's list.

let check: () => Promise<RestoreOutcome> = restoreLastActiveSession
let state: 'open' | 'running' | 'done' = 'open'

/** Call it once, before anything is drawn. */
export function showLastSession(): void {
  if (useSessionUiStore.getState().currentSessionId !== null) return
  // A session that the address names goes first. Where it works is found out when the link is opened.
  const linked = readDeepLink(location.search)?.sessionId
  if (linked) return setCurrentSession(linked)
  const remembered = readPersistedSession()
  if (!remembered) return
  const { sessionId, directory } = remembered
  const runtimeKey = getRuntimeKey()
  setCurrentSession(sessionId, directory)
  check = () => confirmRestoredSession({ runtimeKey, sessionId })
}

export function useRestoredSessionCheck(): void {
  const isInitialized = useConfigStore((config) => config.isInitialized)
  useEffect(() => void checkRestoredSession(), [isInitialized])
}

async function checkRestoredSession(): Promise<void> {
  if (state !== 'open') return
  state = 'running'
  const { isInitialized: couldAnswer } = useConfigStore.getState()
  const outcome = await check()
  state = outcome === 'failed' && !couldAnswer ? 'open' : 'done'
  if (state === 'open' && useConfigStore.getState().isInitialized) void checkRestoredSession()
}
