import { opencodeClient } from '../../runtime/opencode/client'
import type { SessionStatus } from '../../runtime/opencode/records'
import type { ChildStore, ChildStoreState } from '../directories/child-store'
import { sortedSearch } from '../messages/message-order'
import { fetchWhileWatchingStatuses } from '../reconciled-fetch'
import { isSameContent, withoutKeys } from '../same-content'
import { applyAuthoritativeSessionStatuses } from './session-status-store'

export type SessionStatuses = Record<string, SessionStatus>

/**
 * "authoritative": a session that the answer does not name is idle. "monotonic": the answer only tells who is at work,
 * since a run that has just begun may be missing.
 */
export type StatusMode = 'authoritative' | 'monotonic'

/** Answers whether anything changed. */
function applyFetchedSessionStatuses(
  store: ChildStore,
  fetched: SessionStatuses,
  sessionIDs: readonly string[],
  mode: StatusMode,
): boolean {
  const state = store.getState()
  const statuses = { ...state.session_status }
  let changed = false
  for (const id of sessionIDs) {
    const held = statuses[id]
    const status = fetched[id]
    const next = status && status.type !== 'idle' ? status : mode === 'authoritative' ? ({ type: 'idle' } as const) : held
    // A retry says more than the plain fact that the session is at work.
    if (!next || isSameContent(held, next) || (held?.type === 'retry' && next.type === 'busy')) continue
    statuses[id] = next
    changed = true
  }
  const marks = state.sessionStatusInvalidated
  const remaining = marks && mode === 'authoritative' ? withoutKeys(marks, sessionIDs) : marks
  if (!changed && remaining === marks) return false
  store.setState({ ...(changed && { session_status: statuses }), ...(remaining !== marks && { sessionStatusInvalidated: remaining }) })
  return true
}

/** Reads which sessions are at work. Null when that can't be told or nobody wants to know any more. */
export async function refreshSessionStatuses(
  directory: string,
  store: ChildStore,
  sessionIDs: readonly string[],
  mode: StatusMode,
  isStale: () => boolean = () => false,
): Promise<SessionStatuses | null> {
  const marksBefore = store.getState().sessionStatusInvalidated
  const { answer, told } = await fetchWhileWatchingStatuses(store, () => opencodeClient.getActiveSessionStatuses(directory))
  if (!answer || isStale()) return null
  const { sessionStatusInvalidated: marks, session_status: held } = store.getState()
  const fetched: SessionStatuses = { ...answer }
  for (const id of told) fetched[id] = held[id] ?? { type: 'idle' }
  // What was archived while the answer was on its way stays as the event left it.
  const counting = marks === marksBefore ? sessionIDs : sessionIDs.filter((id) => !marks?.[id])
  applyFetchedSessionStatuses(store, fetched, counting, mode)
  if (mode === 'authoritative') {
    store.setState({ sessionStatusReady: true })
    const { session } = store.getState()
    applyAuthoritativeSessionStatuses(
      directory,
      statusesOfSessions(store.getState(), fetched),
      session.map(({ id }) => id),
    )
  }
  return fetched
}

/** OpenCode names the sessions at work in all folders: only the folder's own count here. */
function statusesOfSessions({ session }: Pick<ChildStoreState, 'session'>, statuses: SessionStatuses): SessionStatuses {
  return Object.fromEntries(Object.entries(statuses).filter(([id]) => sortedSearch(session, id).found))
}

/** At work here, idle there. */
export function isStatusOutdated(held: SessionStatus | undefined, fetched: SessionStatus | undefined): boolean {
  return held !== undefined && held.type !== 'idle' && (fetched === undefined || fetched.type === 'idle')
}
