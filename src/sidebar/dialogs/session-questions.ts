/*
 * Decides whether a removal or export needs a question, and carries it out at once or after the
 * answer. A request describes what would go from the current stores and either puts that into the
 * question store or starts the work. On confirmation the same description is made afresh and
 * compared with the one in the question: if it has grown, the question is asked again, otherwise
 * the removal starts and the question closes. A deletion of sessions that achieved nothing brings
 * its question back.
 */
import { translateNow as t } from '../../i18n/translate-now'
import type { SessionRecord } from '../../runtime/opencode/records'
import { captureRuntime } from '../../runtime/runtime-guard'
import { useSessionFoldersStore } from '../../sessions/folders/session-folders-store'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { isArchived } from '../../sessions/lists/session-lists'
import { resolveSessionDirectory } from '../../sync/session-records'
import { listRunsToStop } from '../../sessions/operations/stop-runs'
import { useUIStore } from '../../shell/ui-store'
import { indexFolderChildren, listFolderFamily } from '../model/folder-tree'
import { foldTree } from '../model/session-node'
import { listDescendants } from '../rows/descendants'
import type { FindFocus } from '../../ui/row-focus'
import { listSessionsToRemove, removeSelection } from '../rows/selection/bulk-operations'
import { deleteOrArchiveSessionTree, type RemovalResult } from '../session-tree-removal'
import {
  askQuestion,
  dismissQuestion,
  useSessionQuestion,
  type RemovalLoss,
  type RemovalMode,
  type SessionQuestion,
} from './question-store'

// What the user is asked before sessions or folders go, and before an export with sub-sessions.

/** Also by those who want no questions, where something would be lost: the archive gives back sessions, not work. */
function wantsQuestion(mode: RemovalMode, { runIds }: RemovalLoss): boolean {
  return mode === 'delete' || runIds.length > 0 || useUIStore.getState().showDeletionDialog
}

/**
 * Deleting takes archived descendants along, archiving passes over them. The session itself comes
 * first in `sessionIds`, and the runs are looked up for the whole tree.
 */
function describeTree(mode: RemovalMode, session: SessionRecord) {
  const descendantIds = listDescendants([session.id], { includeArchived: mode === 'delete' }).map(({ id }) => id)
  const sessionIds = [session.id, ...descendantIds]
  return { descendantIds, sessionIds, runIds: listRunsToStop(sessionIds) }
}

export function requestSessionRemoval(mode: RemovalMode, session: SessionRecord, { findFocus }: { findFocus?: FindFocus } = {}): void {
  const tree = describeTree(mode, session)
  if (wantsQuestion(mode, tree)) askQuestion({ kind: 'session', mode, session, ...tree, findFocus })
  else void deleteOrArchiveSessionTree(mode, session, tree.descendantIds, t)
}

/** Sessions that were archived or restored elsewhere since they were chosen are meant no more. */
function describeChosen(mode: RemovalMode, chosen: readonly SessionRecord[]) {
  const { entityById } = useGlobalSessions.getState()
  // The chosen records are kept as they were, so their archive state can be held against the
  // present one. A session that is unknown by now is dropped as well.
  const meant = chosen.filter((session) => {
    const known = entityById.get(session.id)
    return known && isArchived(known) === isArchived(session)
  })
  const sessionIds = listSessionsToRemove(
    mode,
    meant.map(({ id }) => id),
  )
  return { chosen: meant, sessionIds, runIds: listRunsToStop(sessionIds) }
}

export function requestBulkRemoval(mode: RemovalMode, selectedIds: readonly string[], findFocus?: FindFocus): void {
  const { entityById } = useGlobalSessions.getState()
  // Ids without a known record fall out here. Whole records go on, not ids, because a later
  // confirmation compares their archive state.
  const removal = describeChosen(
    mode,
    selectedIds.flatMap((id) => entityById.get(id) ?? []),
  )
  // With nothing left to remove there is neither a question nor a call.
  if (removal.sessionIds.length === 0) return
  if (wantsQuestion(mode, removal)) askQuestion({ kind: 'bulk', mode, ...removal, findFocus })
  else void removeSelection(mode, removal.sessionIds)
}

/**
 * The ids of all folders below this one, or null when the folder is not in its scope. `slice(1)`
 * relies on the family starting with the folder itself.
 */
function listSubFolders(scopeKey: string, folderId: string): string[] | null {
  const folders = useSessionFoldersStore.getState().getFoldersForScope(scopeKey)
  const folder = folders.find(({ id }) => id === folderId)
  return folder
    ? listFolderFamily(folder, indexFolderChildren(folders))
        .slice(1)
        .map(({ id }) => id)
    : null
}

