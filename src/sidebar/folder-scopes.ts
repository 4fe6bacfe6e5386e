import { normalizePath } from '../lib/paths'
import { isVSCodeWebView } from '../runtime/platform'
import { chatsProjectId, getChatDirectoryRoot } from '../sessions/directories/chat-directories'
import { useProjectsStore } from '../sessions/projects/projects-store'
import { useSessionUiStore } from '../sessions/session-ui-store'
import type { FolderScope } from './model/sidebar-row'

/** The lists of folders that a project has: that of its root, then one for each worktree. The chats have one. */
export function getFolderScopesForProject(ownerKey: string | null): FolderScope[] {
  const project = useProjectsStore.getState().projects.find(({ id }) => id === ownerKey)
  const root = normalizePath(ownerKey === chatsProjectId ? getChatDirectoryRoot() : project?.path)
  if (!root) return []
  const worktrees = (!isVSCodeWebView() && useSessionUiStore.getState().availableWorktreesByProject.get(root)) || []
  return [root, ...worktrees.map(({ path }) => normalizePath(path))].map((directory) => ({ scopeKey: directory, directory }))
}
