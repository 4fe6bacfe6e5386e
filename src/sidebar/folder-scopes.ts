/*
 * Works out which directories of a project have a folder list, reading the projects, worktrees and
 * spaces through getState, so the result is a snapshot and a later change needs another call.
 */
import { normalizePath } from '../lib/paths'
import { isVSCodeWebView } from '../runtime/platform'
import { chatsProjectId, getChatDirectoryRoot } from '../sessions/directories/chat-directories'
import { useProjectsStore } from '../sessions/projects/projects-store'
import { useSessionUiStore } from '../sessions/session-ui-store'
import { useSessionSpaces } from '../sessions/spaces/session-spaces'
import type { FolderScope } from './model/sidebar-row'

/** The lists of folders that a project has: that of its root, then one for each worktree and isolated space. The chats have one. */
export function getFolderScopesForProject(ownerKey: string | null): FolderScope[] {
  const project = useProjectsStore.getState().projects.find(({ id }) => id === ownerKey)
  const root = normalizePath(ownerKey === chatsProjectId ? getChatDirectoryRoot() : project?.path)
  // An unknown or null key that is not the chats' id finds no project, so it ends here with no
  // scopes at all.
  if (!root) return []
  const worktrees = useSessionUiStore.getState().availableWorktreesByProject.get(root) ?? []
  const spaces = useSessionSpaces.getState().spaces.filter(({ projectDirectory }) => normalizePath(projectDirectory) === root)
  // In a VS Code webview only the root remains. Elsewhere a project with two worktrees and one
  // space gets four scopes, root first.
  const others = isVSCodeWebView() ? [] : [...worktrees.map(({ path }) => path), ...spaces.map(({ directory }) => directory)]
  return [root, ...others.map(normalizePath)].map((directory) => ({ scopeKey: directory, directory }))
}
