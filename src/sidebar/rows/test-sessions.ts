/*
 * Builds session records with fixed values and puts them into the global session store as lists
 * that are ready.
 */
import type { SessionRecord } from '../../runtime/opencode/records'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { splitSessions } from '../../sessions/lists/session-lists'

// For tests only.

export function sessionRecord(id: string, { parentID, archived }: { parentID?: string; archived?: number } = {}): SessionRecord {
  const tokens = { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } }
  // Spreading undefined or 0 adds nothing, so only an archived record has the key: 5 gives {
  // created: 1, updated: 1, archived: 5 }.
  const time = { created: 1, updated: 1, ...(archived && { archived }) }
  return { id, parentID, title: id, directory: '/harbor', projectID: 'harbor', cost: 0, tokens, time }
}

export function knowSessions(...sessions: SessionRecord[]): void {
  useGlobalSessions.getState().setSessionLists(splitSessions(sessions), 'ready')
}
