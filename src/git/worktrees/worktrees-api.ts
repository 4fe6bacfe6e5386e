import {
  createdWorktreeSchema, gitSuccessSchema, worktreeStateSchema, type CreatedWorktree, type CreateWorktreeRequest,
  type RemoveWorktreeRequest, type WorktreeState,
} from '../../contract/git'
import { worktreeProblemsSchema, type ValidateWorktreeRequest, type WorktreeProblem } from '../../contract/git-worktrees'
import { callServer } from '../../runtime/call-server'

// Each call rejects with git's own words.

export function getWorktreeState(directory: string): Promise<WorktreeState> {
  return callServer('/api/git/worktrees/state', worktreeStateSchema, { directory, failure: 'Failed to read the worktree' })
}

export function createGitWorktree(directory: string, body: CreateWorktreeRequest): Promise<CreatedWorktree> {
  return callServer('/api/git/worktrees', createdWorktreeSchema, { method: 'POST', directory, body, failure: 'Failed to create worktree' })
}

export function removeGitWorktree(directory: string, body: RemoveWorktreeRequest): Promise<{ success: boolean }> {
  return callServer('/api/git/worktrees', gitSuccessSchema, { method: 'DELETE', directory, body, failure: 'Worktree removal failed' })
}

/** What stands in the way of a worktree like this. */
export async function validateWorktreeCreate(
  directory: string,
  body: ValidateWorktreeRequest,
  signal?: AbortSignal,
): Promise<WorktreeProblem[]> {
  const call = { method: 'POST', directory, body, signal, failure: 'Failed to check the worktree' } as const
  return (await callServer('/api/git/worktrees/validate', worktreeProblemsSchema, call)).errors
}
