/*
 * Carries out a single tracker action on GitHub and, given the same action later, looks for a
 * trace that it already took effect. `act` chooses the REST or GraphQL call by the action's type
 * and answers with the item's number, plus an address where something new was written. Merging,
 * marking ready and reviewing are tied to the head commit that the caller saw: the merge request
 * carries the sha itself, the other two go through `requireHead` first. `findDone` matches by
 * author, text and time where these matter, and answers null when it finds nothing.
 */
import { z } from 'zod'
import type { HostRepository } from '../../../../src/contract/source-control'
import type { TrackerAction } from '../../../../src/contract/tracker-actions'
import { HttpFailure } from '../../../http/failure'
import type { HostClient } from '../host-client'
import type { ActOutcome } from '../hosting'
import { headMoved, isSameText, unknownHere } from '../outcomes'
import { pathOf } from './choices'
import { teamPrefix } from './detail'

/**
 * Zod drops the keys that a form doesn't list, so of GitHub's long answers only these fields
 * remain.
 */
const made = z.object({ html_url: z.string() })
const madePull = made.extend({ number: z.number() })

export async function act(client: HostClient, repository: HostRepository, action: TrackerAction): Promise<ActOutcome> {
  const base = pathOf(repository)
  if (action.type === 'create-pull') {
    const { title, body, draft, head, headRepo } = action
    // A branch of another repository is written as `owner:branch`, so branch `fix` of `ann`
    // becomes `ann:fix`. The owner alone can't tell two repositories of one organization apart,
    // hence `head_repo`.
    const from = headRepo ? { head: `${headRepo.owner}:${head}`, head_repo: headRepo.repo } : { head }
    const { number, html_url } = await client.read(`${base}/pulls`, madePull, { json: { title, body, draft, base: action.base, ...from } })
    return { number, url: html_url }
  }
  const { number } = action
  // To GitHub each pull request is an issue too. Comments, labels and the open or closed state
  // therefore go through the issue path for both kinds, while merging, reviews and reviewers exist
  // only on the pull path.
  const [issue, pull] = [`${base}/issues/${number}`, `${base}/pulls/${number}`]
  switch (action.type) {
    case 'edit-pull':
      await client.read(pull, made, { method: 'PATCH', json: { title: action.title, body: action.body } })
      return { number }
    case 'merge': {
      // GitHub merges only if `sha` is still the head, so this needs no `requireHead` beforehand.
      const answer = await client.ask(`${pull}/merge`, { method: 'PUT', json: { sha: action.headSha, merge_method: action.method } })
      // Has to be looked at before `requireSuccess`, so that a moved head gets its own error
      // instead of a general one.
      if (answer.status === 409) throw headMoved()
      client.requireSuccess(answer)
      return { number }
    }
    case 'mark-ready': {
      // The mutation takes GitHub's node id and no number. `requireHead` supplies that id and
      // refuses if the head is no longer the commit that the caller saw.
      const id = await requireHead(client, repository, number, action.headSha)
      await client.query(
        `mutation ($id: ID!) { markPullRequestReadyForReview(input: { pullRequestId: $id }) { clientMutationId } }`,
        { id },
        z.unknown(),
      )
      return { number }
    }
    case 'review': {
      // Called for its check alone, the id isn't used. GitHub also takes reviews of older commits,
      // so `commit_id` by itself wouldn't reveal that newer ones have arrived.
      await requireHead(client, repository, number, action.headSha)
      const event = action.verdict === 'approve' ? 'APPROVE' : 'REQUEST_CHANGES'
      const { html_url } = await client.read(`${pull}/reviews`, made, { json: { commit_id: action.headSha, event, body: action.body } })
      return { number, url: html_url }
    }
    case 'comment':
      return { number, url: (await client.read(`${issue}/comments`, made, { json: { body: action.body } })).html_url }
    case 'reply': {
      const { addPullRequestReviewThreadReply: added } = await client.query(
        `mutation ($thread: ID!, $body: String!) {
        addPullRequestReviewThreadReply(input: { pullRequestReviewThreadId: $thread, body: $body }) { comment { url } }
      }`,
        { thread: action.threadId, body: action.body },
        z.object({ addPullRequestReviewThreadReply: z.object({ comment: z.object({ url: z.string() }) }) }),
      )
      return { number, url: added.comment.url }
    }
    case 'resolve-thread': {
      // GraphQL variables can't stand for the name of a mutation, so the name is put into the
      // text. It is one of these two fixed words, while the thread's id stays a variable.
      const change = action.resolved ? 'resolveReviewThread' : 'unresolveReviewThread'
      await client.query(
        `mutation ($thread: ID!) { ${change}(input: { threadId: $thread }) { clientMutationId } }`,
        { thread: action.threadId },
        z.unknown(),
      )
      return { number }
    }
    case 'set-state':
      await client.read(issue, made, { method: 'PATCH', json: { state: action.state } })
      return { number }
    case 'change-labels':
      // Adds to the labels that are there and leaves the others alone. An empty list sends no
      // request.
      if (action.add.length > 0) await client.read(`${issue}/labels`, z.unknown(), { json: { labels: action.add } })
      // One request per label, one after the other: if one fails, those before it stay removed.
      // Encoding keeps a name like `good first issue` or `area/ui` within one segment of the path.
      for (const label of action.remove) await removeLabel(client, `${issue}/labels/${encodeURIComponent(label)}`)
      return { number }
    case 'change-reviewers': {
      const reviewers = `${pull}/requested_reviewers`
      // Additions go first, and they stay if the removal after them fails. Each request is sent
      // only if its list has entries.
      if (action.add.length > 0) await client.read(reviewers, z.unknown(), { json: splitReviewers(action.add) })
      if (action.remove.length > 0) await client.read(reviewers, z.unknown(), { method: 'DELETE', json: splitReviewers(action.remove) })
      return { number }
    }
    case 'start-thread':
      throw unknownHere(client.name)
  }
}

