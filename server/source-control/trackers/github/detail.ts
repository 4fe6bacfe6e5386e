/*
 * Reads one issue or pull request with all that is shown beside it. A single GraphQL request asks
 * for the same number twice, as `reference` and as `detail`, so that each part can be read by a
 * form of its own. The forms turn plain comments, reviews and review threads into the one shape
 * `TrackerComment`, which lets `readDetail` put them into a single conversation. For pull requests
 * `describePull` adds merge state, reviewers, files and commits.
 */
import { z } from 'zod'
import type { PullDetail, Reviewer, TrackerComment, TrackerDetail } from '../../../../src/contract/trackers'
import { HttpFailure } from '../../../http/failure'
import type { HostClient } from '../host-client'
import type { NumberedItem } from '../hosting'
import { keepNewest, listReviewers, optionalText, picture } from '../shared-forms'
import { issueFields, person, pullFields, referenceForm } from './references'
import { mergeForm, statusFields } from './states'

const commentFields = 'author { login avatarUrl } body createdAt url'
/**
 * `last` takes the newest 100, while `totalCount` counts the older ones as well. Issues and pull
 * requests share this piece of the query.
 */
const conversation = `comments(last: 100) { totalCount nodes { ${commentFields} } }`
/**
 * The first comment of a thread is asked for apart, as `beginning`, because the newest 50 of a
 * long thread don't contain it. The fields must agree with `pullForm` and the forms it is made of.
 */
const pullQuestion = `... on PullRequest {
  ${statusFields}
  ${conversation}
  reviewDecision additions deletions changedFiles files(first: 100) { nodes { path additions deletions } }
  reviews(last: 100) { nodes { ${commentFields} state submittedAt } }
  reviewThreads(last: 100) { nodes {
    id isResolved path line viewerCanResolve viewerCanUnresolve viewerCanReply
    beginning: comments(first: 1) { nodes { ${commentFields} } } comments(last: 50) { totalCount nodes { ${commentFields} } }
  } }
  reviewRequests(first: 50) { nodes { requestedReviewer {
    __typename ... on User { login avatarUrl } ... on Bot { login avatarUrl } ... on Team { slug combinedSlug }
  } } }
  latestReviews(first: 50) { nodes { author { __typename login avatarUrl } } }
  commits(last: 100) { totalCount nodes { commit { oid messageHeadline committedDate url author { name user { login avatarUrl } } } } }
}`

/**
 * The nulls say that a plain comment belongs to no line of code and gives no verdict.
 */
const comment = z
  .object({ author: person, body: z.string(), createdAt: z.string().nullable(), url: z.string() })
  .transform((found): TrackerComment => ({ ...found, path: null, line: null, review: null }))
const comments = z.object({ totalCount: z.number(), nodes: z.array(comment) })

const verdicts = { APPROVED: 'approved', CHANGES_REQUESTED: 'changes_requested', COMMENTED: 'commented', DISMISSED: 'dismissed' } as const
const review = z
  .object({ author: person, body: z.string(), submittedAt: z.string().nullable(), url: z.string(), state: z.string() })
  .transform(({ submittedAt, state, ...found }): TrackerComment => {
    // A review is dated by when it was submitted. States that `verdicts` doesn't know, such as
    // `PENDING`, count as mere comments.
    return { ...found, createdAt: submittedAt, path: null, line: null, review: verdicts[state as keyof typeof verdicts] ?? 'commented' }
  })

const thread = z
  .object({
    id: z.string(),
    isResolved: z.boolean(),
    path: z.string(),
    line: z.number().nullable(),
    viewerCanResolve: z.boolean(),
    viewerCanUnresolve: z.boolean(),
    viewerCanReply: z.boolean(),
    beginning: z.object({ nodes: z.array(comment) }),
    comments,
  })
  .transform(({ beginning, comments: { totalCount, nodes: newest }, path, line, ...found }): TrackerComment | null => {
    const [first] = beginning.nodes
    // A thread without comments has nothing to show. `readDetail` filters out the null.
    if (!first) return null
    // In a short thread the newest comments include the first one, which would otherwise appear
    // again as a reply to itself.
    const replies = newest.filter(({ url }) => url !== first.url)
    // Takes the first comment and the replies at hand from the total. Of 80 comments the newest 50
    // are replies, so 80 - 1 - 50 = 29 are missing. Of 3 comments 2 are replies, nothing is
    // missing and the field is left out.
    const missingReplies = totalCount - 1 - replies.length
    // `canResolve` speaks of the change that is possible now: reopening if the thread is resolved,
    // resolving if it is open.
    const thread = {
      id: found.id,
      resolved: found.isResolved,
      replies,
      ...(missingReplies > 0 && { missingReplies }),
      canReply: found.viewerCanReply,
      canResolve: found.isResolved ? found.viewerCanUnresolve : found.viewerCanResolve,
    }
    // `path` and `line` must follow the spread, since `first` carries null for both.
    return { ...first, path, line, thread }
  })

