import type { SessionRecord } from '../../runtime/opencode/records'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { resolveSessionDirectory } from '../../sync/session-records'

/**
 * The sessions that worked for these, parents before their children. A row's own tree won't do for what goes with a session:
 * a search prunes it, and some lists show none.
 */
export function listDescendants(sessionIds: readonly string[], { includeArchived = false } = {}): SessionRecord[] {
  const { activeSessions, archivedSessions } = useGlobalSessions.getState()
  const childrenByParent = new Map<string, SessionRecord[]>()
  for (const session of [...activeSessions, ...archivedSessions]) {
    if (session.parentID) childrenByParent.set(session.parentID, [...(childrenByParent.get(session.parentID) ?? []), session])
  }
  const family = new Set(sessionIds)
  const found: SessionRecord[] = []
  // Grows while it is walked.
  for (const parentId of family) {
    for (const child of childrenByParent.get(parentId) ?? []) {
      if (family.has(child.id)) continue
      family.add(child.id)
      if (includeArchived || child.time.archived === undefined) found.push(child)
    }
  }
  return found
}

/** What worked for the session goes along. A subagent that was sent to work somewhere else stays there. */
export function listCompanions(root: SessionRecord): SessionRecord[] {
  const sourceDirectory = resolveSessionDirectory(root)
  return listDescendants([root.id]).filter((session) => resolveSessionDirectory(session) === sourceDirectory)
}

/** Whoever is in the middle of a task would leave behind what it has written. */
export function isMovingTreeAtWork(root: SessionRecord, { activeSessionIds } = useSessionStatusStore.getState()): boolean {
  if (activeSessionIds.size === 0) return false
  return [root, ...listCompanions(root)].some(({ id }) => activeSessionIds.has(id))
}

/** Without those that worked for others of them: people count the rows that they see. */
export function withoutSubSessions(sessionIds: readonly string[]): string[] {
  const { entityById } = useGlobalSessions.getState()
  const ids = new Set(sessionIds)
  return sessionIds.filter((id) => !ids.has(entityById.get(id)?.parentID ?? ''))
}
