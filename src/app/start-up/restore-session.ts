import { useEffect } from 'react'
import { useConfigStore } from '../../config/config-store'
import { getRuntimeKey } from '../../runtime/endpoint'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { setCurrentSession } from '../../sessions/current-session'
import { confirmRestoredSession, restoreLastActiveSession, type RestoreOutcome } from '../../sessions/operations/restore-session'
import { readPersistedSession, readRuntimeMemory, writePersistedSession } from '../../sessions/session-memory'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { readDeepLink } from '../routing/deep-link'

// The window comes back to the session that was last on screen: it shows before the server has said a word, and is then
// checked against the server's list.

type Check = { ask(): Promise<RestoreOutcome>; state: 'open' | 'running' | 'done' }

let current: Check = { ask: restoreLastActiveSession, state: 'open' }

function checkLater(sessionId: string): void {
  const runtimeKey = getRuntimeKey()
  current = { ask: () => confirmRestoredSession({ runtimeKey, sessionId }), state: 'open' }
}

/** Call it once, before anything is drawn. */
export function showLastSession(): void {
  if (useSessionUiStore.getState().currentSessionId !== null) return
  // A session that the address names goes first. Where it works is found out when the link is opened.
  const linked = readDeepLink(location.search)?.sessionId
  if (linked) return setCurrentSession(linked)
  const remembered = readPersistedSession()
  // What another window opens from now on is not this one's.
  if (!remembered) return writePersistedSession(null)
  const { sessionId, directory } = remembered
  setCurrentSession(sessionId, directory)
  checkLater(sessionId)
}

registerRuntimeReset('restored', ({ runtimeKey }) => {
  const { currentSessionId } = useSessionUiStore.getState()
  // What this page has shown there itself was found in the list before.
  if (currentSessionId && readRuntimeMemory(runtimeKey)?.sessionId !== currentSessionId) checkLater(currentSessionId)
})

export function useRestoredSessionCheck(): void {
  const isInitialized = useConfigStore((config) => config.isInitialized)
  useEffect(() => void checkRestoredSession(), [isInitialized])
}

async function checkRestoredSession(): Promise<void> {
  const check = current
  if (check.state !== 'open') return
  check.state = 'running'
  const { isInitialized: couldAnswer } = useConfigStore.getState()
  const outcome = await check.ask()
  check.state = outcome === 'failed' && !couldAnswer ? 'open' : 'done'
  if (check.state === 'open' && useConfigStore.getState().isInitialized) void checkRestoredSession()
}