/** Teams go by another name than people, who may be called the same. */
export const teamPrefix = 'team:'
const reviewer = z
  .object({ __typename: z.string(), login: optionalText, slug: optionalText, combinedSlug: optionalText, avatarUrl: picture })
  .nullish()
  .transform((found): Reviewer | null => {
    // People and bots have a login, teams only a combined slug. A team `core` of `acme` shows as
    // `acme/core` and gets the id `team:core`. A reviewer with neither name becomes null.
    const login = found?.login ?? found?.combinedSlug
    return login
      ? { id: found?.slug ? teamPrefix + found.slug : login, login, ...(found?.avatarUrl && { avatarUrl: found.avatarUrl }) }
      : null
  })

/**
 * `user` is null when the commit's author can't be matched to an account. The name written in the
 * commit is kept beside it for that case.
 */
const commit = z
  .object({
    oid: z.string(),
    messageHeadline: z.string(),
    committedDate: z.string(),
    url: z.string(),
    author: z.object({ name: z.string().nullish(), user: person }).nullish(),
  })
  .transform(({ oid, messageHeadline, committedDate, url, author }) => ({
    sha: oid,
    headline: messageHeadline,
    committedAt: committedDate,
    url,
    author: author?.user ?? null,
    authorName: author?.name ?? null,
  }))

/**
 * A decision that is missing or not listed here becomes null in `describePull`.
 */
const decisions = { APPROVED: 'approved', CHANGES_REQUESTED: 'changes_requested', REVIEW_REQUIRED: 'review_required' } as const
const pullForm = z.object({
  __typename: z.literal('PullRequest'),
  comments,
  ...mergeForm,
  reviewDecision: z.string().nullish(),
  additions: z.number(),
  deletions: z.number(),
  changedFiles: z.number(),
  files: z.object({ nodes: z.array(z.object({ path: z.string(), additions: z.number(), deletions: z.number() })) }).nullish(),
  reviews: z.object({ nodes: z.array(review) }),
  reviewThreads: z.object({ nodes: z.array(thread) }),
  reviewRequests: z.object({ nodes: z.array(z.object({ requestedReviewer: reviewer })) }).nullish(),
  latestReviews: z.object({ nodes: z.array(z.object({ author: reviewer })) }).nullish(),
  commits: z.object({ totalCount: z.number(), nodes: z.array(z.object({ commit })) }),
})

function describePull(found: z.output<typeof pullForm>): PullDetail {
  // `?? []` makes `flatMap` drop the reviewers that the form turned into null.
  const asked = (found.reviewRequests?.nodes ?? []).flatMap(({ requestedReviewer: one }) => one ?? [])
  const others = (found.latestReviews?.nodes ?? []).flatMap(({ author }) => author ?? [])
  // `listReviewers` is the one from `shared-forms`, not its namesake in `choices.ts`. `commits`
  // holds at most the newest 100, `commitTotal` counts them all.
  return {
    mergeable: found.mergeable,
    mergeableState: found.mergeStateStatus,
    checks: found.statusCheckRollup,
    reviewDecision: decisions[found.reviewDecision as keyof typeof decisions] ?? null,
    reviewers: listReviewers(asked, others),
    additions: found.additions,
    deletions: found.deletions,
    changedFiles: found.changedFiles,
    files: found.files?.nodes ?? [],
    commits: found.commits.nodes.map((node) => node.commit),
    commitTotal: found.commits.totalCount,
  }
}

export async function readDetail(client: HostClient, { owner, repo, number }: NumberedItem): Promise<TrackerDetail> {
  const { reference, detail } = await client.queryRepository(
    `query ($owner: String!, $repo: String!, $number: Int!) { repository(owner: $owner, name: $repo) {
    reference: issueOrPullRequest(number: $number) { ${issueFields} ${pullFields} }
    detail: issueOrPullRequest(number: $number) { __typename ... on Issue { ${conversation} } ${pullQuestion} }
  } }`,
    { owner, repo, number },
    z.object({
      reference: referenceForm('origin').nullish(),
      detail: z.discriminatedUnion('__typename', [z.object({ __typename: z.literal('Issue'), comments }), pullForm]).nullish(),
    }),
  )
  // Both parts ask for the same number, so one that doesn't exist leaves both empty. From here on
  // neither is null.
  if (!reference || !detail)
    throw new HttpFailure(404, `GitHub has no #${number} in ${owner}/${repo} for your account.`, { code: 'NOT_FOUND' })
  const pull = detail.__typename === 'PullRequest' ? detail : null
  const threads = pull?.reviewThreads.nodes.filter((one) => one !== null) ?? []
  // A review whose text is empty and that gives no verdict only holds its threads together.
  const reviews = pull?.reviews.nodes.filter(({ body, review: verdict }) => body || verdict !== 'commented') ?? []
  // Comments count by GitHub's total, reviews and threads by those read and kept. With 130
  // comments, 2 reviews and 3 threads the total is 135, though only 100 + 2 + 3 entries are handed
  // to `keepNewest`. For an issue `pull` stays null.
  return {
    reference,
    comments: keepNewest([...detail.comments.nodes, ...reviews, ...threads]),
    commentTotal: detail.comments.totalCount + reviews.length + threads.length,
    pull: pull && describePull(pull),
  }
}
