/**
 * English messages for worktrees that could not be made: a setup that failed or took too long, and
 * quick creation without a project, outside a Git repository, or failing otherwise.
 */
export const worktree = {
  'worktree.bootstrap.toast.failed': 'The worktree could not be set up',
  'worktree.bootstrap.toast.failedDescription': 'Its checkout or its setup commands failed.',
  'worktree.bootstrap.toast.timeoutDescription': 'Setting it up took too long.',

  'worktree.quick.noProject': 'No active project',
  'worktree.quick.noProjectDescription': 'Please select a project first.',
  'worktree.quick.notRepository': 'Not a Git repository',
  'worktree.quick.notRepositoryDescription': 'Worktrees can only be created in Git repositories.',
  'worktree.quick.failed': 'Failed to create worktree',
} as const