export type FolderDeletion = { scopeKey: string; folderId: string; folderName: string; sessionCount: number }

export function requestFolderDeletion(folder: FolderDeletion, findFocus?: FindFocus): void {
  const subFolderIds = listSubFolders(folder.scopeKey, folder.folderId) ?? []
  askQuestion({ kind: 'folder', ...folder, subFolderIds, findFocus })
}

/**
 * Named root and child cover child alone, but not child and new. An empty `ids` is covered by
 * anything, so a loss that shrank needs no new question.
 */
const holdsAll = (named: readonly string[], ids: readonly string[]) => ids.every((id) => named.includes(id))

/** Only what the question named goes. When there is more to lose by now, it is asked anew. */
export function confirmRemoval(): void {
  const { question } = useSessionQuestion.getState()
  const askAgain = (now: SessionQuestion) => askQuestion({ ...now, hasChanged: true })
  if (question?.kind === 'session') {
    const tree = describeTree(question.mode, question.session)
    // Returns before dismissQuestion below, so the question stays open with the new ids and
    // `hasChanged` set.
    if (!isCovered(question, tree)) return askAgain({ ...question, ...tree })
    // The removal is started and not awaited. dismissQuestion below therefore runs before its
    // result is looked at, which the check for an open question in askAgainIfNothingWent depends
    // on.
    void askAgainIfNothingWent(question, deleteOrArchiveSessionTree(question.mode, question.session, tree.descendantIds, t))
  } else if (question?.kind === 'bulk') {
    const removal = describeChosen(question.mode, question.chosen)
    if (!isCovered(question, removal)) return askAgain({ ...question, ...removal })
    // When all that was chosen has gone or changed its archive state, there is nothing to call and
    // the question just closes.
    if (removal.sessionIds.length > 0) void askAgainIfNothingWent(question, removeSelection(question.mode, removal.sessionIds))
  } else if (question?.kind === 'folder') {
    const subFolderIds = listSubFolders(question.scopeKey, question.folderId)
    // Null means that the folder itself is gone from the scope. Then there are no subfolders to
    // compare.
    if (subFolderIds && !holdsAll(question.subFolderIds, subFolderIds)) return askAgain({ ...question, subFolderIds })
    useSessionFoldersStore.getState().deleteFolder(question.scopeKey, question.folderId)
  }
  dismissQuestion()
}

/** For another try. A toast tells why. */
async function askAgainIfNothingWent(question: SessionQuestion & { mode: RemovalMode }, removing: Promise<RemovalResult>): Promise<void> {
  // Taken before the wait, so that a switch of runtime during the removal can be noticed after it.
  const runtime = captureRuntime()
  const { succeededIds } = await removing
  // False when another question has opened meanwhile, which must not be replaced, or when the
  // runtime is a different one by now.
  const isLast = useSessionQuestion.getState().question === null && runtime.isCurrent()
  if (question.mode === 'delete' && succeededIds.length === 0 && isLast) askQuestion(question)
}

/**
 * Both lists must be covered. A session that was named already but has started to run since is a
 * new loss too, since its run would be stopped.
 */
function isCovered(named: RemovalLoss, now: RemovalLoss): boolean {
  return holdsAll(named.sessionIds, now.sessionIds) && holdsAll(named.runIds, now.runIds)
}

// ---- exporting

export function requestSessionExport(session: SessionRecord, findFocus?: FindFocus): void {
  // Archived sub-sessions count too, as exportSession gathers them as well. Without any there is
  // nothing to choose, and the export starts at once.
  const descendantCount = listDescendants([session.id], { includeArchived: true }).length
  if (descendantCount > 0) askQuestion({ kind: 'export', session, descendantCount, findFocus })
  else void exportSession(session, false)
}

type ExportNode = { session: SessionRecord; children: ExportNode[] }

export async function exportSession(root: SessionRecord, includeSubSessions: boolean): Promise<void> {
  // Sorted by creation, oldest first. `childrenOf` filters this list, so siblings keep that order
  // in the tree.
  const descendants = listDescendants([root.id], { includeArchived: true }).sort((one, other) => one.time.created - other.time.created)
  const childrenOf = ({ id }: SessionRecord) => descendants.filter(({ parentID }) => parentID === id)
  const tree = foldTree<SessionRecord, ExportNode>(root, childrenOf, (session, children) => ({ session, children }))
  // Loaded when an export is made, not together with the sidebar.
  const { exportSessionMarkdown } = await import('../../chat/messages/export-session')
  await exportSessionMarkdown(tree, resolveSessionDirectory(root), includeSubSessions)
}
