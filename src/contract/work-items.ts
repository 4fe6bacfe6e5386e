import { z } from 'zod'
import { accountRefSchema, instanceSchema } from './source-control'

// Issues and pull requests at the host of a folder's repository: the calls below /api/source-control/work. GitHub and GitLab have the
// same form; a merge request is called a pull request here. All calls name a folder. Which repository that is, and whose account reads
// and writes there, is the server's knowledge. The server mends odd fields of a host: one of them must not fail a list.

export const hostProjectSchema = z.object({
  /** A user or an organisation; at GitLab the path of the group. */
  owner: z.string(),
  name: z.string(),
})
export type HostProject = z.output<typeof hostProjectSchema>

export const personSchema = z.object({
  /** What the host knows them by, for changes. */
  id: z.string(),
  username: z.string(),
  avatarUrl: z.string().optional(),
})
export type HostPerson = z.output<typeof personSchema>

/** `color`: six hexadecimal digits, without "#". */
export const labelSchema = z.object({ name: z.string(), color: z.string() })
export type HostLabel = z.output<typeof labelSchema>

// ---- where

export const mergeMethodSchema = z.enum(['merge', 'squash', 'rebase'])
export type MergeMethod = z.output<typeof mergeMethodSchema>

/**
 * GET /place?directory=: what is known without waiting for the host, and after the first time while it is away. `host` null: no remote
 * leads to one that is known. `account` null: nobody is signed in there.
 */
export const hostPlaceSchema = z.object({
  host: instanceSchema.nullable(),
  account: accountRefSchema.extend({ username: z.string(), avatarUrl: z.string().optional() }).nullable(),
  /** The repository behind `remoteName`. */
  project: hostProjectSchema.nullable(),
  remoteName: z.string().nullable(),
  /** What it was forked from. Issues and pull requests are mostly there. */
  upstream: hostProjectSchema.nullable(),
})
export type HostPlace = z.output<typeof hostPlaceSchema>

/** Names one issue or pull request wherever that is. */
export const itemRefSchema = z.object({
  kind: z.enum(['issue', 'pull']),
  project: hostProjectSchema,
  number: z.number().int().positive(),
})
export type ItemRef = z.output<typeof itemRefSchema>

export function itemKey({ kind, project, number }: ItemRef): string {
  return `${kind}:${project.owner}/${project.name}#${number}`.toLowerCase()
}

// ---- checks

export const checksSummarySchema = z.object({
  state: z.enum(['success', 'failure', 'pending', 'unknown']),
  total: z.number(),
  success: z.number(),
  failure: z.number(),
  pending: z.number(),
})
export type ChecksSummary = z.output<typeof checksSummarySchema>

const runTimes = { startedAt: z.string().nullable(), completedAt: z.string().nullable() }
/** "neutral" and "skipped" say nothing about the work. "stale": the host has given up on it. */
const outcomeSchema = z.enum(['queued', 'running', 'success', 'failure', 'cancelled', 'neutral', 'skipped', 'stale'])
export type CheckOutcome = z.output<typeof outcomeSchema>

export const checkRunSchema = z.object({
  id: z.string(),
  name: z.string(),
  workflow: z.string().nullable(),
  outcome: outcomeSchema,
  ...runTimes,
  url: z.string().nullable(),
  title: z.string(),
  summary: z.string(),
  /** The end of a long one. */
  text: z.string(),
  steps: z.array(z.object({ name: z.string(), number: z.number().nullable(), outcome: outcomeSchema, ...runTimes })),
  annotations: z.array(z.object({
    title: z.string(),
    level: z.string(),
    message: z.string(),
    path: z.string().nullable(),
    startLine: z.number().nullable(),
    endLine: z.number().nullable(),
  })),
  /** Of all, also those left out here. */
  annotationCount: z.number(),
})
export type CheckRun = z.output<typeof checkRunSchema>

/** GET /checks?directory=&owner=&name=&number= */
export const checksSchema = z.object({ headSha: z.string(), summary: checksSummarySchema, runs: z.array(checkRunSchema) })
export type Checks = z.output<typeof checksSchema>

// ---- items

