import { z } from 'zod'
import { hostRepositorySchema, instanceSchema, sourceControlContextSchema } from './source-control'

// Issues and pull requests at GitHub and GitLab, where the latter are called merge requests: the calls below /api/source-control
// that only read. Each sends a `SourceControlContext`; whatever belongs to another repository, such as the one that this was forked
// from, is read with that one in the context. The reading GET calls send it as their query, with what is named beside each.
// What was read less than half a minute ago is answered again, unless `fresh=1` stands in the query.
// Failures: "ACCOUNT_UNAVAILABLE", "ACCOUNT_SWITCHED" and "AUTHENTICATION_REQUIRED" ask for another account, "HOST_UNREACHABLE" and
// "RATE_LIMITED" for patience. "NOT_FOUND": it isn't there, or not for this account.

export const trackerPersonSchema = z.object({ login: z.string(), avatarUrl: z.string().optional() })
export type TrackerPerson = z.output<typeof trackerPersonSchema>

export const trackerLabelSchema = z.object({
  name: z.string(),
  /** Six digits, such as "d73a4a". */
  color: z.string(),
})
export type TrackerLabel = z.output<typeof trackerLabelSchema>

// ---- lists

const referenceFields = {
  provider: z.enum(['github', 'gitlab']),
  number: z.number().int().min(1),
  title: z.string(),
  url: z.string(),
  /** The first 20,000 characters of the text. */
  body: z.string(),
  bodyTruncated: z.boolean(),
  createdAt: z.string().nullable(),
  updatedAt: z.string().nullable(),
  author: trackerPersonSchema.nullable(),
  labels: z.array(trackerLabelSchema),
  /** The first ten. */
  assignees: z.array(trackerPersonSchema),
  commentCount: z.number(),
  /** "upstream": the repository that the one asked about was forked from. */
  sourceRepo: hostRepositorySchema.extend({ source: z.enum(['origin', 'upstream']) }),
}

export const repositoryReferenceSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('issue'),
    ...referenceFields,
    /** GitLab knows no "not_planned". */
    state: z.enum(['open', 'completed', 'not_planned']),
  }),
  z.object({
    kind: z.literal('pull'),
    ...referenceFields,
    state: z.enum(['open', 'closed', 'merged']),
    draft: z.boolean(),
    head: z.string(),
    base: z.string(),
    headSha: z.string(),
    /** Null: the repository of its branch is gone, or may not be seen. */
    headRepo: hostRepositorySchema.extend({ url: z.string() }).nullable(),
  }),
])
export type RepositoryReference = z.output<typeof repositoryReferenceSchema>
export type IssueReference = Extract<RepositoryReference, { kind: 'issue' }>
export type PullReference = Extract<RepositoryReference, { kind: 'pull' }>

export const issueStates = ['open', 'completed', 'not_planned', 'all'] as const
export const pullStates = ['open', 'merged', 'closed', 'all'] as const
export const trackerPeople = ['any', 'created', 'assigned', 'mentioned', 'review-requested'] as const

/**
 * GET /references with `kind`, `state`, `people`, `query` and `cursor`. Those of a fork and of what it was forked from come together,
 * the newest change first. A `query` such as "#12", or the address of an item, finds exactly that one, whatever its state: in a fork the one
 * of either.
 */
export const referenceQuerySchema = z.object({
  kind: z.enum(['issue', 'pull']),
  state: z.enum(['open', 'completed', 'not_planned', 'merged', 'closed', 'all']).default('open'),
  /** "review-requested" is for pull requests. */
  people: z.enum(trackerPeople).default('any'),
  query: z.string().default(''),
  cursor: z.string().optional(),
})
export type ReferenceQuery = z.output<typeof referenceQuerySchema>

export const referencePageSchema = z.object({
  items: z.array(repositoryReferenceSchema),
  /** For the next page; null: there is none. */
  cursor: z.string().nullable(),
  /** The repository that this was forked from, whose items this account may not read. Empty: the host doesn't even name it. */
  hiddenUpstream: z.string().optional(),
})
export type ReferencePage = z.output<typeof referencePageSchema>

// ---- one item

export const ciSummarySchema = z.object({
  state: z.enum(['success', 'failure', 'pending', 'unknown']),
  total: z.number(),
  success: z.number(),
  failure: z.number(),
  pending: z.number(),
})
export type CiSummary = z.output<typeof ciSummarySchema>

