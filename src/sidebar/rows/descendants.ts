import type { SessionRecord } from '../../runtime/opencode/records'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'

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

/** Without those that worked for others of them: people count the rows that they see. */
export function withoutSubSessions(sessionIds: readonly string[]): string[] {
  const { entityById } = useGlobalSessions.getState()
  const ids = new Set(sessionIds)
  return sessionIds.filter((id) => !ids.has(entityById.get(id)?.parentID ?? ''))
}
