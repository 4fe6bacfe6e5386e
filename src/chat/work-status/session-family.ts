import { useShallow } from 'zustand/react/shallow'
import { groupBy } from '../../lib/collections'
import type { SessionRecord } from '../../runtime/opencode/records'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'

/** The session, its subagents, theirs, and so on. Empty for a session that is in no list. */
export function listFamily(sessions: ReadonlyMap<string, SessionRecord>, sessionId: string): SessionRecord[] {
  const children = groupBy([...sessions.values()].filter(({ parentID }) => parentID), ({ parentID }) => parentID)
  const family = new Set([sessions.get(sessionId)].filter((session) => session !== undefined))
  // Grows while it is walked.
  for (const { id } of family) for (const child of children.get(id) ?? []) family.add(child)
  return [...family]
}

/** What OpenCode counted for these sessions, in US dollars. */
export function sumCost(sessions: readonly SessionRecord[]): number {
  return sessions.reduce((sum, { cost }) => sum + cost, 0)
}

export function useSessionFamily(sessionId: string): readonly SessionRecord[] {
  return useGlobalSessions(useShallow(({ entityById }) => listFamily(entityById, sessionId)))
}

/** Until all sessions are listed some of the family may be missing, and its cost would come out too low. */
export function useIsFamilyComplete(): boolean {
  return useGlobalSessions(({ hasLoaded }) => hasLoaded)
}
