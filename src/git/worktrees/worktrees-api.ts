import { worktreeProblemsSchema, type ValidateWorktreeRequest, type WorktreeProblem } from '../../contract/git-worktrees'
import { callServer } from '../../runtime/call-server'

/** What stands in the way of a worktree like this. */
export async function validateWorktreeCreate(
  directory: string,
  body: ValidateWorktreeRequest,
  signal?: AbortSignal,
): Promise<WorktreeProblem[]> {
  const call = { method: 'POST', directory, body, signal, failure: 'Failed to check the worktree' } as const
  return (await callServer('/api/git/worktrees/validate', worktreeProblemsSchema, call)).errors
}