/**
 * Uses `ask`, which hands over the status, so that a label that is already gone counts as removed.
 * That makes it harmless to run the same change twice.
 */
async function removeLabel(client: HostClient, path: string): Promise<void> {
  const answer = await client.ask(path, { method: 'DELETE' })
  // Somebody else was quicker.
  if (answer.status !== 404) client.requireSuccess(answer)
}

/**
 * Undoes the prefix that the reviewer form in `detail.ts` puts before teams: `['ann',
 * 'team:core']` becomes `reviewers: ['ann']` and `team_reviewers: ['core']`.
 */
function splitReviewers(ids: readonly string[]): Record<string, string[]> {
  return {
    reviewers: ids.filter((id) => !id.startsWith(teamPrefix)),
    team_reviewers: ids.flatMap((id) => (id.startsWith(teamPrefix) ? id.slice(teamPrefix.length) : [])),
  }
}

/** Answers GitHub's id of the pull request. */
async function requireHead(client: HostClient, { owner, repo }: HostRepository, number: number, headSha: string): Promise<string> {
  // Id and head come from one query, so they describe the same moment.
  const { repository } = await client.query(
    'query ($owner: String!, $repo: String!, $number: Int!) { repository(owner: $owner, name: $repo) { pullRequest(number: $number) { id headRefOid } } }',
    { owner, repo, number },
    z.object({ repository: z.object({ pullRequest: z.object({ id: z.string(), headRefOid: z.string() }).nullish() }).nullish() }),
  )
  const pull = repository?.pullRequest
  // Reached when either the repository or the pull request in it is null.
  if (!pull)
    throw new HttpFailure(404, `GitHub has no pull request #${number} in ${owner}/${repo} for your account.`, { code: 'NOT_FOUND' })
  if (pull.headRefOid !== headSha) throw headMoved()
  return pull.id
}

const writer = z.object({ id: z.number() }).nullish()
const text = z.string().nullish()

