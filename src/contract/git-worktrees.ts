import { z } from 'zod'
import { hostRepositorySchema, sourceControlContextSchema } from './source-control'

/** A pull request to check out, as it was at the commit that the user has seen. */
export const pullCheckoutSchema = z.strictObject({
  /** The repository that it was made to. */
  context: sourceControlContextSchema,
  number: z.number().int().min(1),
  headSha: z.string().regex(/^[\da-f]{40,64}$/),
  head: z.string().min(1),
  /** Where that branch lies; null: its repository is gone. */
  headRepo: hostRepositorySchema.nullable(),
})
export type PullCheckout = z.output<typeof pullCheckoutSchema>

/** POST /worktrees. */
export const createWorktreeRequestSchema = z.object({
  /** "new": `branchName` begins at `startRef`. "existing": `existingBranch` is checked out. */
  mode: z.enum(['new', 'existing']),
  worktreeName: z.string().optional(),
  branchName: z.string().optional(),
  existingBranch: z.string().optional(),
  /** In place of a branch, with the mode "existing". */
  pull: pullCheckoutSchema.optional(),
  startRef: z.string().optional(),
  /** The branch that is meant where `startRef` is a commit. */
  createdFrom: z.string().optional(),
  /** Run in the new folder, one after the other in the same shell, until one fails. */
  setupCommands: z.array(z.string()).optional(),
  /** The new branch follows the one that it will be pushed to, where that is known. */
  setUpstream: z.literal(true).optional(),
  upstreamBranch: z.string().optional(),
  /** The checkout goes on after the answer. */
  returnAfterDirectoryCreated: z.literal(true).optional(),
  /** The same request sent again is answered with the worktree that the first one made. */
  requestId: z.string().max(100).optional(),
})
export type CreateWorktreeRequest = z.output<typeof createWorktreeRequestSchema>

/**
 * What the work of a stranger would start on this machine: plugins and servers of the agent, hooks of git, the project's setup. None of
 * it is there until the user has seen the list, and its digest is sent back.
 */
export const withheldParts = z.object({
  files: z.array(z.string()),
  commands: z.array(z.string()),
  /** The names of the project's variables, which its sessions and its setup would get. */
  variables: z.array(z.string()),
  digest: z.string(),
})
export type WithheldParts = z.output<typeof withheldParts>

/**
 * GET /worktrees/withheld, which POST allows. "checkout": left out of it, with git's hooks. "pull": the checkout has all that was allowed,
 * and a pull `from` that branch of a remote would bring these. Null: nothing waits.
 */
export const withheldPartsSchema = z.object({
  withheld: withheldParts.extend({ of: z.enum(['checkout', 'pull']), from: z.string().optional() }).nullable(),
})

export const allowWithheldSchema = z.object({ digest: z.string() })

/** POST /worktrees/validate: whether a worktree can be made like this. What is missing is not looked at. */
export const validateWorktreeRequestSchema = z.object({
  mode: z.enum(['new', 'existing']),
  /** Of the new branch, or the one to check out. Those of remotes are called `remotes/<remote>/<branch>`. */
  branchName: z.string().optional(),
  worktreeName: z.string().optional(),
})
export type ValidateWorktreeRequest = z.output<typeof validateWorktreeRequestSchema>

export const worktreeProblemsSchema = z.object({
  errors: z.array(
    z.object({
      code: z.enum(['branch_in_use', 'branch_exists', 'invalid_branch', 'worktree_exists']),
      message: z.string(),
      branch: z.string().optional(),
      /** Where it is checked out. */
      folder: z.string().optional(),
    }),
  ),
})
export type WorktreeProblem = z.output<typeof worktreeProblemsSchema>['errors'][number]

/**
 * POST /worktrees/snapshot keeps the whole state of a checkout, new files too, as a commit under this name, which outlives the
 * worktree. Index, files and branch stay as they are. A name that is used again gets the newer state; after a month it goes.
 */
export const snapshotRequestSchema = z.object({ ref: z.string().regex(/^refs\/morvalen\/[\w./-]+$/) })

export const worktreeSnapshotSchema = z.object({
  /** The commit that is checked out: the parent of the one with the state. */
  head: z.string(),
  commit: z.string(),
  /** The commit the worktree began at; `head` where nobody knows. */
  start: z.string(),
})
export type WorktreeSnapshot = z.output<typeof worktreeSnapshotSchema>

/** GET /worktrees/diff-stat: all that was done since the worktree began, committed or not. Null: this is the main checkout. */
export const worktreeDiffStatSchema = z.object({
  stat: z.object({ files: z.number(), insertions: z.number(), deletions: z.number() }).nullable(),
})
export type WorktreeDiffStat = z.output<typeof worktreeDiffStatSchema>['stat']
