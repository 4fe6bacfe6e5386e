/*
 * Builds the detail view of one issue or merge request: its reference, its comments and, for a
 * merge request, its merge state, reviews, commits and changed files. Discussions become flat
 * comments or threads, and approvals and requested changes are added to them as comments with an
 * empty body. The parts are read at the same time; approvals and reviewers have fallbacks, while a
 * failure of the reference or the merge request itself rejects the whole. The diff statistics come
 * from a GraphQL query that is also used when a diff is put together from single files.
 */
import { z } from 'zod'
import type { HostRepository } from '../../../../src/contract/source-control'
import type { PullDetail, PullStatus, Reviewer, TrackerComment, TrackerDetail } from '../../../../src/contract/trackers'
import { keepNewest, listReviewers, personOf } from '../shared-forms'
import type { HostClient } from '../host-client'
import type { NumberedItem } from '../hosting'
import { summarizePipeline } from './checks'
import { readReference } from './lists'
import { pathOf, person, user, type GitLabUser } from './references'

/**
 * `resolvable` and `resolved` become false when absent or malformed, so such a note does not
 * reject the whole list. `position` is there for notes placed on a diff.
 */
const note = z.object({
  id: z.number(),
  body: z.string(),
  author: person,
  created_at: z.string(),
  system: z.boolean(),
  resolvable: z.boolean().catch(false),
  resolved: z.boolean().catch(false),
  position: z
    .object({
      new_path: z.string().nullish(),
      old_path: z.string().nullish(),
      new_line: z.number().nullish(),
      old_line: z.number().nullish(),
    })
    .nullish(),
})
const discussion = z.object({ id: z.string(), individual_note: z.boolean(), notes: z.array(note) })

export async function readDetail(client: HostClient, item: NumberedItem): Promise<TrackerDetail> {
  const path = `${pathOf(item)}/${item.kind === 'issue' ? 'issues' : 'merge_requests'}/${item.number}`
  // The item is passed both as the project asked from and as the item sought, so its reference
  // comes back with the source "origin".
  const [reference, discussions, pull] = await Promise.all([
    readReference(client, item, item),
    client.readNewest(`${path}/discussions`, discussion),
    item.kind === 'pull' ? readPull(client, item, path) : null,
  ])
  // The new side of a diff is preferred. A note on a deleted line has no `new_line`, so its
  // `old_line` is used; a note outside the diff has null for both path and line.
  const describe = ({ id, body, author, created_at, position }: z.output<typeof note>): TrackerComment => ({
    body,
    author,
    createdAt: created_at,
    url: `${reference.url}#note_${id}`,
    review: null,
    path: position?.new_path ?? position?.old_path ?? null,
    line: position?.new_line ?? position?.old_line ?? null,
  })
  // System notes are dropped first, so a discussion made of nothing else disappears. On a merge
  // request, a discussion with one system note and three written ones becomes one thread with two
  // replies. Individual notes and everything on issues stay flat. The thread takes its resolved
  // state from its first remaining note.
  const comments = discussions.flatMap(({ id, individual_note, notes }): TrackerComment[] => {
    const [first, ...replies] = notes.filter(({ system }) => !system)
    if (!first) return []
    if (individual_note || item.kind === 'issue') return [first, ...replies].map(describe)
    return [
      {
        ...describe(first),
        thread: { id, resolved: first.resolved, canResolve: first.resolvable, canReply: true, replies: replies.map(describe) },
      },
    ]
  })
  // A verdict has no note of its own to link to, so its address is that of the merge request.
  const verdicts =
    pull?.verdicts.map((verdict): TrackerComment => {
      return {
        body: '',
        author: personOf(verdict.user.username, verdict.user.avatar_url),
        createdAt: verdict.at,
        url: reference.url,
        path: null,
        line: null,
        review: verdict.review,
      }
    }) ?? []
  const all = [...comments, ...verdicts]
  // The total is taken before `keepNewest` can shorten the list. A thread counts as one, whatever
  // the number of its replies, and verdicts count too.
  return { reference, comments: keepNewest(all), commentTotal: all.length, pull: pull && pull.detail }
}

const mergeStates: Record<string, PullStatus['mergeableState']> = {
  mergeable: 'clean',
  conflict: 'dirty',
  broken_status: 'dirty',
  need_rebase: 'behind',
  // GitLab finds out only when it is asked.
  unchecked: 'unknown',
  checking: 'unknown',
  preparing: 'unknown',
  not_open: 'unknown',
}

/** All its other words name a rule that is not met, and each version has more of them. */
export function describeMerge(status: string | null | undefined): Pick<PullStatus, 'mergeable' | 'mergeableState'> {
  // "conflict" gives "dirty" and not mergeable; "need_rebase" gives "behind" and mergeable. An
  // unlisted word such as "not_approved" gives "blocked", which still counts as mergeable because
  // there is no conflict. An absent or undecided status gives null, which must not be read as
  // false.
  const mergeableState = status ? (mergeStates[status.toLowerCase()] ?? 'blocked') : 'unknown'
  return { mergeableState, mergeable: mergeableState === 'unknown' ? null : mergeableState !== 'dirty' }
}

