export const worktree = {
  'worktree.bootstrap.toast.failed': 'The worktree could not be set up',
  'worktree.bootstrap.toast.failedDescription': 'Its checkout or its setup commands failed.',
  'worktree.bootstrap.toast.timeoutDescription': 'Setting it up took too long.',
} as const
