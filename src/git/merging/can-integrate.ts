import { normalizePath } from '../../lib/paths'
import { useSessionUiStore } from '../../sessions/session-ui-store'

/** Whether the folder is a worktree with a branch of its own, whose commits can go to another one. */
export function useCanIntegrate(directory: string): boolean {
  const path = normalizePath(directory)
  return useSessionUiStore(({ availableWorktrees }) =>
    availableWorktrees.some((worktree) => worktree.path === path && worktree.branch !== ''),
  )
}
