import { opencodeClient } from '../runtime/opencode/client'
import { queueConfigRequest } from '../runtime/opencode/request-limiter'
import type { SessionRecord } from '../runtime/opencode/records'
import type { ChildStore } from './directories/child-store'
import type { ChildStoreRegistry } from './directories/child-store-registry'
import { enqueueMaterialization } from './messages/materialization'
import { getMessageLoader } from './messages/message-loader'
import { compareIds, sortedSearch } from './messages/message-order'
import { neighbour } from './neighbours'
import { resyncPendingRequests } from './requests/pending-requests-store'
import { fetchSessionsReconciled } from './reconciled-fetch'
import { retryTransient } from './retry'
import { keepIfSame } from './same-content'
import { stripRevertSnapshot } from './directories/session-pages'
import { collectProtectedSessionIds } from './messages/session-protection'
import { directoriesBeingChecked } from './activity/completion-check'
import { isStatusOutdated, refreshSessionStatuses } from './activity/session-statuses'
import { settleSessionFromOutcome } from './activity/settle-session'

// Repairs what events can't: after an outage, and from time to time while the agent works.

const tailSize = 30

type Folder = { directory: string; store: ChildStore; isStale(): boolean }

const recovering = new Set<string>()

/** Sessions of the folder that are at work or on screen. */
function sessionsInUse({ directory, store }: Folder): string[] {
  return collectProtectedSessionIds(store.getState(), { directory, viewedSession: neighbour('currentSession')?.() ?? null })
}

/** Reads the sessions in use again. At most once at a time for a folder. */
export async function recoverDirectory(folder: Folder): Promise<void> {
  const { directory, store, isStale } = folder
  const sessionIDs = sessionsInUse(folder)
  if (sessionIDs.length === 0 || recovering.has(directory) || isStale()) return
  recovering.add(directory)
  try {
    await refreshSessionStatuses(directory, store, sessionIDs, 'authoritative', isStale)
    await Promise.all(sessionIDs.map((sessionID) => recoverSession(folder, sessionID)))
    if (!isStale()) await resyncPendingRequests(directory, store, sessionIDs)
  } finally {
    recovering.delete(directory)
  }
}

async function recoverSession(folder: Folder, sessionID: string): Promise<void> {
  const { directory, store, isStale } = folder
  await Promise.all([readSession(folder, sessionID).catch(() => {}), getMessageLoader()?.refreshTail({ directory, sessionID }, tailSize)])
  if (!isStale()) settleSessionFromOutcome(store, sessionID)
}

/** Reads the session's record into the folder's list. */
export async function readSession({ directory, store, isStale }: Folder, sessionID: string): Promise<void> {
  const read = () => fetchSessionsReconciled(store, async () => [await opencodeClient.getSession(sessionID, directory)])
  const [session] = await retryTransient(read)
  if (session && !isStale() && session.time.archived === undefined) putSession(store, stripRevertSnapshot(session))
}

/** Inserts the record, or puts it in the place of the held one. */
function putSession(store: ChildStore, session: SessionRecord): void {
  store.setState((state) => {
    const { found, index } = sortedSearch(state.session, session.id)
    const next = keepIfSame(state.session[index], session)
    if (next === state.session[index]) return state
    const isNewRoot = !found && !session.parentID
    return {
      session: state.session.toSpliced(index, found ? 1 : 0, next),
      ...(isNewRoot && { sessionTotal: state.sessionTotal + 1 }),
    }
  })
}

/** Compares the statuses of working sessions with the server's: a run may have ended unheard. */
export async function checkActiveSessions(folder: Folder, active: readonly string[]): Promise<void> {
  const { directory, store, isStale } = folder
  if (directoriesBeingChecked.has(directory)) return
  directoriesBeingChecked.add(directory)
  const before = store.getState().session_status
  const read = () => refreshSessionStatuses(directory, store, active, 'monotonic', isStale)
  try {
    const fetched = await queueConfigRequest(read, 'active-session')
    if (fetched && active.some((id) => isStatusOutdated(before[id], fetched[id]))) await recoverDirectory(folder)
  } catch {
    // The next check comes soon.
  } finally {
    directoriesBeingChecked.delete(directory)
  }
}

/** Finds sessions that the agent made below working ones and that the store has not heard of. */
export async function discoverChildSessions(folder: Folder, active: readonly string[], registry: ChildStoreRegistry): Promise<void> {
  const { directory, store, isStale } = folder
  for (const parentID of active) {
    const page = await opencodeClient.listSessionsPage({ directory, parentID }).catch(() => null)
    if (!page || isStale()) return
    const { session: held } = store.getState()
    const found = page.sessions.filter(({ id, time }) => {
      const isArchived = (neighbour('sessionIndex')?.find(id)?.time ?? time).archived !== undefined
      return time.archived === undefined && !isArchived && !sortedSearch(held, id).found
    })
    if (found.length === 0) continue
    store.setState(({ session }) => ({ session: [...session, ...found].sort((one, other) => compareIds(one.id, other.id)) }))
    enqueueMaterialization(directory, registry, { reason: 'child-session-discovered', sessionID: parentID })
  }
}
