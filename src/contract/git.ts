import { z } from 'zod'
import { askedStateSchema } from './asked-state'

// The calls below /api/git.

// ---- the state of a repository

const lineCountsSchema = z.record(z.string(), z.object({ insertions: z.number(), deletions: z.number() }))
export type LineCounts = z.output<typeof lineCountsSchema>

/** GET /line-counts: of text files, by path. It takes longer than finding the changed files, so it is a question of its own. */
export const changedLinesSchema = z.object({ staged: lineCountsSchema, working: lineCountsSchema })
export type ChangedLines = z.output<typeof changedLinesSchema>

export type ChangedFile = {
  path: string
  /** One of git's letters each: " " unchanged, "?" untracked. An unmerged file has "U" in both. */
  index: string
  working_dir: string
  /** The former path of a renamed file. */
  from?: string
  /** A repository of its own. Git can stage the commit of a "submodule"; of a "repository" it can take nothing. */
  nested?: 'submodule' | 'repository'
  /** Of a submodule in conflict that was never fetched here. There is only its commit to choose. */
  isEmpty?: boolean
  /** Of an unmerged file that only the other side has: "current" is what was checked out, "incoming" what is brought to it. */
  missingIn?: ConflictSide
}
export type ConflictSide = 'current' | 'incoming'

/** Written out, as a schema takes ten times as long: thousands of changed files may be read again every few seconds. */
function isChangedFile(value: unknown): value is ChangedFile {
  if (typeof value !== 'object' || value === null) return false
  const { path, index, working_dir: working, from, nested, isEmpty, missingIn } = value as Record<string, unknown>
  return (
    typeof path === 'string' &&
    typeof index === 'string' &&
    typeof working === 'string' &&
    (from === undefined || typeof from === 'string') &&
    (nested === undefined || nested === 'submodule' || nested === 'repository') &&
    (isEmpty === undefined || typeof isEmpty === 'boolean') &&
    (missingIn === undefined || missingIn === 'current' || missingIn === 'incoming')
  )
}

/** GET /status. Paths are relative to the top of the repository. */
export const gitStatusSchema = z.object({
  /** "HEAD" when no branch is checked out. */
  current: z.string(),
  /** The last commit. Null before the first one. */
  commit: z.string().nullable(),
  tracking: z.string().nullable(),
  ahead: z.number(),
  behind: z.number(),
  /** Where the commits of this branch go, whatever it follows. Missing: the user has to choose. */
  pushPlace: z
    .object({
      remote: z.string(),
      branch: z.string(),
      /** Missing: the remote has no such branch yet. */
      distance: z.object({ ahead: z.number(), behind: z.number() }).optional(),
      /** With the next push. What the branch follows now is none, or only what it was begun from. */
      isToBeFollowed: z.literal(true).optional(),
    })
    .optional(),
  /** Against the main branch of the repository that this one is a fork of, unless the branch follows that. */
  upstreamComparison: z.object({ remote: z.string(), branch: z.string(), ahead: z.number(), behind: z.number() }).optional(),
  isClean: z.boolean(),
  files: z.custom<ChangedFile[]>((value) => Array.isArray(value) && value.every(isChangedFile)),
  /** What was begun and is not finished. */
  attentionReason: z.enum(['merge', 'rebase', 'cherry-pick', 'revert', 'bisect']).optional(),
  /** What is merged: a branch or a commit. */
  mergeInProgress: z.object({ head: z.string(), message: z.string().optional() }).optional(),
  rebaseInProgress: z.object({ headName: z.string().optional(), onto: z.string().optional() }).optional(),
  /** Missing when there are none, or git is too old to say. */
  stashCount: z.number().optional(),
  /** The commit of a stash that was made for a merge or the like, and has still to come back. */
  waitingStash: z.string().optional(),
  /** Why that could not come back when it was tried last. */
  stashHindrance: z.string().optional(),
  /** Commits that have stopped on their way to another branch, and where they wait. `from`: told there, else they are of this branch. */
  waitingPick: z
    .object({ directory: z.string(), targetBranch: z.string(), from: z.object({ directory: z.string(), branch: z.string() }).optional() })
    .optional(),
  /** Another text as soon as any branch or tag has changed. */
  refs: z.string().optional(),
  /** Another text as soon as there may be other changed lines. */
  linesVersion: z.string().optional(),
})
export type GitStatus = z.output<typeof gitStatusSchema>

