import { normalizeCandidatePath } from '../../lib/paths'
import type { SessionRecord } from '../../runtime/opencode/records'
import { captureRuntime } from '../../runtime/runtime-guard'
import { setCurrentSession } from '../current-session'
import { useGlobalSessions } from '../lists/global-sessions'
import { loadSessions } from '../lists/load-sessions'
import { forgetPersistedSession, readPersistedSession, writePersistedSession } from '../session-memory'
import { resolveSessionDirectory } from '../../sync/session-records'
import { useSessionUiStore } from '../session-ui-store'

/** "none": there is nothing to restore, or no longer. "failed": nobody knows yet; it may be tried again. */
export type RestoreOutcome = 'none' | 'failed' | 'restored'

/** Opens the session that was last on screen at this server, unless one is open. `refresh`: reads the sessions again first. */
export async function restoreLastActiveSession({ refresh = false } = {}): Promise<RestoreOutcome> {
  const remembered = useSessionUiStore.getState().currentSessionId ? null : readPersistedSession()
  if (!remembered) return 'none'
  const runtime = captureRuntime()
  const sessions = await listActiveSessions(refresh)
  if (!runtime.isCurrent()) return 'none'
  if (!sessions) return 'failed'
  const isStillRemembered = readPersistedSession()?.sessionId === remembered.sessionId
  const session = sessions.find(({ id }) => id === remembered.sessionId)
  if (!session && isStillRemembered) writePersistedSession(null)
  if (!session || !isStillRemembered || useSessionUiStore.getState().currentSessionId) return 'none'
  setCurrentSession(session.id, resolveSessionDirectory(session) ?? remembered.directory)
  return 'restored'
}

type ShownSession = { runtimeKey: string; sessionId: string }

/** Checks a session that was shown before the sessions of its server were known. */
export async function confirmRestoredSession({ runtimeKey, sessionId }: ShownSession): Promise<RestoreOutcome> {
  const isCurrentRuntime = () => captureRuntime().runtimeKey === runtimeKey
  const sessions = isCurrentRuntime() ? await listActiveSessions(false) : []
  if (!isCurrentRuntime()) return 'none'
  if (!sessions) return 'failed'
  const session = sessions.find(({ id }) => id === sessionId)
  const { currentSessionId, currentSessionDirectory } = useSessionUiStore.getState()
  const isShown = currentSessionId === sessionId
  if (session) {
    const directory = resolveSessionDirectory(session)
    if (isShown && directory !== normalizeCandidatePath(currentSessionDirectory)) setCurrentSession(sessionId, directory)
    return 'restored'
  }
  forgetPersistedSession(sessionId)
  if (isShown) setCurrentSession(null)
  return 'none'
}

/** Null when the server could not list them all. */
async function listActiveSessions(refresh: boolean): Promise<readonly SessionRecord[] | null> {
  if (refresh || useGlobalSessions.getState().status !== 'ready') await loadSessions()
  const { status, activeSessions } = useGlobalSessions.getState()
  return status === 'ready' ? activeSessions : null
}