/** Whether it can be merged, as the host says. "blocked": a rule is not met, such as a missing review. */
export const mergeabilitySchema = z.enum(['clean', 'conflicts', 'blocked', 'behind', 'unstable', 'unknown'])

const pullFields = {
  isDraft: z.boolean(),
  head: z.string(),
  base: z.string(),
  headSha: z.string(),
  /** Null: its repository is gone. */
  headProject: hostProjectSchema.nullable(),
}

export const workItemSchema = itemRefSchema.extend({
  title: z.string(),
  url: z.string(),
  /** Of issues "completed" and "not_planned" are closed ones; of pull requests "closed" ones were not merged. */
  state: z.enum(['open', 'closed', 'merged', 'completed', 'not_planned']),
  author: personSchema.nullable(),
  createdAt: z.string(),
  updatedAt: z.string(),
  labels: z.array(labelSchema),
  commentCount: z.number(),
  /** At most 20,000 characters in lists. */
  body: z.string(),
  isBodyCut: z.boolean(),
  /** Null for an issue. */
  pull: z.object(pullFields).nullable(),
})
export type WorkItem = z.output<typeof workItemSchema>

export const itemFilterSchema = z.object({
  kind: z.enum(['issue', 'pull']),
  state: z.enum(['open', 'closed', 'merged', 'all']),
  /** "reviewer": pull requests that wait for a review of mine. */
  people: z.enum(['any', 'author', 'assignee', 'reviewer']),
})
export type ItemFilter = z.output<typeof itemFilterSchema>

/**
 * GET /items?directory=&kind=&state=&people=&query=&cursor=&fresh=1: of the repository and of what it was forked from, the last changed
 * first. A query that is a number or an address finds that item, whatever the filter says; one of another host or project finds none.
 */
export const itemPageSchema = z.object({ items: z.array(workItemSchema), cursor: z.string().nullable() })
export type ItemPage = z.output<typeof itemPageSchema>

export const commentSchema = z.object({
  id: z.string(),
  author: personSchema.nullable(),
  body: z.string(),
  createdAt: z.string(),
  url: z.string(),
  path: z.string().nullable(),
  line: z.number().nullable(),
  /** The comment is a verdict; its text may be empty. */
  verdict: z.enum(['approved', 'changes_requested']).nullable(),
})
export type HostComment = z.output<typeof commentSchema>

export const threadSchema = z.object({
  id: z.string(),
  isResolved: z.boolean(),
  canResolve: z.boolean(),
  canReply: z.boolean(),
  replies: z.array(commentSchema),
})
export type HostThread = z.output<typeof threadSchema>

/** GET /item?directory=&kind=&owner=&name=&number=&fresh=1 */
export const itemDetailSchema = z.object({
  item: workItemSchema,
  /** The newest 50, the oldest first. With the first one of a thread come its replies. */
  comments: z.array(commentSchema.extend({ thread: threadSchema.nullable() })),
  commentTotal: z.number(),
  /** Null for an issue. */
  pull: z.object({
    additions: z.number(),
    deletions: z.number(),
    changedFiles: z.number(),
    reviewDecision: z.enum(['approved', 'changes_requested', 'review_required']).nullable(),
    reviewers: z.array(personSchema),
    checks: checksSummarySchema.nullable(),
    mergeability: mergeabilitySchema,
    /** What the account may do now, the usual way first. Empty: it can't merge. */
    mergeMethods: z.array(mergeMethodSchema),
    canStartThread: z.boolean(),
    commits: z.array(z.object({ sha: z.string(), headline: z.string(), author: z.string(), committedAt: z.string(), url: z.string() })),
    commitTotal: z.number(),
  }).nullable(),
})
export type ItemDetail = z.output<typeof itemDetailSchema>

/**
 * GET /text?directory=&kind=&owner=&name=&number=&diff=1: an item as the agent gets it, freshly read. Strangers have written it, so it
 * stands between marks that say so, and without comments that nobody sees.
 */
export const itemTextSchema = z.object({
  item: workItemSchema,
  text: z.string(),
  /** What is missing in a text that would have been longer than 100,000 characters. */
  missing: z.array(z.enum(['comments', 'diff', 'files', 'body'])),
})
export type ItemText = z.output<typeof itemTextSchema>

