import { translateNow as t } from '../../../i18n/translate-now'
import { useGlobalSessions } from '../../../sessions/lists/global-sessions'
import { isArchived } from '../../../sessions/lists/session-lists'
import { useSidebarSelectionStore } from '../../../sessions/lists/sidebar-selection-store'
import { archiveSessions, deleteSessions, restoreSessions } from '../../../sessions/operations/session-lifecycle'
import { stopRuns } from '../../../sessions/operations/stop-runs'
import type { RemovalMode } from '../../dialogs/question-store'
import { beginArchiving, reportBatch, type RemovalResult } from '../../session-tree-removal'
import { listDescendants, withoutSubSessions } from '../descendants'

// What succeeded leaves the selection; what failed stays selected, for another try.

/** Everything that goes when these go. Deleting a session also deletes the sub-sessions that were archived before it. */
export function listSessionsToRemove(mode: RemovalMode, sessionIds: readonly string[]): string[] {
  const { entityById } = useGlobalSessions.getState()
  const named = sessionIds.flatMap((id) => entityById.get(id) ?? []).filter((session) => mode === 'delete' || !isArchived(session))
  const ids = named.map(({ id }) => id)
  return [...ids, ...listDescendants(ids, { includeArchived: mode === 'delete' }).map(({ id }) => id)]
}

export async function removeSelection(mode: RemovalMode, sessionIds: readonly string[]): Promise<RemovalResult> {
  const { selectedIds, scopeKey, removeMany, addRange } = useSidebarSelectionStore.getState()
  /** The sessions leave the lists before the server has answered, and the selection with them. */
  const selectAgain = (failedIds: readonly string[]) => {
    const refusedIds = failedIds.filter((id) => selectedIds.has(id))
    if (refusedIds.length > 0 && useSidebarSelectionStore.getState().enabled) addRange(refusedIds, scopeKey)
  }
  stopRuns(sessionIds)
  if (mode === 'delete') {
    // Afterwards nobody knows whose sub-sessions they were.
    const seenIds = new Set(withoutSubSessions(sessionIds))
    // Sub-sessions first: the server would take them along, and then not find them.
    const { deletedIds, failedIds } = await deleteSessions(sessionIds.toReversed())
    reportBatch(
      'delete',
      deletedIds.filter((id) => seenIds.has(id)),
      failedIds,
      t,
    )
    removeMany(deletedIds)
    selectAgain(failedIds)
    return { succeededIds: deletedIds, failedIds }
  }
  const offerUndo = beginArchiving(t)
  // The sessions count as archived before the server has answered, and for a selection of archived ones the same key deletes.
  removeMany(sessionIds)
  const { archivedIds, failedIds } = await archiveSessions(sessionIds)
  reportBatch('archive', archivedIds, failedIds, t, offerUndo(archivedIds))
  selectAgain(failedIds)
  return { succeededIds: archivedIds, failedIds }
}

export async function restoreSelection(sessionIds: readonly string[]): Promise<void> {
  const { restoredIds, failedIds } = await restoreSessions(sessionIds)
  reportBatch('restore', restoredIds, failedIds, t)
  useSidebarSelectionStore.getState().removeMany(restoredIds)
}
