/*
 * Carries out deleting, archiving and restoring on the server and brings the window's lists and
 * the session on screen in line. Deleting and restoring change the lists after the answer;
 * archiving changes them before it and keeps a function that undoes the change. The operations on
 * several sessions sort ids into done and failed, and a failure of one does not stop the rest. The
 * runtime key taken at the start is passed down and compared again after requests, so that a late
 * answer is not applied to another server's lists.
 */
import { withCode } from '../../lib/error-code'
import { ServerCallError } from '../../runtime/call-server'
import { getRuntimeKey } from '../../runtime/endpoint'
import { opencodeClient } from '../../runtime/opencode/client'
import { isUnconfirmed, OpenCodeApiError } from '../../runtime/opencode/errors'
import type { SessionRecord } from '../../runtime/opencode/records'
import { getChildStoreRegistry } from '../../sync/directories/child-store-registry'
import { ownDeletions } from '../../sync/forget-session'
import { withoutKeys } from '../../sync/same-content'
import { listFamilyIds } from '../../sync/session-family'
import { noteAttention } from '../attention'
import { setCurrentSession } from '../current-session'
import { useGlobalSessions } from '../lists/global-sessions'
import { getDirectoryForSession } from '../directories/session-directory'
import { deletions } from './running-deletions'
import { reportSessionOperationFailure } from './session-failures'
import { readSessionLinks } from '../metadata/session-links'
import { rememberSessionDirectory } from '../session-memory'
import { resolveSessionDirectory } from '../../sync/session-records'
import { closeCurrentSession } from './leave-session'
import { applyArchivedSessions, findKnownSession, finishSessionDeletion } from './session-removal'
import { waitsForUser } from './stop-runs'
import { isRuntimeChanged, postArchiveRequest, postUnarchiveRequest } from './session-server'
import { useSessionUiStore } from '../session-ui-store'

// Deleting, archiving and restoring. No operation rejects: what failed is told, and `getSessionActionFailure` knows why.
// Each belongs to the server for which it began and stops when the window has moved to another.

type Options = { expectedRuntimeKey?: string }

// ---- deleting

/** Answers whether the session is gone. */
export async function deleteSession(sessionId: string, { expectedRuntimeKey }: Options = {}): Promise<boolean> {
  // Fixed once, before the first wait, and handed to the nested deletions too, so none of them
  // picks up the key of a server chosen later.
  const runtimeKey = expectedRuntimeKey ?? getRuntimeKey()
  if (isRuntimeChanged(runtimeKey)) return false
  const directory = getDirectoryForSession(sessionId)
  const deleteSide = (id: string) => deleteSession(id, { expectedRuntimeKey: runtimeKey })
  // Read while the session still exists. The function it answers runs only at the very end, so a
  // refused deletion never gets that far.
  const clearLinks = await readSessionLinks(sessionId, { directory, runtimeKey, deleteSession: deleteSide })
  if (isRuntimeChanged(runtimeKey)) return false
  // A count, not a flag, because deletions can overlap. The `finally` lowers it on every way out,
  // whereas the entry in `ownDeletions` is removed here only when a failure is reported.
  deletions.running += 1
  ownDeletions.add(sessionId)
  try {
    await opencodeClient.deleteSession(sessionId, directory)
  } catch (error) {
    // Only the answer may have been lost.
    const readAnew = () => opencodeClient.getSession(sessionId, directory).then(() => false, isSessionMissing)
    // A "not found" error settles it at once. After an unconfirmed error the session is read
    // again: if it is found, or the read fails for another reason, the deletion counts as failed;
    // only "not found" makes it a success.
    const isGone = isSessionMissing(error) || (isUnconfirmed(error) && (await readAnew()))
    if (isRuntimeChanged(runtimeKey)) return false
    if (!isGone) {
      console.error('[session-actions] deleteSession failed', error)
      reportSessionOperationFailure(sessionId, error)
      ownDeletions.delete(sessionId)
      return false
    }
    // Somebody else was faster.
  } finally {
    deletions.running -= 1
  }
  if (isRuntimeChanged(runtimeKey)) return false
  finishSessionDeletion(sessionId, directory, runtimeKey)
  await clearLinks()
  return true
}

