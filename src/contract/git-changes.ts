import { z } from 'zod'
import { askedStateSchema } from './asked-state'
import { restoredChangesSchema } from './git-history'
import { withheldParts } from './git-worktrees'

// The calls below /api/git that change files, index, commits and branches of one checkout. Paths are relative to its top. All
// of them fail with git's own words in `error`; `code` is there where the window has something better to offer than these.

export const gitFailureCodes = [
  /** 409: local changes would be lost. */
  'uncommitted-changes',
  /** 409: a merge, rebase, cherry-pick or revert has to be finished first. */
  'operation-in-progress',
  /** 409: the repository is another one by now than the window showed. */
  'changed',
  /** 409: another git holds the index, or one that ended early has left its lock behind. */
  'locked',
  /** 409: git knows no name and e-mail address for the commit. */
  'no-identity',
] as const
export type GitFailureCode = (typeof gitFailureCodes)[number]

/**
 * GET /diff. Of a renamed file, `from` is the former path. `since`: everything that differs from that commit, staged or not; with
 * `until`, what differs between the two commits.
 */
export const gitDiffSchema = z.object({
  /** A patch; empty when nothing differs. */
  diff: z.string(),
  /** The diff was too long: it ends early, or its longest lines do. */
  isCut: z.boolean(),
  /** Nothing follows the last lines of the patch. */
  reachesEnd: z.literal(true).optional(),
})
export type GitDiff = z.output<typeof gitDiffSchema>

/**
 * GET /whole-diff: the same of all files that git knows, one patch after the other. `staged`, `since` and `until` as above; `commit`:
 * what that one changed.
 */

/** POST /stop ends the change of this checkout that is under way, with the hooks that it has started. */

const pathsSchema = z.array(z.string().min(1)).min(1)

/** POST /stage and /unstage. `isBulk`: nobody has chosen the single files. */
export const stageRequestSchema = z.object({ paths: pathsSchema, isBulk: z.boolean().optional() })

/**
 * POST /choose-side resolves a conflict for one side: with its lines where both have changed the same, with its whole file where that
 * is no text, or without the file if that side has none. Lines that were changed in it since the conflict came up refuse it with the
 * code "uncommitted-changes", unless `overwrite` is set.
 */
export const chooseSideRequestSchema = z.object({
  path: z.string().min(1),
  side: z.enum(['current', 'incoming']),
  overwrite: z.boolean().optional(),
  state: askedStateSchema,
})
export type ChooseSideRequest = z.output<typeof chooseSideRequestSchema>

/** POST /changes-state: the state of these changes; without `paths`, of all that a hard reset or an abort would cost. */
export const changesStateRequestSchema = z.object({ paths: pathsSchema.optional() })
export const changesStateSchema = z.object({ state: z.string() })

/** POST /revert */
export const revertRequestSchema = z.object({
  paths: pathsSchema,
  /** "all": as in the last commit. "working": as in the index. "staged": only the index goes back. */
  scope: z.enum(['all', 'working', 'staged']),
  state: askedStateSchema,
})
export type RevertRequest = z.output<typeof revertRequestSchema>
export type RevertScope = RevertRequest['scope']

/** POST /commit */
export const commitRequestSchema = z.object({
  /** May be empty only while a merge is in progress: git has written one. */
  message: z.string(),
  /** What the user saw that the commit will hold. Anything else in the index refuses it with the code "changed". */
  files: z.array(z.string()),
  /** Stages these files first, as they are now. */
  stage: z.boolean(),
  /** The last commit, when this one takes its place. It then may hold no files. */
  amend: z.string().optional(),
  /** The branch that the user saw, "HEAD" for none. Another one by now refuses it with the code "changed". */
  current: z.string().optional(),
})
export type CommitRequest = z.output<typeof commitRequestSchema>

/** The commit may have ended a merge. */
export const createdCommitSchema = restoredChangesSchema.extend({ commit: z.string(), branch: z.string() })
export type CreatedCommit = z.output<typeof createdCommitSchema>

/** PUT /author: who commits, for all repositories on the machine. */
export const gitAuthorSchema = z.object({ name: z.string().trim().min(1), email: z.string().trim().min(1) })
export type GitAuthor = z.output<typeof gitAuthorSchema>

/** POST /trust lets git read this repository though it belongs to another user of the machine. */

/** DELETE /lock removes what a git command that ended early left behind on the index. */

/** POST /branches: makes one and does not check it out. `startPoint` is a branch, a commit or "HEAD". */
export const createBranchRequestSchema = z.object({ name: z.string(), startPoint: z.string().optional() })
/** PUT /branches */
export const renameBranchRequestSchema = z.object({ oldName: z.string(), newName: z.string() })
/** PUT /branch-base: what the branch was made from, as far as comparisons go. GET tells it. */
export const noteBranchBaseRequestSchema = z.object({ branch: z.string(), base: z.string() })
/** DELETE /branches. Without `force` git keeps a branch that isn't merged. */
export const deleteBranchRequestSchema = z.object({ branch: z.string(), force: z.boolean().optional() })

/**
 * POST /checkout. A branch of a remote gets a local one that follows it; a commit detaches the head. The work of a stranger is refused with
 * the code "programs-unseen" and, as `withheld`, what it would start here. Once the user has seen that, its `digest` is sent along.
 */
export const checkoutRequestSchema = z.union([
  z.object({ branch: z.string(), digest: z.string().optional() }),
  z.object({ hash: z.string(), digest: z.string().optional() }),
  /** Begins at the commit that is checked out. It is made only if it can be checked out, too. `current` as for a commit. */
  z.object({ newBranch: z.string(), current: z.string().optional() }),
])
export const programsUnseen = z.object({ withheld: withheldParts })
export type CheckoutRequest = z.output<typeof checkoutRequestSchema>
