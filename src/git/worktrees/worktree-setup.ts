import { waitForWorktreeBootstrap } from '../../sessions/worktrees/follow-bootstrap'
import { findBootstrap, useWorktreeBootstrapStore } from '../../sessions/worktrees/worktree-bootstrap'

/** Settles when the setup commands of a new worktree have run. Rejects when they failed. */
export function waitForWorktreeSetup(directory: string): Promise<void> {
  return waitForWorktreeBootstrap(directory, 'setup')
}

/** The checkout of a worktree or its setup commands still run. */
export function useWorktreeBootstrapPending(directory: string | null | undefined): boolean {
  return useWorktreeBootstrapStore(({ entries }) => {
    const bootstrap = findBootstrap(entries, directory)
    return bootstrap?.status === 'pending' || (bootstrap?.status === 'ready' && bootstrap.setup === 'running')
  })
}
