import { useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { groupBy } from '../../lib/collections'
import type { SessionRecord } from '../../runtime/opencode/records'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { useLiveSessions } from '../../sync/sync-hooks'

type Sessions = ReadonlyMap<string, SessionRecord>

/** Several views ask with every change of any session. */
const childrenIn = new WeakMap<Sessions, ReadonlyMap<string | undefined, readonly SessionRecord[]>>()

function groupChildren(sessions: Sessions) {
  const children =
    childrenIn.get(sessions) ??
    groupBy(
      [...sessions.values()].filter(({ parentID }) => parentID),
      ({ parentID }) => parentID,
    )
  childrenIn.set(sessions, children)
  return children
}

/** The session, its subagents, theirs, and so on. Empty for a session that is in no list. */
export function listFamily(sessions: Sessions, sessionId: string): SessionRecord[] {
  const children = groupChildren(sessions)
  const family = new Set([sessions.get(sessionId)].filter((session) => session !== undefined))
  // Grows while it is walked.
  for (const { id } of family) for (const child of children.get(id) ?? []) family.add(child)
  return [...family]
}

/** What OpenCode counted for these sessions, in US dollars. */
export function sumCost(sessions: readonly SessionRecord[]): number {
  return sessions.reduce((sum, { cost }) => sum + cost, 0)
}

/** The list of all sessions hears what a run has cost when it ends, the folders' own copies with every step. */
export function withLatestCosts(family: readonly SessionRecord[], live: readonly SessionRecord[]): readonly SessionRecord[] {
  const costs = new Map(family.map(({ id, cost }) => [id, cost]))
  const news = live.filter(({ id, cost }) => cost > (costs.get(id) ?? Infinity))
  if (news.length === 0) return family
  for (const { id, cost } of news) costs.set(id, cost)
  return family.map((session) => ({ ...session, cost: costs.get(session.id)! }))
}

export function useSessionFamily(sessionId: string): readonly SessionRecord[] {
  const family = useGlobalSessions(useShallow(({ entityById }) => listFamily(entityById, sessionId)))
  const live = useLiveSessions(family)
  return useMemo(() => withLatestCosts(family, live), [family, live])
}

/** Until all sessions are listed some of the family may be missing, and its cost would come out too low. */
export function useIsFamilyComplete(): boolean {
  return useGlobalSessions(({ hasLoaded }) => hasLoaded)
}
