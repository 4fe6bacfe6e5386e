/*
 * Reads what there is to choose from in a GitHub repository: its merge methods and default branch,
 * its branches, its labels and the people who may review. The three lists work alike: with a text
 * they let GraphQL search and take up to 50 matches, without one they read the REST list through
 * `readAll`. Both ways end in the same shape, so callers needn't know which was taken. `pathOf`
 * gives the REST requests their beginning, here and in the neighbouring modules.
 */
import { z } from 'zod'
import type { HostRepository } from '../../../../src/contract/source-control'
import type { RepositoryFacts, Reviewer, TrackerLabel } from '../../../../src/contract/trackers'
import type { HostClient } from '../host-client'
import { personOf, picture } from '../shared-forms'
import { person, place } from './references'

/**
 * Each name is encoded by itself, so that no character in it can end its segment of the path.
 */
export const pathOf = ({ owner, repo }: HostRepository): string => `/repos/${encodeURIComponent(owner)}/${encodeURIComponent(repo)}`

/**
 * A repository without commits has no default branch, so the reference may be null.
 */
const side = z.object({ url: z.string(), defaultBranchRef: z.object({ name: z.string() }).nullish() })

export async function readFacts(client: HostClient, { owner, repo }: HostRepository): Promise<RepositoryFacts> {
  // `place` turns GitHub's `name` and `owner { login }` into `repo` and `owner`. The intersection
  // reads the same object by several forms and joins what they give.
  const repository = await client.queryRepository(
    `query ($owner: String!, $repo: String!) { repository(owner: $owner, name: $repo) {
    name owner { login } url defaultBranchRef { name } isFork parent { name owner { login } url defaultBranchRef { name } }
    viewerPermission mergeCommitAllowed squashMergeAllowed rebaseMergeAllowed viewerDefaultMergeMethod
  } }`,
    { owner, repo },
    z.intersection(
      z.intersection(place, side),
      z.object({
        isFork: z.boolean(),
        parent: z.intersection(place, side).nullish(),
        viewerPermission: z.string().nullish(),
        mergeCommitAllowed: z.boolean(),
        squashMergeAllowed: z.boolean(),
        rebaseMergeAllowed: z.boolean(),
        viewerDefaultMergeMethod: z.string(),
      }),
    ),
  )
  // Serves the repository and its parent alike, so both get the same four fields.
  const describe = (found: z.output<typeof side> & HostRepository) => {
    return { owner: found.owner, repo: found.repo, url: found.url, defaultBranch: found.defaultBranchRef?.name ?? null }
  }
  const allowed = { merge: repository.mergeCommitAllowed, squash: repository.squashMergeAllowed, rebase: repository.rebaseMergeAllowed }
  const methods = (['merge', 'squash', 'rebase'] as const).filter((method) => allowed[method])
  // The one that this person used last.
  const preferred = repository.viewerDefaultMergeMethod.toLowerCase()
  // Moves the preferred method to the front. The sort is stable, so the others keep their order:
  // with `rebase` preferred, merge, squash, rebase becomes rebase, merge, squash. If the preferred
  // one isn't allowed, nothing moves.
  methods.sort((one, other) => Number(other === preferred) - Number(one === preferred))
  // Lesser permissions, like `TRIAGE` or `READ`, and a missing one lead to an empty list of
  // methods, whatever the repository allows.
  const mayMerge = ['ADMIN', 'MAINTAIN', 'WRITE'].includes(repository.viewerPermission ?? '')
  // `hasHiddenUpstream` appears only for a fork whose parent GitHub doesn't show. Otherwise the
  // spread adds no key at all.
  return {
    ...describe(repository),
    upstream: repository.parent ? describe(repository.parent) : null,
    ...(repository.isFork && !repository.parent && { hasHiddenUpstream: true }),
    mergeMethods: mayMerge ? methods : [],
  }
}

const named = z.object({ name: z.string() })

export async function listBranches(client: HostClient, repository: HostRepository, query: string): Promise<string[]> {
  if (query) {
    // Names come back without the `refs/heads/` of the prefix, just as the REST list gives them.
    const { refs } = await client.queryRepository(
      `query ($owner: String!, $repo: String!, $query: String!) { repository(owner: $owner, name: $repo) {
        refs(refPrefix: "refs/heads/", query: $query, first: 50) { nodes { name } }
      } }`,
      { owner: repository.owner, repo: repository.repo, query },
      z.object({ refs: z.object({ nodes: z.array(named) }).nullish() }),
    )
    return (refs?.nodes ?? []).map(({ name }) => name)
  }
  return (await client.readAll(`${pathOf(repository)}/branches`, named, 30)).map(({ name }) => name)
}

export async function listLabels(client: HostClient, repository: HostRepository, query: string): Promise<TrackerLabel[]> {
  const label = z.object({ name: z.string(), color: z.string() })
  if (!query) return client.readAll(`${pathOf(repository)}/labels`, label)
  const { labels } = await client.queryRepository(
    `query ($owner: String!, $repo: String!, $query: String!) { repository(owner: $owner, name: $repo) {
      labels(query: $query, first: 50) { nodes { name color } }
    } }`,
    { owner: repository.owner, repo: repository.repo, query },
    z.object({ labels: z.object({ nodes: z.array(label) }).nullish() }),
  )
  // GraphQL may answer null instead of an empty connection.
  return labels?.nodes ?? []
}

/** Whoever can be assigned can review: their list may be read by everybody who can read the repository. */
export async function listReviewers(client: HostClient, repository: HostRepository, query: string): Promise<Reviewer[]> {
  if (query) {
    const { assignableUsers } = await client.queryRepository(
      `query ($owner: String!, $repo: String!, $query: String!) { repository(owner: $owner, name: $repo) {
        assignableUsers(query: $query, first: 50) { nodes { login avatarUrl } }
      } }`,
      { owner: repository.owner, repo: repository.repo, query },
      z.object({ assignableUsers: z.object({ nodes: z.array(person) }) }),
    )
    // Drops people that GitHub gives as null. The login serves as id and has no team prefix, so
    // `splitReviewers` in `actions.ts` counts it among the people.
    return assignableUsers.nodes.flatMap((found) => (found ? { id: found.login, ...found } : []))
  }
  // REST says `avatar_url` where GraphQL says `avatarUrl`. The form evens this out, so both ways
  // give a `Reviewer`.
  const user = z
    .object({ login: z.string(), avatar_url: picture })
    .transform((found): Reviewer => ({ id: found.login, ...personOf(found.login, found.avatar_url) }))
  return client.readAll(`${pathOf(repository)}/assignees`, user)
}
