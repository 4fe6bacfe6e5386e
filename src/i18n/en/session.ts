/**
 * Reports on the making of a worktree. Both fetch failures say that work goes on from the last
 * known state, so they are notices and do not mean that the worktree is missing.
 */
export const session = {
  'session.newWorktree.actions.creating': 'Creating a worktree…',
  'session.newWorktree.toast.fetchSourceAccess': 'The remote refused access, so the worktree begins at the last known state',
  'session.newWorktree.toast.fetchSourceFailed': 'The remote could not be reached, so the worktree begins at the last known state',
  'session.newWorktree.toast.branchBackup': 'Your own branch {branch} is now called {backup}',
} as const
