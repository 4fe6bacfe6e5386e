/*
 * Tells whether worktrees are possible for a project by joining a check of its id, path and
 * platform with the Git store's entry for its folder, which an effect refreshes.
 */
import { useEffect } from 'react'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { useGitStore } from '../../git/state/git-store'
import { refreshGitState } from '../../git/state/read-branch'
import { normalizePath } from '../../lib/paths'
import { isVSCodeWebView } from '../../runtime/platform'
import { chatsProjectId } from '../../sessions/directories/chat-directories'
import type { ScopeProject } from '../../sessions/directories/session-scope'

/** Whether a session of the project can get a worktree of its own. */
export function useCanMakeWorktree({ id, path }: ScopeProject): boolean {
  const isPossible = id !== chatsProjectId && spaceIdOfDirectory(path) === null && !isVSCodeWebView()
  useEffect(() => {
    if (isPossible) refreshGitState(path).catch(() => {})
  }, [isPossible, path])
  // A missing entry counts as no. The store hook stands first in the condition, because it must
  // run on each render.
  return useGitStore((state) => state.directories.get(normalizePath(path))?.isGitRepo === true) && isPossible
}