/** What a merge would mix with. It leaves new files alone, and submodules as they are. */
export function hasUncommittedChanges({ files }: Pick<GitStatus, 'files'>): boolean {
  return files.some(({ index, nested }) => index !== '?' && !(nested && index === ' '))
}

/** GET /ignored: the first of the files that git ignores, and how many there are. A whole folder is one entry, and ends in "/". */
export const ignoredFilesSchema = z.object({
  paths: z.array(z.string()),
  count: z.number(),
  /** Without the folders of packages and builds, which can be made again. */
  uniqueCount: z.number().optional(),
})
export type IgnoredFiles = z.output<typeof ignoredFilesSchema>

/** GET /branches. Those of remotes are called `remotes/<remote>/<branch>`. */
export const gitBranchesSchema = z.object({
  current: z.string(),
  all: z.array(z.string()),
  branches: z.record(
    z.string(),
    z.object({
      commit: z.string(),
      tracking: z.string().optional(),
      /** The remote that `tracking` begins with. Missing when that is a local branch. */
      trackedRemote: z.string().optional(),
      ahead: z.number().optional(),
      behind: z.number().optional(),
      /** The other folder in which it is checked out: git allows only one. */
      worktree: z.string().optional(),
    }),
  ),
  /** By remote. */
  defaultBranches: z.record(z.string(), z.string()),
  /** Which branch the current one was made from, where somebody has chosen it. It may be gone by now. */
  createdFromBranch: z.string().optional(),
})
export type GitBranches = z.output<typeof gitBranchesSchema>

/** POST /unpushed-counts: how many commits of each of these local branches no remote has. Those of a repository without remotes aren't counted. */
export const unpushedRequestSchema = z.object({ branches: z.array(z.string()).max(5) })
export const unpushedCountsSchema = z.object({ counts: z.record(z.string(), z.number()) })

/** GET /log: newest first, children before their parents. */
export const gitLogSchema = z.object({
  all: z.array(
    z.object({
      hash: z.string(),
      /** The first line of the message; `body` is the rest. */
      message: z.string(),
      body: z.string(),
      author_name: z.string(),
      /** ISO 8601. */
      date: z.string(),
      /** "HEAD -> main, origin/main, tag: v1" */
      refs: z.string(),
      /** The first is the branch it was committed on. */
      parents: z.array(z.string()),
    }),
  ),
})
export type GitLog = z.output<typeof gitLogSchema>
// ---- worktrees

export const worktreeEntrySchema = z.object({
  path: z.string(),
  name: z.string(),
  branch: z.string(),
  worktreeRoot: z.string(),
  worktreeStatus: z.enum(['ready', 'pending', 'invalid', 'missing', 'not-a-repo']),
  headState: z.enum(['branch', 'detached', 'unborn']),
  worktreeSource: z.enum(['created-for-session', 'existing']),
  /** The main checkout of the repository. */
  isMain: z.literal(true).optional(),
  /** The checkout that the asked folder lies in. */
  isOwn: z.literal(true).optional(),
  /**
   * The place of the asked folder in this checkout; the nearest above where that lacks it. Empty for a bare repository, which has no
   * files. An older server doesn't tell.
   */
  folder: z.string().optional(),
  /** It was made for the asked folder. Others can have the same place in it. */
  isForFolder: z.literal(true).optional(),
  /** The files of the worktree are there, and the project's setup commands still run. */
  isBeingSetUp: z.literal(true).optional(),
  /** The commit it began at; missing where nobody knows. */
  startCommit: z.string().optional(),
  /** Nothing of a contributor's fork may run before the user said so. */
  provenance: z.object({ kind: z.literal('contributor-fork') }).optional(),
})
export type WorktreeEntry = z.output<typeof worktreeEntrySchema>

/** GET /worktrees. The main checkout is among them. */
export const worktreeListSchema = z.object({ worktrees: z.array(worktreeEntrySchema) })

/** GET /location: the main checkout of the repository, and the root of the checkout that holds the folder. */
export const gitLocationSchema = z.object({ projectDirectory: z.string(), worktreeRoot: z.string(), branch: z.string() })
export type GitLocation = z.output<typeof gitLocationSchema>

export const mostProjectRepositories = 20

/** POST /project-repositories: one question about many folders. */
export const projectRepositoriesRequestSchema = z.object({ directories: z.array(z.string()).max(mostProjectRepositories) })

