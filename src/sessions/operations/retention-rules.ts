import type { SessionRecord } from '../../runtime/opencode/records'
import { readMorvalenMetadata } from '../../sync/morvalen-metadata'
import { isArchived } from '../lists/session-lists'
import { sessionActivityTime } from '../../sync/session-records'

export type RetentionAction = 'archive' | 'delete'

export type RetentionFacts = {
  currentSessionId: string | null
  cutoffDays: number
  onlyArchived?: boolean
  /** Sessions at work. */
  activeSessionIds: ReadonlySet<string>
  isKept?(session: SessionRecord): boolean
  now?: number
}

type Selection = RetentionFacts & { sessions: readonly SessionRecord[]; action: RetentionAction }

/** This many of the newest sessions always stay, however old they are. */
export const keepRecentCount = 5
const day = 24 * 60 * 60 * 1000

/** An archived session grows old from the day it was archived. */
function retentionTime(session: SessionRecord): number {
  return session.time.archived ?? sessionActivityTime(session)
}

/** The session must stay, whatever becomes of others. */
export function isRetained(session: SessionRecord, facts: RetentionFacts): boolean {
  const { currentSessionId, cutoffDays, onlyArchived = false, activeSessionIds, isKept, now = Date.now() } = facts
  return (
    isArchived(session) !== onlyArchived ||
    Boolean(readMorvalenMetadata(session).btwSessionID) ||
    session.id === currentSessionId ||
    activeSessionIds.has(session.id) ||
    retentionTime(session) >= now - cutoffDays * day ||
    Boolean(isKept?.(session))
  )
}

/** The sessions that a pass would touch, in the order in which it must. */
export function selectRetentionCandidates({ sessions, action, ...facts }: Selection): string[] {
  const { cutoffDays, onlyArchived = false } = facts
  if (!Number.isFinite(cutoffDays) || cutoffDays < 1) return []
  const pool = sessions
    .filter((session) => isArchived(session) === onlyArchived)
    .sort((one, other) => retentionTime(other) - retentionTime(one))
  const recent = new Set(pool.slice(0, keepRecentCount))
  const retained = new Set(sessions.filter((session) => recent.has(session) || isRetained(session, facts)).map(({ id }) => id))
  const isDeletion = action === 'delete' || onlyArchived
  if (isDeletion) retainAncestors(retained, sessions)
  const candidates = pool.filter(({ id }) => !retained.has(id))
  return isDeletion ? childrenFirst(candidates) : candidates.map(({ id }) => id)
}

/** A session that is deleted takes its children along. */
function retainAncestors(retained: Set<string>, sessions: readonly SessionRecord[]): void {
  const parents = new Map(sessions.map(({ id, parentID }) => [id, parentID]))
  // Grows while it is walked.
  for (const id of retained) {
    const parent = parents.get(id)
    if (parent) retained.add(parent)
  }
}

function childrenFirst(candidates: readonly SessionRecord[]): string[] {
  const parents = new Map(candidates.map(({ id, parentID }) => [id, parentID]))
  const openChildren = new Map<string, number>()
  for (const parent of parents.values()) if (parent) openChildren.set(parent, (openChildren.get(parent) ?? 0) + 1)
  const ordered = candidates.flatMap(({ id }) => (openChildren.has(id) ? [] : id))
  // Grows while it is walked: a parent follows its last child.
  for (const id of ordered) {
    const parent = parents.get(id)
    if (!parent || !parents.has(parent)) continue
    const left = openChildren.get(parent)! - 1
    openChildren.set(parent, left)
    if (left === 0) ordered.push(parent)
  }
  return ordered
}
