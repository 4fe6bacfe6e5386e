/*
 * Joins the active sessions with their statuses as both stores stand at the moment of the call; it
 * does not subscribe, so callers must ask again for fresh results.
 */
import type { SessionRecord } from '../../runtime/opencode/records'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { useGlobalSessions } from './global-sessions'

/** What the end of the server would break off. */
export function listSessionsAtWork(): readonly SessionRecord[] {
  const { statusById } = useSessionStatusStore.getState()
  // A session without a status entry counts as idle and is left out.
  return useGlobalSessions.getState().activeSessions.filter(({ id }) => (statusById.get(id)?.status.type ?? 'idle') !== 'idle')
}