const projectRepositorySchema = z.object({
  /** Exactly as it was sent. */
  directory: z.string(),
  /** Where it leads over links. An older server doesn't tell. */
  realFolder: z.string().optional(),
  /** Missing when the folder lies in no repository. */
  repository: gitLocationSchema
    .extend({
      ...worktreeListSchema.shape,
      /** As the folder's own path names it: where that leads over a link, this one does, too. */
      worktreeRoot: z.string(),
      /** The folder as git names it, from there. Empty for the root itself. */
      pathInWorktree: z.string().default(''),
    })
    .optional(),
  /** Nothing could be read of the folder. */
  error: z.string().optional(),
})
export type ProjectRepository = z.output<typeof projectRepositorySchema>
export const projectRepositoriesSchema = z.object({ projects: z.array(projectRepositorySchema) })

/** How far a new worktree is. `lifecycleVersion` grows each time its path is created again. */
export const worktreeBootstrapSchema = z.object({
  /** "ready": the files stand; the setup may still run. */
  status: z.enum(['pending', 'ready', 'failed']),
  setup: z.enum(['none', 'running', 'done', 'failed']),
  error: z.string().optional(),
  lifecycleVersion: z.number(),
  /** The commit it began at; missing for a worktree that somebody else made. */
  startCommit: z.string().optional(),
  /** The branch that was chosen for that. */
  createdFrom: z.string().optional(),
  /** The branch that was made with it. */
  ownBranch: z.string().optional(),
  /** The worktree holds the work of a stranger, and what that would start is kept back (GET /worktrees/withheld). */
  withheld: z.object({ commands: z.array(z.string()).default([]) }).optional(),
})
export type WorktreeBootstrap = z.output<typeof worktreeBootstrapSchema>

/** GET /worktrees/bootstrap, of any folder in a worktree. Null once that is removed. */
export const worktreeBootstrapAnswerSchema = z.object({ bootstrap: worktreeBootstrapSchema.nullable() })

/** The answer to POST /worktrees. */
export const createdWorktreeSchema = z.object({
  name: z.string(),
  /** Another one than the one asked for when that name was taken. */
  branch: z.string(),
  path: z.string(),
  /** The place in it of the folder that it was made for. An older server doesn't tell. */
  folder: z.string().optional(),
  directoryCreated: z.literal(true),
  bootstrapStatus: worktreeBootstrapSchema,
  /** The worktree began at what this machine knew of the remote branch. */
  sourceFetchFailed: z.literal(true).optional(),
  sourceFetchReason: z.enum(['access', 'network']).optional(),
  /** The new name of a local branch that was in the way. */
  branchBackup: z.string().optional(),
})
export type CreatedWorktree = z.output<typeof createdWorktreeSchema>

/** GET /worktrees/state: changes with all that would be lost with the worktree. Null: that can't be read. */
export const worktreeStateSchema = z.object({
  state: z.string().nullable(),
  /** The commits that no other branch, remote or tag holds. Null where they can't be counted. */
  ownCommits: z.number().nullable(),
  /** The commits of its submodules that were never pushed. A worktree has copies of its own, which go with it. */
  submoduleCommits: z.number(),
})
export type WorktreeState = z.output<typeof worktreeStateSchema>

/**
 * DELETE /worktrees. `directory` is the worktree; the query names the project. Only who has just made the worktree may leave the
 * `state` out.
 */
export const removeWorktreeRequestSchema = z.object({
  directory: z.string(),
  deleteLocalBranch: z.boolean(),
  /** Also the branch that it was made with, where another one has been checked out since that holds all of its commits. */
  deleteOwnBranch: z.boolean().optional(),
  /** Nobody was asked: no session may be at work there. */
  onlyIfIdle: z.literal(true).optional(),
  /** What is archived with it, unless it works elsewhere by then. The window that asks may be gone before that. */
  sessions: z.array(z.string()).optional(),
  state: askedStateSchema,
})
export type RemoveWorktreeRequest = z.output<typeof removeWorktreeRequestSchema>

export const gitSuccessSchema = z.object({ success: z.boolean() })
/** `hasLeftFiles`: it is no worktree any more, but some of its files could not be deleted. */
export const removedWorktreeSchema = gitSuccessSchema.extend({ hasLeftFiles: z.boolean().optional() })
