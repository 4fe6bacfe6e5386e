import { z } from 'zod'
import { askedStateSchema } from './asked-state'

// The calls below /api/git that look back in the history, and those that bring lines of it together. Failures are as in
// `git-changes.ts`.

// ---- looking back

/**
 * GET /history: a page of commits, newest first, children before their parents. `all=true`: those of all branches and tags.
 */
export const historyPageSchema = z.object({
  commits: z.array(
    z.object({
      hash: z.string(),
      /** The first is the branch it was committed on. */
      parents: z.array(z.string()),
      subject: z.string(),
      author: z.string(),
      /** Milliseconds. */
      time: z.number(),
      refs: z.array(z.object({ name: z.string(), kind: z.enum(['head', 'branch', 'remote', 'tag']) })),
    }),
  ),
  total: z.number(),
  /** Of the whole list. A page that was asked for with another one is refused with the code "changed". */
  version: z.string(),
})
export type HistoryPage = z.output<typeof historyPageSchema>
export type HistoryCommit = HistoryPage['commits'][number]
export type HistoryRef = HistoryCommit['refs'][number]

/** GET /commit: all of its message, and what it changed. A merge is compared with the branch it was made on. */
export const commitDetailsSchema = z.object({
  message: z.string(),
  email: z.string(),
  files: z.array(
    z.object({
      path: z.string(),
      /** Of a renamed or copied file. */
      from: z.string().optional(),
      /** Git's letter: A, C, D, M, R or T. */
      change: z.string(),
      insertions: z.number(),
      deletions: z.number(),
      isBinary: z.boolean(),
    }),
  ),
  /** The clone has no older commits: nobody knows what this one has changed, and `files` are all that it holds. */
  isEndOfClone: z.boolean().optional(),
})
export type CommitDetails = z.output<typeof commitDetailsSchema>
export type CommitFile = CommitDetails['files'][number]

/** GET /commit-diff answers the patch of one of these files, as GET /diff does. */

/**
 * GET /range-files: what the checked out branch has over the point where it left another one, with all that isn't committed yet. With
 * `head`, what that commit has over it.
 */
export const rangeFilesSchema = z.object({
  /** The point where the branch left the other one. GET /diff takes it as `since`. */
  start: z.string(),
  files: commitDetailsSchema.shape.files,
})
export type RangeFiles = z.output<typeof rangeFilesSchema>

/** GET /branch-base: the name of the branch that this one was made from. Null: git doesn't remember. */
export const branchBaseSchema = z.object({ base: z.string().nullable() })

/** GET /loose-commits: how many commits are on no branch and no tag, only under a detached head. The next checkout leaves them behind. */
export const looseCommitsSchema = z.object({ count: z.number() })

/** POST /init makes the folder a repository. */

// ---- bringing together

export const gitOperationSchema = z.enum(['merge', 'rebase', 'cherry-pick', 'revert'])
export type GitOperation = z.output<typeof gitOperationSchema>

/** `stash`: its name. Uncommitted changes wait in it meanwhile; after conflicts the status names it until it was brought back. */
const overStashSchema = z.object({
  stash: z.string().optional(),
  /** The branch that the user saw, "HEAD" for none. Another one by now refuses it with the code "changed". */
  current: z.string().optional(),
})
/** POST /merge and /rebase (`onto`). A branch, one of a remote as `remotes/<remote>/<branch>`, or a commit. */
export const mergeRequestSchema = overStashSchema.extend({
  branch: z.string(),
  /** The same branch, where this stands in for a sync: it refuses what a sync would not bring back, with the code of that. */
  from: z.object({ remote: z.string(), branch: z.string() }).optional(),
})
export const rebaseRequestSchema = overStashSchema.extend({ onto: z.string() })
/** POST /cherry-pick and /revert-commit. */
export const applyCommitRequestSchema = overStashSchema.extend({ hash: z.string() })

/** Of whatever may end an operation. */
export const restoredChangesSchema = z.object({
  /** Why the changes that were stashed for it are still there, though nothing is in progress. */
  restoreFailure: z.string().optional(),
})

