import { z } from 'zod'

// The calls below /api/git.

// ---- worktrees

export const worktreeEntrySchema = z.object({
  path: z.string(),
  name: z.string(),
  branch: z.string(),
  worktreeRoot: z.string(),
  worktreeStatus: z.enum(['ready', 'pending', 'invalid', 'missing', 'not-a-repo']),
  headState: z.enum(['branch', 'detached', 'unborn']),
  worktreeSource: z.enum(['created-for-session', 'existing']),
  /** Nothing of a contributor's fork may run before the user said so. */
  provenance: z.object({ kind: z.literal('contributor-fork') }).optional(),
})
export type WorktreeEntry = z.output<typeof worktreeEntrySchema>

/** GET /worktrees. The main checkout is among them. */
export const worktreeListSchema = z.object({ worktrees: z.array(worktreeEntrySchema) })

/** GET /location: the main checkout of the repository, and the root of the checkout that holds the folder. */
export const gitLocationSchema = z.object({ projectDirectory: z.string(), worktreeRoot: z.string(), branch: z.string() })

/** How far a new worktree is. `lifecycleVersion` grows each time its path is created again. */
export const worktreeBootstrapSchema = z.object({
  /** "ready": the files stand; the setup may still run. */
  status: z.enum(['pending', 'ready', 'failed']),
  setup: z.enum(['none', 'running', 'done', 'failed']),
  error: z.string().optional(),
  lifecycleVersion: z.number(),
})
export type WorktreeBootstrap = z.output<typeof worktreeBootstrapSchema>

/** GET /worktrees/bootstrap. Null once the worktree is removed. */
export const worktreeBootstrapAnswerSchema = z.object({ bootstrap: worktreeBootstrapSchema.nullable() })
