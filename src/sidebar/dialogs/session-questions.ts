import { create } from 'zustand'
import { translateNow as t } from '../../i18n/translate-now'
import type { SessionRecord } from '../../runtime/opencode/records'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { useSessionFoldersStore } from '../../sessions/folders/session-folders-store'
import { resolveSessionDirectory } from '../../sessions/lists/session-records'
import { useUIStore } from '../../shell/ui-store'
import { foldTree } from '../model/session-node'
import { listSessionsToRemove, removeSelection, type RemovalMode } from '../rows/bulk-operations'
import { listDescendants } from '../rows/descendants'
import type { FindFocus } from '../rows/row-focus'
import { deleteOrArchiveSessionTree } from '../session-tree-removal'

// What the user is asked before sessions or folders go. The questions outlive the rows and tabs that raised them.

export type FolderDeletion = { scopeKey: string; folderId: string; folderName: string; subFolderCount: number; sessionCount: number }

export type SessionQuestion = { findFocus?: FindFocus } & (
  | { kind: 'session'; mode: RemovalMode; session: SessionRecord; descendantIds: readonly string[] }
  | { kind: 'bulk'; mode: RemovalMode; sessionIds: readonly string[] }
  | ({ kind: 'folder' } & FolderDeletion)
  | { kind: 'export'; session: SessionRecord; descendantCount: number }
)

export const useSessionQuestion = create<{ question: SessionQuestion | null }>()(() => ({ question: null }))

const ask = (question: SessionQuestion | null) => useSessionQuestion.setState({ question })
export const dismissQuestion = () => ask(null)
registerRuntimeReset('sidebar-selection', dismissQuestion)

const wantsQuestions = () => useUIStore.getState().showDeletionDialog

function listDescendantsToRemove(mode: RemovalMode, sessionId: string): string[] {
  return listDescendants([sessionId], { includeArchived: mode === 'delete' }).map(({ id }) => id)
}

type RemovalOptions = { skipConfirm?: boolean; findFocus?: FindFocus }

export function requestSessionRemoval(mode: RemovalMode, session: SessionRecord, { skipConfirm, findFocus }: RemovalOptions = {}): void {
  const descendantIds = listDescendantsToRemove(mode, session.id)
  if (wantsQuestions() && !skipConfirm) ask({ kind: 'session', mode, session, descendantIds, findFocus })
  else void deleteOrArchiveSessionTree(mode, session, descendantIds, t)
}

export function requestBulkRemoval(mode: RemovalMode, selectedIds: readonly string[], findFocus?: FindFocus): void {
  const sessionIds = listSessionsToRemove(mode, selectedIds)
  if (sessionIds.length === 0) return
  if (wantsQuestions()) ask({ kind: 'bulk', mode, sessionIds, findFocus })
  else void removeSelection(mode, sessionIds)
}

export function requestFolderDeletion(folder: FolderDeletion, findFocus?: FindFocus): void {
  if (wantsQuestions()) ask({ kind: 'folder', ...folder, findFocus })
  else useSessionFoldersStore.getState().deleteFolder(folder.scopeKey, folder.folderId)
}

function isSameIds(one: readonly string[], other: readonly string[]): boolean {
  return one.length === other.length && one.every((id) => other.includes(id))
}

/** Only what the dialog named goes. When that has changed while it was open, it asks anew. */
export function confirmRemoval(): void {
  const { question } = useSessionQuestion.getState()
  if (question?.kind === 'session') {
    const descendantIds = listDescendantsToRemove(question.mode, question.session.id)
    if (!isSameIds(descendantIds, question.descendantIds)) return ask({ ...question, descendantIds })
    void deleteOrArchiveSessionTree(question.mode, question.session, descendantIds, t)
  } else if (question?.kind === 'bulk') {
    const sessionIds = listSessionsToRemove(question.mode, question.sessionIds)
    if (sessionIds.length > 0 && !isSameIds(sessionIds, question.sessionIds)) return ask({ ...question, sessionIds })
    void removeSelection(question.mode, sessionIds)
  } else if (question?.kind === 'folder') useSessionFoldersStore.getState().deleteFolder(question.scopeKey, question.folderId)
  dismissQuestion()
}

// ---- exporting

export function requestSessionExport(session: SessionRecord, findFocus?: FindFocus): void {
  const descendantCount = listDescendants([session.id], { includeArchived: true }).length
  if (descendantCount > 0) ask({ kind: 'export', session, descendantCount, findFocus })
  else void exportSession(session, false)
}

type ExportNode = { session: SessionRecord; children: ExportNode[] }

export async function exportSession(root: SessionRecord, includeSubSessions: boolean): Promise<void> {
  const descendants = listDescendants([root.id], { includeArchived: true }).sort((one, other) => one.time.created - other.time.created)
  const childrenOf = ({ id }: SessionRecord) => descendants.filter(({ parentID }) => parentID === id)
  const tree = foldTree<SessionRecord, ExportNode>(root, childrenOf, (session, children) => ({ session, children }))
  const { exportSessionMarkdown } = await import('../../chat/messages/export-session')
  await exportSessionMarkdown(tree, resolveSessionDirectory(root), includeSubSessions)
}