/**
 * Goes by the tag of the server's error, so a lost connection or any other refusal is not mistaken
 * for a missing session.
 */
function isSessionMissing(error: unknown): boolean {
  return error instanceof OpenCodeApiError && error.tag === 'SessionNotFoundError'
}

/**
 * The key is taken when the call starts. If the window moves midway, the remaining ids land in
 * `failedIds` without a request.
 */
export async function deleteSessions(
  sessionIds: readonly string[],
  { expectedRuntimeKey = getRuntimeKey() }: Options = {},
): Promise<{ deletedIds: string[]; failedIds: string[] }> {
  const { done, failedIds } = await runOneByOne(sessionIds, (id) => deleteSession(id, { expectedRuntimeKey }))
  return { deletedIds: done, failedIds }
}

/**
 * Waits for each session before it starts the next and keeps the given order. Nothing is caught
 * here, so `operation` has to answer false instead of rejecting, or the ids after it would be
 * skipped.
 */
async function runOneByOne(
  sessionIds: readonly string[],
  operation: (sessionId: string) => Promise<boolean>,
): Promise<{ done: string[]; failedIds: string[] }> {
  const done: string[] = []
  const failedIds: string[] = []
  for (const id of sessionIds) {
    if (await operation(id)) done.push(id)
    else failedIds.push(id)
  }
  return { done, failedIds }
}

// ---- archiving

/**
 * Lists show the sessions as archived at once, and the window leaves the one on screen: the server's notice, which takes its
 * messages away, may come before the answer. The answered function takes all that back for those that were refused.
 */
function markAsArchived(sessionIds: readonly string[], archivedAt: number): (refusedIds?: readonly string[]) => void {
  const { entityById, archiveSessions } = useGlobalSessions.getState()
  // The records as they were, so that taking back can tell a session that had been in the archive
  // already.
  const before = new Map(sessionIds.map((id) => [id, entityById.get(id)]))
  archiveSessions(
    sessionIds.filter((id) => entityById.has(id)),
    archivedAt,
  )
  const { currentSessionId: shownId, currentSessionDirectory: shownDirectory } = useSessionUiStore.getState()
  if (shownId && sessionIds.includes(shownId)) closeCurrentSession()
  // Noted after the session was closed, so that this step of our own comes before the point from
  // which moves are looked for.
  const attention = noteAttention()
  return (refusedIds = sessionIds) => {
    const { entityById: current, upsertSessions } = useGlobalSessions.getState()
    upsertSessions(
      refusedIds.flatMap((id) => {
        const session = current.get(id)
        // Only our own mark is undone. If we wrote 1000 and the record now says 1200, something
        // else archived it since, and it stays as it is; so does one that had an archive time
        // before.
        if (!session || session.time.archived !== archivedAt || before.get(id)?.time.archived !== undefined) return []
        return withoutArchiveTime(session)
      }),
    )
    // The session comes back on screen only if it was there, was refused, and the user has not
    // turned to something else meanwhile.
    const staysAway = !shownId || !refusedIds.includes(shownId) || attention.hasMoved()
    if (!staysAway) setCurrentSession(shownId, shownDirectory)
  }
}

/**
 * Drops the key from a copy; the record in the store is left untouched.
 */
function withoutArchiveTime(session: SessionRecord): SessionRecord {
  const { archived: _archived, ...time } = session.time
  return { ...session, time }
}

/** Answers whether the session is in the archive. */
export async function archiveSession(sessionId: string, runtimeKey: string = getRuntimeKey(), keptId?: string): Promise<boolean> {
  if (isRuntimeChanged(runtimeKey)) return false
  const directory = getDirectoryForSession(sessionId)
  const archivedAt = Date.now()
  // Asked before the lists change and the request goes out, so it describes the session as it was
  // until now.
  const waitingIds = [sessionId].filter(waitsForUser)
  const takeBack = markAsArchived([sessionId], archivedAt)
  try {
    // Thrown inside the `try`, so an unknown folder is taken back and reported just like a
    // refusal.
    if (!directory) throw withCode(new Error('The folder of this session is not known'), 'folder-unknown')
    const answer = await postArchiveRequest(directory, [sessionId], archivedAt, keptId)
    if (isRuntimeChanged(runtimeKey)) return false
    const archived = answer.archived.filter(({ id }) => id === sessionId)
    if (archived.length === 0) throw withCode(new Error('The server did not return the archived session'), 'unusable-answer')
    applyArchivedSessions(archived, waitingIds)
    return true
  } catch (error) {
    // Comes before `takeBack`, which would otherwise write into the lists after the window has
    // moved to another server.
    if (isRuntimeChanged(runtimeKey)) return false
    takeBack()
    console.error('[session-actions] archiveSession failed', error)
    reportSessionOperationFailure(sessionId, error)
    return false
  }
}

