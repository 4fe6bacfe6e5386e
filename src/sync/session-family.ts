import type { SessionRecord } from '../runtime/opencode/records'
import { getGlobalSessionIndex } from './global-session-index'
import { neighbour } from './neighbours'

/** The session's record, if any list of this window has one. */
export function findSession(sessionId: string): SessionRecord | undefined {
  return getGlobalSessionIndex().sessions.get(sessionId) ?? neighbour('sessionIndex')?.find(sessionId)
}

/** The session, those that work for it, those that work for these, and so on: parents before their children. */
export function listFamilyIds(sessions: readonly Pick<SessionRecord, 'id' | 'parentID'>[], sessionId: string): string[] {
  const family = new Set([sessionId])
  // Grows while it is walked.
  for (const parent of family) for (const { id, parentID } of sessions) if (parentID === parent) family.add(id)
  return [...family]
}

/** The sessions that this one works for: its parent, the parent of that, and so on. */
export function listAncestors(sessionId: string): Set<string> {
  const ancestors = new Set<string>()
  let parentID = findSession(sessionId)?.parentID
  while (parentID && parentID !== sessionId && !ancestors.has(parentID)) {
    ancestors.add(parentID)
    parentID = findSession(parentID)?.parentID
  }
  return ancestors
}