/** Whatever isn't listed here may be done twice without harm. */
export async function findDone(
  client: HostClient,
  repository: HostRepository,
  action: TrackerAction,
  since: number,
): Promise<ActOutcome | null> {
  const base = pathOf(repository)
  // GitHub's ids are numbers and the account's is compared as text. A missing user turns into the
  // text `undefined`, which equals no numeric id.
  const isOwn = (user: z.output<typeof writer>) => String(user?.id) === client.account.accountId
  switch (action.type) {
    case 'create-pull': {
      // With `all`, a pull request that was closed or merged since is still found. The `head`
      // filter wants the owner in front even if the branch lies in the repository itself.
      const query = new URLSearchParams({
        state: 'all',
        base: action.base,
        head: `${(action.headRepo ?? repository).owner}:${action.head}`,
      })
      const pulls = await client.read(`${base}/pulls?${query}`, z.array(madePull.extend({ created_at: z.string(), user: writer })))
      // `since` is in milliseconds, like the result of `Date.parse`. The time keeps out an earlier
      // pull request from the same branch into the same base.
      const found = pulls.find((pull) => isOwn(pull.user) && Date.parse(pull.created_at) >= since)
      return found ? { number: found.number, url: found.html_url } : null
    }
    case 'merge': {
      // Neither author nor time is compared: once merged, the pull request can't be merged again,
      // whoever did it.
      const { merged } = await client.read(`${base}/pulls/${action.number}`, z.object({ merged: z.boolean() }))
      return merged ? { number: action.number } : null
    }
    case 'comment': {
      // GitHub applies this `since` to the last update, so an old comment that was edited lately
      // comes back as well. That is why `created_at` is compared again below.
      const query = new URLSearchParams({ since: new Date(since).toISOString(), per_page: '100' })
      const comments = await client.read(
        `${base}/issues/${action.number}/comments?${query}`,
        z.array(made.extend({ body: text, user: writer, created_at: z.string() })),
      )
      const found = comments.find(
        ({ user, body, created_at }) => isOwn(user) && isSameText(body, action.body) && Date.parse(created_at) >= since,
      )
      return found ? { number: action.number, url: found.html_url } : null
    }
    case 'review': {
      const reviews = await client.readAll(
        `${base}/pulls/${action.number}/reviews`,
        made.extend({ body: text, user: writer, state: z.string(), submitted_at: text }),
      )
      // GitHub stores the verdict in another word than the one it was sent: `APPROVE` comes back
      // as `APPROVED`, `REQUEST_CHANGES` as `CHANGES_REQUESTED`.
      const state = action.verdict === 'approve' ? 'APPROVED' : 'CHANGES_REQUESTED'
      // A review without `submitted_at` never matches: parsing the empty text gives NaN, and NaN
      // is not `>=` anything.
      const found = reviews.find((review) => {
        return (
          isOwn(review.user) &&
          review.state === state &&
          isSameText(review.body, action.body) &&
          Date.parse(review.submitted_at ?? '') >= since
        )
      })
      return found ? { number: action.number, url: found.html_url } : null
    }
    case 'reply': {
      // GraphQL says itself whether the account wrote a comment, so `isOwn` isn't needed here.
      // Only the newest 50 comments of the thread are searched.
      const { node } = await client.query(
        `query ($thread: ID!) { node(id: $thread) { ... on PullRequestReviewThread {
        comments(last: 50) { nodes { viewerDidAuthor body createdAt url } }
      } } }`,
        { thread: action.threadId },
        z.object({
          node: z
            .object({
              comments: z.object({
                nodes: z.array(
                  z.object({
                    viewerDidAuthor: z.boolean(),
                    body: z.string(),
                    createdAt: z.string(),
                    url: z.string(),
                  }),
                ),
              }),
            })
            .nullish(),
        }),
      )
      const found = node?.comments.nodes.find((reply) => {
        return reply.viewerDidAuthor && isSameText(reply.body, action.body) && Date.parse(reply.createdAt) >= since
      })
      return found ? { number: action.number, url: found.url } : null
    }
    default:
      return null
  }
}