/** GET /labels, /reviewers and /bases with directory=&owner=&name= */
export const labelChoicesSchema = z.object({ labels: z.array(labelSchema) })
export const reviewerChoicesSchema = z.object({ reviewers: z.array(personSchema) })
export const baseChoicesSchema = z.object({ branches: z.array(z.string()), defaultBranch: z.string() })

// ---- pull requests of branches

export const pullStatusSchema = itemRefSchema.extend({
  title: z.string(),
  url: z.string(),
  state: z.enum(['open', 'closed', 'merged']),
  ...pullFields,
  mergeability: mergeabilitySchema,
  checks: checksSummarySchema.nullable(),
})
export type PullStatus = z.output<typeof pullStatusSchema>

export const mostBranches = 100

/**
 * POST /pull-statuses: the pull requests of branches, asked of each host in few questions. Only those that come from the branch's own
 * remote; ended ones only if they ended after the branch was made. `isFresh`: nothing from memory.
 */
export const pullStatusesQuestionSchema = z.strictObject({
  branches: z.array(z.strictObject({ directory: z.string(), branch: z.string() })).max(mostBranches),
  isFresh: z.boolean().optional(),
})

export const branchPullSchema = z.object({
  directory: z.string(),
  branch: z.string(),
  /** Null: it has none. */
  pull: pullStatusSchema.nullable(),
  /** It could not be asked for; what was known stays. */
  problem: z.string().optional(),
  /** When the host said so, in milliseconds. An older answer changes nothing. */
  fetchedAt: z.number(),
})
export type BranchPull = z.output<typeof branchPullSchema>

export const pullStatusesSchema = z.object({
  branches: z.array(branchPullSchema),
  /** The host answers no more questions until then, in milliseconds. */
  pausedUntil: z.number().optional(),
})

// ---- changes

/** Every change has a key of its own. Sent once more after a lost answer, it does nothing twice, and answers what it did. */
const changeFields = {
  directory: z.string().min(1),
  key: z.string().min(8),
  /** Whom the user has seen as the one who writes. Refused with the code "ACCOUNT_CHANGED" when that is another one by now. */
  accountId: z.string().min(1),
}

/** POST /pulls */
export const newPullSchema = z.strictObject({
  ...changeFields,
  /** The repository itself, or what it was forked from. */
  target: hostProjectSchema,
  /** A branch that is published already. */
  head: z.string().min(1),
  base: z.string().min(1),
  title: z.string().trim().min(1),
  body: z.string(),
  isDraft: z.boolean(),
})
export const newPullResultSchema = z.object({ pull: pullStatusSchema })

export const itemChangeSchema = z.discriminatedUnion('type', [
  z.strictObject({ type: z.literal('comment'), body: z.string().min(1) }),
  z.strictObject({ type: z.literal('start-thread'), body: z.string().min(1) }),
  z.strictObject({ type: z.literal('reply'), threadId: z.string(), body: z.string().min(1) }),
  z.strictObject({ type: z.literal('resolve'), threadId: z.string(), isResolved: z.boolean() }),
  z.strictObject({ type: z.literal('state'), state: z.enum(['open', 'closed']) }),
  /** Applied to what is there by then. */
  z.strictObject({ type: z.literal('labels'), add: z.array(z.string()), remove: z.array(z.string()) }),
  z.strictObject({ type: z.literal('reviewers'), add: z.array(z.string()), remove: z.array(z.string()) }),
  z.strictObject({ type: z.literal('ready') }),
  /** `headSha`: the commits that the user has seen. Refused with the code "HEAD_MOVED" when there are others. */
  z.strictObject({ type: z.literal('review'), verdict: z.enum(['approve', 'request-changes']), body: z.string(), headSha: z.string() }),
  z.strictObject({ type: z.literal('merge'), method: mergeMethodSchema, headSha: z.string() }),
])
export type ItemChange = z.output<typeof itemChangeSchema>

/** POST /change */
export const itemChangeRequestSchema = z.strictObject({ ...changeFields, item: itemRefSchema, change: itemChangeSchema })
export const itemChangeResultSchema = z.object({
  /** What the host says about something that it did only in part, such as a verdict without its text. */
  notice: z.string().optional(),
})
