import { groupBy } from '../../lib/collections'
import { isPathWithin } from '../../lib/paths'
import type { SessionRecord } from '../../runtime/opencode/records'
import { getGlobalSessionIndex } from '../../sync/global-session-index'
import { resolveSessionDirectory } from '../../sync/session-records'
import { useGlobalSessions } from './global-sessions'
import { isArchived } from './session-lists'

/** Every session that this window knows, in the order of the global list; the folders' own records are newer. */
export function listKnownSessions(): SessionRecord[] {
  const { entityById } = useGlobalSessions.getState()
  const live = getGlobalSessionIndex().sessions
  const unlisted = [...live.values()].filter(({ id }) => !entityById.has(id))
  return [...[...entityById.values()].map((session) => live.get(session.id) ?? session), ...unlisted]
}

/** The sessions that work in a folder or below it, with all that worked for them, wherever that was. None of the archive. */
export function listSessionsIn(folder: string): SessionRecord[] {
  const sessions = listKnownSessions().filter((session) => !isArchived(session))
  const family = new Set(sessions.filter((session) => isPathWithin(resolveSessionDirectory(session), folder)).map(({ id }) => id))
  const childrenByParent = groupBy(sessions, ({ parentID }) => parentID ?? '')
  // Grows while it is walked.
  for (const id of family) for (const child of childrenByParent.get(id) ?? []) family.add(child.id)
  return sessions.filter(({ id }) => family.has(id))
}