const commentFields = {
  author: trackerPersonSchema.nullable(),
  body: z.string(),
  createdAt: z.string().nullable(),
  url: z.string(),
  /** Where in the change it stands. */
  path: z.string().nullable(),
  line: z.number().nullable(),
  /** The verdict that the comment came with. */
  review: z.enum(['approved', 'changes_requested', 'commented', 'dismissed']).nullable(),
}
const trackerReplySchema = z.object(commentFields)
export const trackerCommentSchema = trackerReplySchema.extend({
  /** The comment begins a conversation that can be answered and settled. */
  thread: z
    .object({
      id: z.string(),
      resolved: z.boolean(),
      canResolve: z.boolean(),
      canReply: z.boolean(),
      replies: z.array(trackerReplySchema),
      /** How many earlier ones are missing. */
      missingReplies: z.number().optional(),
    })
    .optional(),
})
export type TrackerComment = z.output<typeof trackerCommentSchema>

/** Of the comment, or of the last reply to it. */
export function lastChangeOf({ createdAt, thread }: TrackerComment): string | null {
  return thread?.replies.at(-1)?.createdAt ?? createdAt
}

export const reviewerSchema = trackerPersonSchema.extend({ id: z.string() })
export type Reviewer = z.output<typeof reviewerSchema>

const mergeFields = {
  /** Null: the host hasn't found out yet. */
  mergeable: z.boolean().nullable(),
  /** "dirty": there are conflicts. "blocked": a rule of the repository is not met. "unstable": checks fail that may. */
  mergeableState: z.enum(['clean', 'dirty', 'blocked', 'behind', 'unstable', 'unknown']),
  checks: ciSummarySchema.nullable(),
}

export const pullDetailSchema = z.object({
  ...mergeFields,
  reviewDecision: z.enum(['approved', 'changes_requested', 'review_required']).nullable(),
  /** Who was asked for a review, and who has given one. `isAsked`: they can be taken off. */
  reviewers: z.array(reviewerSchema.extend({ isAsked: z.boolean() })),
  additions: z.number(),
  deletions: z.number(),
  changedFiles: z.number(),
  /** The first hundred. */
  files: z.array(z.object({ path: z.string(), additions: z.number(), deletions: z.number() })),
  commits: z.array(
    z.object({
      sha: z.string(),
      headline: z.string(),
      author: trackerPersonSchema.nullable(),
      authorName: z.string().nullable(),
      committedAt: z.string(),
      url: z.string(),
    }),
  ),
  /** More than are listed, where there are many. */
  commitTotal: z.number(),
})
export type PullDetail = z.output<typeof pullDetailSchema>

/** GET /reference with `kind` and `number` */
export const trackerDetailSchema = z.object({
  reference: repositoryReferenceSchema,
  /** The newest hundred, oldest first. */
  comments: z.array(trackerCommentSchema),
  commentTotal: z.number(),
  /** Null for issues. */
  pull: pullDetailSchema.nullable(),
})
export type TrackerDetail = z.output<typeof trackerDetailSchema>

/** GET /file with `path` and `ref`: a text as it is at a commit. */
export const hostedFileSchema = z.object({ text: z.string() })

/** GET /diff with `number` */
export const pullDiffSchema = z.object({
  diff: z.string(),
  /** The diff is longer than can be told: whole files are missing at the end, or all of them. */
  isCut: z.boolean(),
})

// ---- checks

const timeFields = { startedAt: z.string().optional(), completedAt: z.string().optional() }

export const ciRunSchema = z.object({
  id: z.string(),
  name: z.string(),
  status: z.enum(['queued', 'in_progress', 'completed']),
  /** "success", "failure", "timed_out", "cancelled", "action_required", "startup_failure", "neutral", "skipped", "stale"; null until it has ended. */
  conclusion: z.string().nullable(),
  ...timeFields,
  detailsUrl: z.string().optional(),
  /** What it is a part of. */
  workflowName: z.string().optional(),
  steps: z.array(
    z.object({ name: z.string(), number: z.number().optional(), status: z.string(), conclusion: z.string().nullable(), ...timeFields }),
  ),
  output: z.object({ title: z.string().optional(), summary: z.string().optional(), text: z.string().optional() }).optional(),
  annotations: z.array(
    z.object({
      message: z.string(),
      path: z.string().optional(),
      startLine: z.number().optional(),
      endLine: z.number().optional(),
      level: z.string().optional(),
      title: z.string().optional(),
      rawDetails: z.string().optional(),
    }),
  ),
})
export type CiRun = z.output<typeof ciRunSchema>

/** GET /checks with `number`. Steps, output and annotations come for runs that have failed. */
export const pullChecksSchema = z.object({
  /** The commit that was checked. */
  headSha: z.string(),
  summary: ciSummarySchema.nullable(),
  runs: z.array(ciRunSchema),
})
export type PullChecks = z.output<typeof pullChecksSchema>

// ---- many at once, as lists and the sidebar show them

