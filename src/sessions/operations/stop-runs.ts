import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { usePendingRequestsStore } from '../../sync/requests/pending-requests-store'
import { useGlobalSessions } from '../lists/global-sessions'
import { readMorvalenMetadata } from '../../sync/morvalen-metadata'
import { abortSessionRun } from '../sending/abort-session-run'

/**
 * Of these sessions and their side conversations, those that an agent works for right now. One that waits for the user stands
 * still: its question can wait on.
 */
export function listRunsToStop(sessionIds: readonly string[]): string[] {
  const { activeSessionIds } = useSessionStatusStore.getState()
  const { entityById } = useGlobalSessions.getState()
  const sideIds = sessionIds.flatMap((id) => readMorvalenMetadata(entityById.get(id)).btwSessionID ?? [])
  return [...new Set([...sessionIds, ...sideIds])].filter((id) => activeSessionIds.has(id) && !waitsForUser(id))
}

/** Sessions that go out of sight must not go on changing files. */
export function stopRuns(sessionIds: readonly string[]): void {
  for (const id of listRunsToStop(sessionIds)) abortSessionRun(id)
}

/** What its sub-sessions ask holds up the session, too. */
export function waitsForUser(sessionId: string): boolean {
  const { bySession } = usePendingRequestsStore.getState()
  if (bySession.size === 0) return false
  const { activeChildrenByParentId } = useGlobalSessions.getState().structure
  const family = new Set([sessionId])
  // Grows while it is walked.
  for (const id of family) for (const child of activeChildrenByParentId.get(id) ?? []) family.add(child)
  return [...family].some((id) => bySession.has(id))
}