async function readPull(client: HostClient, repository: NumberedItem, path: string) {
  // Approvals and reviewers are read with an empty fallback, so a server that does not offer them
  // still gives a detail. The plain read of the merge request has none and rejects.
  const [found, approvals, reviewers, commits, stats] = await Promise.all([
    client.read(
      path,
      z.object({
        detailed_merge_status: z.string().nullish(),
        head_pipeline: z.object({ status: z.string() }).nullish(),
      }),
    ),
    client.readOr(
      { approved_by: [] },
      `${path}/approvals`,
      z.object({
        approved: z.boolean().nullish(),
        approvals_required: z.number().nullish(),
        approved_by: z.array(z.object({ user, approved_at: z.string().nullish() })).default([]),
      }),
    ),
    client.readOr([], `${path}/reviewers?per_page=100`, z.array(z.object({ user, state: z.string(), created_at: z.string().nullish() }))),
    client.readAll(
      `${path}/commits`,
      z.object({
        id: z.string(),
        title: z.string(),
        author_name: z.string().nullish(),
        committed_date: z.string(),
        web_url: z.string().catch(''),
      }),
      1,
    ),
    readStats(client, repository),
  ])
  // `requested` also drives the review decision below, so one reviewer asking for changes
  // outweighs any number of approvals.
  const requested = reviewers.filter(({ state }) => state === 'requested_changes')
  const verdicts = [
    ...approvals.approved_by.map(({ user: by, approved_at }) => ({ user: by, at: approved_at ?? null, review: 'approved' as const })),
    ...requested.map(({ user: by, created_at }) => ({ user: by, at: created_at ?? null, review: 'changes_requested' as const })),
  ]
  // "approved" needs both somebody who approved and GitLab's own `approved` flag. With one
  // approval of two required the flag is false, so "review_required" follows; with nothing
  // required and nobody approving, the decision is null. `files` must come after the spread of
  // `stats`, since it replaces the full list with its first 100 entries while `changedFiles` keeps
  // the whole count. `commitTotal` takes the larger number because the commits read may be fewer
  // than those that exist.
  const detail: PullDetail = {
    ...describeMerge(found.detailed_merge_status),
    checks: summarizePipeline(found.head_pipeline?.status),
    reviewDecision:
      requested.length > 0
        ? 'changes_requested'
        : approvals.approved_by.length > 0 && approvals.approved
          ? 'approved'
          : approvals.approvals_required
            ? 'review_required'
            : null,
    // Whoever has given a review stays asked there until somebody takes them off.
    reviewers: listReviewers(
      reviewers.map((one) => describeReviewer(one.user)),
      approvals.approved_by.map((one) => describeReviewer(one.user)),
    ),
    ...stats,
    files: stats.files.slice(0, 100),
    commits: commits.toReversed().map(({ id, title, author_name, committed_date, web_url }) => {
      // The commit form holds a name but no account, so `author` stays null and the name goes to
      // `authorName`.
      return { sha: id, headline: title, author: null, authorName: author_name ?? null, committedAt: committed_date, url: web_url }
    }),
    commitTotal: Math.max(commits.length, stats.commitCount),
  }
  return { detail, verdicts }
}

export function describeReviewer({ id, username, avatar_url }: GitLabUser): Reviewer {
  return { id: String(id), ...personOf(username, avatar_url) }
}

/**
 * GraphQL wants the full path of the project and the number as a string. Callers get zeros and an
 * empty file list, not an error, when the project or merge request comes back as null.
 */
export async function readStats(client: HostClient, { owner, repo, number }: HostRepository & { number: number }) {
  const { project } = await client.query(
    `query ($path: ID!, $iid: String!) {
    project(fullPath: $path) { mergeRequest(iid: $iid) { commitCount diffStatsSummary { additions deletions fileCount } diffStats { path additions deletions } } }
  }`,
    { path: `${owner}/${repo}`, iid: String(number) },
    z.object({
      project: z
        .object({
          mergeRequest: z
            .object({
              commitCount: z.number().nullish(),
              diffStatsSummary: z.object({ additions: z.number(), deletions: z.number(), fileCount: z.number() }).nullish(),
              diffStats: z.array(z.object({ path: z.string(), additions: z.number(), deletions: z.number() })).nullish(),
            })
            .nullish(),
        })
        .nullish(),
    }),
  )
  // The empty object lets the destructuring work when there is no merge request; the defaults
  // below then fill every field.
  const { commitCount, diffStatsSummary: stats, diffStats } = project?.mergeRequest ?? {}
  return {
    commitCount: commitCount ?? 0,
    additions: stats?.additions ?? 0,
    deletions: stats?.deletions ?? 0,
    changedFiles: stats?.fileCount ?? 0,
    files: diffStats ?? [],
  }
}
