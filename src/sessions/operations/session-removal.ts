import type { SessionRecord } from '../../runtime/opencode/records'
import { forgetDeletedSession } from '../../sync/forget-session'
import { getMessageLoader } from '../../sync/messages/message-loader'
import { withoutKeys } from '../../sync/same-content'
import { findSessionRecord, listChildStores, removeSessionsFromChildStores } from '../lists/child-store-sessions'
import { useGlobalSessions } from '../lists/global-sessions'
import { closeIfCurrent, leaveDeletedSession } from './leave-session'
import { stopRuns } from './stop-runs'

// What happens in this window when the server has deleted or archived sessions.

/** The record as lists hold it, that of the folder's store before that of the global list. */
export function findKnownSession(sessionId: string): SessionRecord | undefined {
  for (const [, store] of listChildStores()) {
    const record = findSessionRecord(store.getState(), sessionId)
    if (record) return record
  }
  return useGlobalSessions.getState().entityById.get(sessionId)
}

export function finishSessionDeletion(sessionId: string, directory: string | null, runtimeKey: string): void {
  const removed = removeSessionsFromChildStores([sessionId], { preferred: directory })
  for (const [, store] of listChildStores()) {
    const { sessionStatusInvalidated: marks } = store.getState()
    if (marks?.[sessionId]) store.setState({ sessionStatusInvalidated: withoutKeys(marks, [sessionId]) })
  }
  dropHistory(sessionId, removed, directory)
  useGlobalSessions.getState().removeSessions([sessionId])
  // While it is still on screen: what was being written there may go on in a new one.
  if (directory) forgetDeletedSession({ runtimeKey, directory, sessionId })
  leaveDeletedSession(sessionId)
}

/**
 * Moves sessions from the folders' lists to the archive. `waitingIds`: those that waited for the user before. The server's notice may
 * have taken their questions away by now.
 */
export function applyArchivedSessions(archived: readonly { id: string; archivedAt: number }[], waitingIds: readonly string[] = []): void {
  // On a slow way this comes so late that their queues have gone on since their runs were stopped.
  stopRuns(archived.flatMap(({ id }) => (waitingIds.includes(id) ? [] : id)))
  const records = archived.flatMap(({ id, archivedAt }) => {
    const session = findKnownSession(id)
    return session ? { ...session, time: { ...session.time, archived: archivedAt } } : []
  })
  for (const { id } of archived) {
    const directory = findKnownSession(id)?.directory ?? null
    const removed = removeSessionsFromChildStores([id], { preferred: directory, invalidateStatus: true })
    dropHistory(id, removed, directory)
  }
  useGlobalSessions.getState().upsertSessions(records)
  for (const { id } of archived) closeIfCurrent(id)
}

function dropHistory(sessionId: string, removed: readonly { directory: string }[], own: string | null): void {
  const directories = new Set([...removed.map(({ directory }) => directory), ...(own ? [own] : [])])
  for (const directory of directories) getMessageLoader()?.evictSessionHistory({ directory, sessionID: sessionId })
}
