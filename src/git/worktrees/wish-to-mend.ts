import type { WorktreeWish } from '../../sessions/worktrees/awaited-worktree'

let wish: WorktreeWish | null = null

/** What the dialog of new worktrees begins with when it is opened next: a worktree that could not be made like this. */
export function setWishToMend(failed: WorktreeWish | null): void {
  wish = failed
}

export const getWishToMend = () => wish
