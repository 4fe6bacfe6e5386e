import { z } from 'zod'

/** POST /worktrees/validate: whether a worktree can be made like this. What is missing is not looked at. */
export const validateWorktreeRequestSchema = z.object({
  mode: z.enum(['new', 'existing']),
  /** Of the new branch, or the one to check out. Those of remotes are called `remotes/<remote>/<branch>`. */
  branchName: z.string().optional(),
  worktreeName: z.string().optional(),
})
export type ValidateWorktreeRequest = z.output<typeof validateWorktreeRequestSchema>

export const worktreeProblemsSchema = z.object({
  errors: z.array(z.object({
    code: z.enum(['branch_in_use', 'branch_exists', 'invalid_branch', 'worktree_exists']),
    message: z.string(),
  })),
})
export type WorktreeProblem = z.output<typeof worktreeProblemsSchema>['errors'][number]