type ArchiveOptions = Options & {
  /** Stays in their place. When that is in the archive by now, nothing happens to them. */
  keptId?: string
}

/**
 * Sends one request per folder and then tries singly what could not go in a batch. Repeated ids
 * are requested once.
 */
export async function archiveSessions(
  sessionIds: readonly string[],
  { expectedRuntimeKey: runtimeKey = getRuntimeKey(), keptId }: ArchiveOptions = {},
): Promise<{ archivedIds: string[]; failedIds: string[]; isKeptGone?: boolean }> {
  const { batches, single } = planArchiveBatches(sessionIds)
  const waitingIds = sessionIds.filter(waitsForUser)
  const archivedIds: string[] = []
  const failedIds: string[] = []
  for (const [directory, ids] of batches) {
    if (isRuntimeChanged(runtimeKey)) {
      failedIds.push(...ids)
      continue
    }
    const archivedAt = Date.now()
    const takeBack = markAsArchived(ids, archivedAt)
    const answer = await postArchiveRequest(directory, ids, archivedAt, keptId).catch((error: Error) => error)
    if (isRuntimeChanged(runtimeKey)) failedIds.push(...ids)
    else if (keptId && answer instanceof ServerCallError && answer.status === 409) {
      takeBack()
      // Ends the whole run. If folder A with a and b is done, B with c gets the 409 and C with d
      // is still to come, the result is a and b archived, c and d failed.
      return { archivedIds, failedIds: sessionIds.filter((id) => !archivedIds.includes(id)), isKeptGone: true }
    } else if (answer instanceof Error) {
      console.warn('[session-actions] archive batch unavailable, archiving one by one', answer)
      // Must precede the single attempts. With the mark left in place, `archiveSession` would take
      // the session for one archived earlier, and its own `takeBack` would leave it in the archive
      // after a refusal.
      takeBack()
      single.push(...ids)
    } else {
      const archived = answer.archived.filter(({ id }) => ids.includes(id))
      const done = archived.map(({ id }) => id)
      // A batch can succeed in part: only the sessions that the answer does not name return to the
      // lists.
      takeBack(ids.filter((id) => !done.includes(id)))
      applyArchivedSessions(archived, waitingIds)
      archivedIds.push(...done)
      failedIds.push(...answer.failedIds)
    }
  }
  const rest = await runOneByOne(single, (id) => archiveSession(id, runtimeKey, keptId))
  return { archivedIds: [...archivedIds, ...rest.done], failedIds: [...failedIds, ...rest.failedIds] }
}

/** By folder, what one request can archive. */
function planArchiveBatches(sessionIds: readonly string[]): { batches: Map<string, string[]>; single: string[] } {
  const batches = new Map<string, string[]>()
  const single: string[] = []
  // For a in "/x", b in "/y" and c in "/x" this gives "/x" with a and c, and "/y" with b. An id
  // without a known folder goes to `single`.
  for (const id of new Set(sessionIds)) {
    const session = findKnownSession(id)
    const directory = (session && resolveSessionDirectory(session)) ?? getDirectoryForSession(id)
    if (directory) batches.set(directory, [...(batches.get(directory) ?? []), id])
    else single.push(id)
  }
  return { batches, single }
}

// ---- restoring

type RestoreOptions = Options & {
  /** Takes back an archiving that was just done: every session by itself, in the given order. */
  undo?: boolean
}

