/*
 * Carries out what a press on a row or header of the list asks for: folding, starting a session
 * draft, or showing a project's folder on disk. Each fold goes to the store that holds the state
 * for that kind of row. The draft functions differ only in the project, directory and folder they
 * choose, and meet in one function that brings the chat forward before it opens the draft.
 */
import type { Translate } from '../../i18n/translate'
import { getRuntimeApis } from '../../runtime/apis'
import { startQuickWorktree } from '../../git/worktrees/draft-worktree'
import { isVSCodeWebView } from '../../runtime/platform'
import { chatsProjectId } from '../../sessions/directories/chat-directories'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { beginNextDraft, openNewSessionDraft, type DraftOptions } from '../../sessions/drafts/session-draft'
import { useSessionFoldersStore } from '../../sessions/folders/session-folders-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { showChat } from '../../shell/show-chat'
import { useUIStore } from '../../shell/ui-store'
import { toast } from '../../ui/toast'
import { activityContainerKey } from '../model/sidebar-group'
import { expansionKey, type FolderRow, type SidebarRow } from '../model/sidebar-row'
import { toggleActivity, toggleGroup, toggleProject } from '../project-view-store'
import { setVisibleCount, toggleParent } from '../../shell/sidebar-view-store'

// What the headers of the list do.

/** Opens what is closed and closes what is open. */
export function toggleRow(row: SidebarRow): void {
  // Not each kind of row has this field, hence the test with "in". A row that is held open ignores
  // the press, so its stored fold state stays as it was.
  if ('forceExpanded' in row && row.forceExpanded) return
  if (row.kind === 'project-header') toggleProject(row.section.project.id)
  else if (row.kind === 'group-header') toggleGroup(row.groupKey)
  else if (row.kind === 'folder-header') useSessionFoldersStore.getState().toggleFolderCollapse(row.folder.id)
  else if (row.kind === 'run-header') toggleParent(row.parentKey)
  else if (row.kind === 'session') toggleParent(expansionKey(row.renderContext, row.archived, row.node.session.id))
  else if (row.kind === 'activity-header') {
    // row.collapsed is still the state before the press. So the visible count is cleared when the
    // section closes, and opening it leaves the count alone.
    if (!row.collapsed) setVisibleCount(activityContainerKey(row.activityKey), null)
    toggleActivity(row.activityKey)
  }
}

// ---- new sessions

export function openDraft(options: DraftOptions): void {
  showChat()
  useUIStore.getState().setSessionSwitcherOpen(false)
  // The project becomes the active one before the draft opens. Options without a project leave the
  // active project as it is.
  if (options.selectedProjectId) useProjectsStore.getState().setActiveProjectIdOnly(options.selectedProjectId)
  openNewSessionDraft(options)
  if (isVSCodeWebView()) window.dispatchEvent(new CustomEvent('morvalen:navigate', { detail: { view: 'chat' } }))
}

/**
 * Without a folder id the draft belongs to the chats but to no folder.
 */
export function openChatDraft(targetFolderId?: string): void {
  openDraft({ selectedProjectId: chatsProjectId, directoryOverride: null, targetFolderId })
}

export function openDraftInFolder({ projectId, scopeDirectory, folder }: FolderRow): void {
  // A folder row without a project belongs to the chats: with projectId null, only the folder's id
  // is passed on and scopeDirectory is not used.
  if (projectId) openDraft({ selectedProjectId: projectId, directoryOverride: scopeDirectory, targetFolderId: folder.id })
  else openChatDraft(folder.id)
}

export function openDraftInNewWorktree(project: { id: string; normalizedPath: string }): void {
  beginNextDraft()
  // Read after beginNextDraft, so that the check below sees the draft as that call leaves it.
  const { open, pendingWorktreeRequestId, selectedProjectId } = useSessionUiStore.getState().newSessionDraft
  // Another press finds the draft that waits for its worktree, and must not aim a new one at the project itself.
  if (open && pendingWorktreeRequestId && selectedProjectId === project.id) return showChat()
  // The draft opens at the project's own path before the worktree is started. The start is not
  // awaited, so the caller gets control back while it runs.
  openDraft({ selectedProjectId: project.id, directoryOverride: project.normalizedPath })
  void startQuickWorktree()
}

// ---- projects

export async function revealProjectFolder(path: string, t: Translate): Promise<void> {
  // If the runtime, its files API or revealPath is absent, the whole chain yields undefined; a
  // rejected call yields null. Both end in the same message as an answer without success.
  const answer = await getRuntimeApis()
    ?.files?.revealPath?.(path)
    .catch(() => null)
  if (!answer?.success) toast.error(t('sessions.sidebar.project.actions.openFolderFailed'))
}