export const mergeResultSchema = restoredChangesSchema.extend({
  /** The operation stays in progress. */
  conflict: z.boolean(),
  conflictFiles: z.array(z.string()),
  /** Everything was here already. */
  isUnchanged: z.literal(true).optional(),
})
export type MergeResult = z.output<typeof mergeResultSchema>

/**
 * POST /operation/continue answers a `MergeResult`, POST /operation/abort what has become of stashed changes. Another one in progress
 * refuses it: "changed".
 */
export const operationRequestSchema = z.object({ operation: gitOperationSchema.or(z.literal('bisect')), state: askedStateSchema })

/** POST /reset moves the branch. "soft" keeps index and files, "mixed" the files; "hard" drops all changes. */
export const resetRequestSchema = z.object({
  hash: z.string(),
  mode: z.enum(['soft', 'mixed', 'hard']),
  /** As `current` above. */
  branch: z.string(),
  state: askedStateSchema,
})
export type ResetRequest = z.output<typeof resetRequestSchema>

/** GET /conflict-details, for an agent that is to resolve them. */
export const conflictDetailsSchema = z.object({
  operation: gitOperationSchema,
  /** The commit that could not be applied. */
  headInfo: z.string(),
  statusPorcelain: z.string(),
  unmergedFiles: z.array(z.string()),
  diff: z.string(),
})
export type ConflictDetails = z.output<typeof conflictDetailsSchema>

// ---- stashes

/** GET /stashes: newest first. Each new one moves the numbers of the others, so they are known by their commits. */
export const stashesSchema = z.object({
  stashes: z.array(
    z.object({
      commit: z.string(),
      /** Empty when none was given. */
      message: z.string(),
      /** Where it was made; "" when no branch was checked out. */
      branch: z.string(),
      time: z.number(),
      /** How many files differ in it, untracked ones too. Missing where they weren't counted: of many stashes only the newest are. */
      fileCount: z.number().optional(),
    }),
  ),
})
export type GitStash = z.output<typeof stashesSchema>['stashes'][number]

/** POST /stashes. Untracked files go along. */
export const createStashRequestSchema = z.object({ message: z.string().optional() })
/** `commit` is null when there was nothing to stash. */
export const createdStashSchema = z.object({ commit: z.string().nullable() })

/** POST /stashes/apply, /stashes/pop and /stashes/drop. A pop that conflicts keeps the stash, and fails. */
export const stashRequestSchema = z.object({ commit: z.string() })

// ---- moving the commits of a worktree to another branch

/** A cherry-pick that has stopped. It waits in a folder of its own, and survives restarts. */
const waitingPickSchema = z.object({
  /** Where its files are. */
  directory: z.string(),
  sourceBranch: z.string(),
  targetBranch: z.string(),
  /** The commit that stopped it, while there is one. */
  currentCommit: z.string().optional(),
  /** No window shows it any more, but phone apps from before take no answer without it. */
  remainingCount: z.number(),
  unmergedFiles: z.array(z.string()),
})
export type WaitingPick = z.output<typeof waitingPickSchema>

/** GET /integration, with the two branches. */
export const integrationSchema = z.object({
  /** What the target lacks, oldest first. Merges, and changes that it has from elsewhere, don't count. */
  commits: z.array(z.object({ hash: z.string(), subject: z.string() })),
  /** Where the target is checked out: its files change too. */
  targetDirectory: z.string().optional(),
  /** From the source, to whichever target. */
  waiting: waitingPickSchema.optional(),
})
export type Integration = z.output<typeof integrationSchema>

/** POST /integration moves exactly these commits; others than these by now refuse it: "changed". */
export const integrateRequestSchema = z.object({ sourceBranch: z.string(), targetBranch: z.string(), commits: z.array(z.string()).min(1) })
/** POST /integration/continue and /integration/abort. */
export const waitingPickRequestSchema = z.object({ directory: z.string() })

/** "moved": how many commits are on the target now. */
export const integrationResultSchema = z.object({ moved: z.number().optional(), waiting: waitingPickSchema.optional() })
export type IntegrationResult = z.output<typeof integrationResultSchema>
