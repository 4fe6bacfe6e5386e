import type { SessionRecord } from '../../runtime/opencode/records'
import type { ChildStore, ChildStoreState } from '../../sync/directories/child-store'
import { getChildStoreRegistry } from '../../sync/directories/child-store-registry'
import { markSessionRevision } from '../../sync/events/event-reducer'
import { sortedSearch } from '../../sync/messages/message-order'
import { withoutKeys } from '../../sync/same-content'

// The session lists of the folders' stores, changed by operations of this window. Every change counts as newer than a
// listing that is under way.

/** The store of a folder, made when there is none. Null without a folder and while no sync provider is mounted. */
export function openChildStore(directory: string | null | undefined): ChildStore | null {
  return directory ? (getChildStoreRegistry()?.ensureChild(directory, { bootstrap: false }) ?? null) : null
}

/** Every folder's store, the preferred folder's first. */
export function listChildStores(preferred?: string | null): [directory: string, store: ChildStore][] {
  const registry = getChildStoreRegistry()
  if (!registry) return []
  const first = preferred ? registry.getChild(preferred) : undefined
  const stores = [...registry.children]
  return first ? [...stores.filter(([, store]) => store === first), ...stores.filter(([, store]) => store !== first)] : stores
}

export function findSessionRecord({ session }: Pick<ChildStoreState, 'session'>, sessionId: string): SessionRecord | undefined {
  const { found, index } = sortedSearch(session, sessionId)
  return found ? session[index] : undefined
}

/** A copy of the state whose session list and revisions may be changed in place. */
export function copySessionFields(state: ChildStoreState): ChildStoreState {
  return {
    ...state,
    session: [...state.session],
    sessionEventRevision: { ...state.sessionEventRevision },
    sessionDeletedRevision: { ...state.sessionDeletedRevision },
  }
}

/**
 * Puts the record into the list, or in the place of the held one. An archived session does not come back by a change of its
 * record. Changes the state: see `copySessionFields`.
 */
export function putSessionRecord(state: ChildStoreState, session: SessionRecord): void {
  const { found, index } = sortedSearch(state.session, session.id)
  if (!found && session.time.archived !== undefined) return
  state.session.splice(index, found ? 1 : 0, session)
  if (!found && !session.parentID) state.sessionTotal += 1
  markSessionRevision(state, session.id, false)
}

export function writeSessionRecord(store: ChildStore | null, session: SessionRecord): void {
  store?.setState((state) => {
    const next = copySessionFields(state)
    putSessionRecord(next, session)
    return next
  })
}

/**
 * Notes the record that the store holds now. The answered function takes what OpenCode then answers, and prefers what
 * events have brought meanwhile.
 */
export function watchSessionRecord(store: ChildStore | null, sessionId: string): (read: SessionRecord) => SessionRecord {
  const held = () => store && findSessionRecord(store.getState(), sessionId)
  const before = held()
  return (read) => {
    const now = held()
    return now && now !== before ? now : read
  }
}

type RemoveOptions = {
  preferred?: string | null
  /** The sessions were archived: their statuses no longer count. */
  invalidateStatus?: boolean
}

/** Takes sessions out of every list. Answers the folders that had one of them. */
export function removeSessionsFromChildStores(
  sessionIds: Iterable<string>,
  { preferred, invalidateStatus = false }: RemoveOptions = {},
): { directory: string }[] {
  const ids = new Set(sessionIds)
  return listChildStores(preferred).flatMap(([directory, store]) => {
    const removed = store.getState().session.filter(({ id }) => ids.has(id))
    if (removed.length === 0) return []
    store.setState((state) => {
      const next = copySessionFields(state)
      next.session = next.session.filter(({ id }) => !ids.has(id))
      for (const { id } of removed) markSessionRevision(next, id, true)
      if (!invalidateStatus) return next
      // The event of a deletion lowers the total by itself; that of an archived session finds nothing to do any more.
      next.sessionTotal = Math.max(0, next.sessionTotal - removed.filter(({ parentID }) => !parentID).length)
      next.session_status = withoutKeys(next.session_status, ids)
      next.sessionStatusInvalidated = { ...next.sessionStatusInvalidated }
      for (const { id } of removed) next.sessionStatusInvalidated[id] = true
      return next
    })
    return [{ directory }]
  })
}

/** The first folder whose store knows the session in any way. */
export function findSessionChildStoreDirectory(sessionId: string): string | null {
  for (const [directory, store] of listChildStores()) {
    const state = store.getState()
    const maps = [state.message, state.session_status, state.permission, state.form]
    if (findSessionRecord(state, sessionId) || maps.some((map) => sessionId in map)) return directory
  }
  return null
}
