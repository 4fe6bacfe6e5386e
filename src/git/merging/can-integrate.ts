import { useSessionUiStore } from '../../sessions/session-ui-store'
import { findWorktreeOf } from '../../sessions/worktrees/find-worktree'

/** Whether the folder is a worktree with a branch of its own, whose commits can go to another one. */
export function useCanIntegrate(directory: string): boolean {
  return useSessionUiStore((state) => Boolean(findWorktreeOf(directory, state)?.branch))
}