/** A session comes back with the sessions that worked for it; those can't come back alone. */
export async function restoreSessions(
  sessionIds: readonly string[],
  { expectedRuntimeKey: runtimeKey = getRuntimeKey(), undo = false }: RestoreOptions = {},
): Promise<{ restoredIds: string[]; failedIds: string[] }> {
  const restoredIds: string[] = []
  const failedIds: string[] = []
  const isChild = (id: string) => Boolean(useGlobalSessions.getState().entityById.get(id)?.parentID)
  // Parents go first, so a child chosen along with its parent comes back as family and is skipped
  // at its own turn. A child chosen alone is refused.
  const ordered = undo ? sessionIds : [...sessionIds.filter((id) => !isChild(id)), ...sessionIds.filter(isChild)]
  for (const id of ordered) {
    if (restoredIds.includes(id) || failedIds.includes(id)) continue
    // The first id, the session itself, is dropped. The family is looked up before the restore,
    // while the session is still among the archived ones.
    const [, ...family] = undo ? [id] : listFamilyIds(useGlobalSessions.getState().archivedSessions, id)
    if (!undo && isChild(id)) {
      reportSessionOperationFailure(id, new Error('a subsession is restored with its parent'))
      failedIds.push(id)
    } else if (await restoreOneSession(id, runtimeKey)) {
      // Children are tried only after their parent is back. One that fails is listed as failed,
      // and the parent stays restored.
      const children = await runOneByOne(family, (child) => restoreOneSession(child, runtimeKey))
      restoredIds.push(id, ...children.done)
      failedIds.push(...children.failedIds)
    } else failedIds.push(id)
  }
  return { restoredIds, failedIds }
}

/**
 * Leaves the lists alone until the server has confirmed, so a failure has nothing to take back.
 */
async function restoreOneSession(sessionId: string, runtimeKey: string): Promise<boolean> {
  if (isRuntimeChanged(runtimeKey)) return false
  const directory = getDirectoryForSession(sessionId)
  try {
    const { restored } = await postUnarchiveRequest([sessionId], directory)
    if (isRuntimeChanged(runtimeKey)) return false
    if (!restored.some(({ id }) => id === sessionId))
      throw withCode(new Error('The server did not return the restored session'), 'unusable-answer')
  } catch (error) {
    if (isRuntimeChanged(runtimeKey)) return false
    console.error('[session-actions] unarchiveSession failed', error)
    reportSessionOperationFailure(sessionId, error)
    return false
  }
  const session = useGlobalSessions.getState().entityById.get(sessionId)
  if (session) useGlobalSessions.getState().upsertSession(withoutArchiveTime(session))
  rememberSessionDirectory(sessionId, directory)
  await refreshStatus(sessionId, directory, runtimeKey)
  if (!isRuntimeChanged(runtimeKey)) {
    // Not awaited: the session counts as restored whatever becomes of the relocation, whose
    // failure is only logged.
    import('./relocate-restored-session')
      .then(({ relocateRestoredSessionWithNotice }) => relocateRestoredSessionWithNotice(sessionId, Boolean(session?.parentID)))
      .catch((error: unknown) => console.warn('[session-actions] restored session relocation failed', error))
  }
  return true
}

/** The session's status did not count while it was archived. One that came meanwhile is newer than the answer. */
async function refreshStatus(sessionId: string, directory: string | null, runtimeKey: string): Promise<void> {
  const store = directory ? getChildStoreRegistry()?.getChild(directory) : undefined
  if (!store) return
  // Kept to compare by identity after the request. If, say, a busy status arrives during the wait,
  // the entry is a different one and the answer is dropped.
  const before = store.getState()
  const statuses = await opencodeClient.getActiveSessionStatuses(directory)
  const { session_status, sessionStatusInvalidated } = store.getState()
  const isUntouched =
    session_status[sessionId] === before.session_status[sessionId] && sessionStatusInvalidated === before.sessionStatusInvalidated
  if (!statuses || !isUntouched || isRuntimeChanged(runtimeKey)) return
  // A session missing from the answer is idle. Its invalidation mark goes in the same update, so
  // no reader sees the new status still marked as invalid.
  store.setState({
    session_status: { ...session_status, [sessionId]: statuses[sessionId] ?? { type: 'idle' } },
    sessionStatusInvalidated: withoutKeys(sessionStatusInvalidated ?? {}, [sessionId]),
  })
}