export const pullStatusSchema = z.object({
  ...mergeFields,
  provider: z.enum(['github', 'gitlab']),
  owner: z.string(),
  repo: z.string(),
  number: z.number(),
  title: z.string(),
  url: z.string(),
  state: z.enum(['open', 'closed', 'merged']),
  draft: z.boolean(),
  head: z.string(),
  base: z.string(),
  headSha: z.string(),
})
export type PullStatus = z.output<typeof pullStatusSchema>

/** POST /branch-pulls: whether branches have a pull request. Each folder is looked up in its own repository. */
export const branchPullsRequestSchema = z.object({
  branches: z.array(z.object({ directory: z.string().min(1), branch: z.string().min(1) })).max(200),
  /** After something has changed: what is known already is asked anew. */
  isFresh: z.boolean().default(false),
})
export type BranchPullsRequest = z.input<typeof branchPullsRequestSchema>

/** Where a branch lies at its host, or will lie once it is pushed. */
export const branchPlaceSchema = z.object({
  context: sourceControlContextSchema,
  remote: z.string(),
  /** The name that it has there. */
  name: z.string(),
  /** The branch came with somebody else's pull request, and needs no other. */
  isOfOthers: z.literal(true).optional(),
})
export type BranchPlace = z.output<typeof branchPlaceSchema>

/**
 * In the order of the request. `pull` is null where there is none. Of ended ones only those count whose branch this still is, and not
 * a later one of the same name.
 */
export const branchPullsSchema = z.object({
  statuses: z.array(
    z.discriminatedUnion('state', [
      z.object({ state: z.literal('known'), place: branchPlaceSchema, pull: pullStatusSchema.nullable(), fetchedAt: z.number() }),
      /** Nobody is signed in at its host. Without `host`: none that is known. */
      z.object({ state: z.literal('unavailable'), host: instanceSchema.optional() }),
      /** `hasEnded`: the host takes the sign-in no more. */
      z.object({ state: z.literal('failed'), problem: z.string(), hasEnded: z.literal(true).optional() }),
    ]),
  ),
})
export type BranchPulls = z.output<typeof branchPullsSchema>
export type BranchPullStatus = BranchPulls['statuses'][number]

export const trackedItemSchema = sourceControlContextSchema.extend({ kind: z.enum(['issue', 'pull']), number: z.number().int().min(1) })
export type TrackedItem = z.output<typeof trackedItemSchema>

/**
 * POST /item-states: the states of what is in view. Windows repeat it every half minute while they are looked at. However many ask,
 * an open item is read once a minute and an ended one once an hour.
 */
export const itemStatesRequestSchema = z.object({ items: z.array(trackedItemSchema).max(300), isFresh: z.boolean().default(false) })
export type ItemStatesRequest = z.input<typeof itemStatesRequestSchema>

export const itemStateSchema = z.discriminatedUnion('kind', [
  pullStatusSchema.extend({ kind: z.literal('pull') }),
  z.object({ kind: z.literal('issue'), state: z.enum(['open', 'completed', 'not_planned']), title: z.string(), url: z.string() }),
])
export type ItemState = z.output<typeof itemStateSchema>

/** In the order of the request. Null: it isn't there, or could not be read so far. */
export const itemStatesSchema = z.object({
  states: z.array(itemStateSchema.nullable()),
  /** Why some are not up to date, in a sentence for the user. */
  problem: z.string().optional(),
})
export type ItemStates = z.output<typeof itemStatesSchema>

// ---- what there is to choose from

/** GET /repository: the repository itself, and what can be done in it. */
export const repositoryFactsSchema = hostRepositorySchema.extend({
  url: z.string(),
  defaultBranch: z.string().nullable(),
  /** What it was forked from. */
  upstream: hostRepositorySchema.extend({ url: z.string(), defaultBranch: z.string().nullable() }).nullable(),
  /** It was forked from one that this account may not read. */
  hasHiddenUpstream: z.literal(true).optional(),
  /** Empty: this account may not merge here. */
  mergeMethods: z.array(z.enum(['merge', 'squash', 'rebase'])),
})
export type RepositoryFacts = z.output<typeof repositoryFactsSchema>

/** GET /branches: all, as far as a list has room, or with a `query` those that fit to it. */
export const hostBranchesSchema = z.object({ branches: z.array(z.string()) })

/** GET /labels: the same. */
export const trackerLabelsSchema = z.object({ labels: z.array(trackerLabelSchema) })

/** GET /reviewers: who can be asked for a review. With a `query` also those for whom a list of all has no room. */
export const reviewersSchema = z.object({ reviewers: z.array(reviewerSchema) })

// GET /picture with `provider`, `instance`, `accountId` and the address of a picture as `url`: those in texts of a private repository,
// which browsers can't load by themselves. It takes the URL token of streams and pictures.
