import { z } from 'zod'
import type { HostRepository } from '../../../../src/contract/source-control'
import type { RepositoryFacts, Reviewer, TrackerLabel } from '../../../../src/contract/trackers'
import { HttpFailure } from '../../../http/failure'
import type { HostClient } from '../host-client'
import { personOf, picture } from '../shared-forms'
import { place } from './references'

export const pathOf = ({ owner, repo }: HostRepository): string => `/repos/${encodeURIComponent(owner)}/${encodeURIComponent(repo)}`

const side = z.object({ url: z.string(), defaultBranchRef: z.object({ name: z.string() }).nullish() })

export async function readFacts(client: HostClient, { owner, repo }: HostRepository): Promise<RepositoryFacts> {
  const { repository } = await client.query(
    `query ($owner: String!, $repo: String!) { repository(owner: $owner, name: $repo) {
    name owner { login } url defaultBranchRef { name } parent { name owner { login } url defaultBranchRef { name } }
    viewerPermission mergeCommitAllowed squashMergeAllowed rebaseMergeAllowed viewerDefaultMergeMethod
  } }`,
    { owner, repo },
    z.object({
      repository: z
        .intersection(
          z.intersection(place, side),
          z.object({
            parent: z.intersection(place, side).nullish(),
            viewerPermission: z.string().nullish(),
            mergeCommitAllowed: z.boolean(),
            squashMergeAllowed: z.boolean(),
            rebaseMergeAllowed: z.boolean(),
            viewerDefaultMergeMethod: z.string(),
          }),
        )
        .nullish(),
    }),
  )
  if (!repository) throw new HttpFailure(404, `GitHub has no ${owner}/${repo} for your account.`, { code: 'NOT_FOUND' })
  const describe = (found: z.output<typeof side> & HostRepository) => {
    return { owner: found.owner, repo: found.repo, url: found.url, defaultBranch: found.defaultBranchRef?.name ?? null }
  }
  const allowed = { merge: repository.mergeCommitAllowed, squash: repository.squashMergeAllowed, rebase: repository.rebaseMergeAllowed }
  const methods = (['merge', 'squash', 'rebase'] as const).filter((method) => allowed[method])
  // The one that this person used last.
  const preferred = repository.viewerDefaultMergeMethod.toLowerCase()
  methods.sort((one, other) => Number(other === preferred) - Number(one === preferred))
  const mayMerge = ['ADMIN', 'MAINTAIN', 'WRITE'].includes(repository.viewerPermission ?? '')
  return {
    ...describe(repository),
    upstream: repository.parent ? describe(repository.parent) : null,
    mergeMethods: mayMerge ? methods : [],
  }
}

const named = z.object({ name: z.string() })

export async function listBranches(client: HostClient, repository: HostRepository): Promise<string[]> {
  return (await client.readAll(`${pathOf(repository)}/branches`, named, 30)).map(({ name }) => name)
}

export function listLabels(client: HostClient, repository: HostRepository): Promise<TrackerLabel[]> {
  return client.readAll(`${pathOf(repository)}/labels`, z.object({ name: z.string(), color: z.string() }))
}

/** Whoever can be assigned can review: their list may be read by everybody who can read the repository. */
export function listReviewers(client: HostClient, repository: HostRepository): Promise<Reviewer[]> {
  const user = z
    .object({ login: z.string(), avatar_url: picture })
    .transform((found): Reviewer => ({ id: found.login, ...personOf(found.login, found.avatar_url) }))
  return client.readAll(`${pathOf(repository)}/assignees`, user)
}
