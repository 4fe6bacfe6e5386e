/*
 * Asks GitHub's GraphQL interface for issues and pull requests and turns what comes back into one
 * `RepositoryReference` form. The text fragments say which fields are asked for and the zod forms
 * check those same fields, so a field added to one belongs in the other as well. `__typename`
 * decides which form an item is held against, after which `referenceForm` flattens it and works
 * out its state and source. The small helpers for places, names and pull states also serve the
 * status queries.
 */
import { z } from 'zod'
import type { HostRepository } from '../../../../src/contract/source-control'
import type { RepositoryReference } from '../../../../src/contract/trackers'
import { cutBody, optionalText, personOf, picture } from '../shared-forms'

export const person = z
  .object({ login: z.string(), avatarUrl: picture })
  .nullish()
  .transform((found) => (found ? personOf(found.login, found.avatarUrl) : null))

export const place = z
  .object({ name: z.string(), owner: z.object({ login: z.string() }) })
  .transform(({ name, owner }): HostRepository => ({ owner: owner.login, repo: name }))

const common = `
  number title url body createdAt updatedAt
  author { login avatarUrl }
  labels(first: 30) { nodes { name color } }
  assignees(first: 10) { nodes { login avatarUrl } }
  comments { totalCount }
  repository { name owner { login } }`

/**
 * Both kinds call this field `state`, but with different enum types. GraphQL refuses such a pair
 * under one name within a selection, hence the aliases `issueState` and `pullState`.
 */
export const issueFields = `... on Issue { __typename ${common} issueState: state stateReason }`
export const pullFields = `... on PullRequest {
  __typename ${common} pullState: state isDraft headRefName baseRefName headRefOid
  headRepository { name url owner { login } }
}`

/**
 * A missing date becomes null and a missing comment count 0, while a missing number, title or
 * repository fails the whole item.
 */
const commonForm = {
  number: z.number(),
  title: z.string(),
  url: z.string(),
  body: optionalText,
  createdAt: z.string().nullable().catch(null),
  updatedAt: z.string().nullable().catch(null),
  author: person,
  labels: z.object({ nodes: z.array(z.object({ name: z.string(), color: z.string() })) }).nullish(),
  assignees: z.object({ nodes: z.array(person) }).nullish(),
  comments: z.object({ totalCount: z.number() }).catch({ totalCount: 0 }),
  repository: place,
}

const issueForm = z.object({
  __typename: z.literal('Issue'),
  ...commonForm,
  issueState: z.enum(['OPEN', 'CLOSED']),
  stateReason: optionalText,
})
const pullForm = z.object({
  __typename: z.literal('PullRequest'),
  ...commonForm,
  pullState: z.enum(['OPEN', 'CLOSED', 'MERGED']),
  isDraft: z.boolean(),
  headRefName: z.string(),
  baseRefName: z.string(),
  headRefOid: z.string(),
  headRepository: z.intersection(place, z.object({ url: z.string() })).nullish(),
})

const plainReference = z.discriminatedUnion('__typename', [issueForm, pullForm])

/**
 * Issues and pull requests as the fields above bring them, for whoever asked about this repository. A renamed one answers with another
 * name than it was asked by: where the question says already which of both an item is from, `asked` is that.
 */
export function referenceForm(asked: HostRepository | RepositoryReference['sourceRepo']['source']): z.ZodType<RepositoryReference> {
  return plainReference.transform((found): RepositoryReference => {
    const { number, title, url, createdAt, updatedAt, author, labels, assignees, comments, repository } = found
    // Asked about lights/beacon, an item from Lights/Beacon is 'origin' and one from any other
    // repository 'upstream'. A string is taken as it is, without comparing.
    const source = typeof asked === 'string' ? asked : isSame(repository, asked) ? 'origin' : 'upstream'
    const fields = {
      provider: 'github' as const,
      number,
      title,
      url,
      createdAt,
      updatedAt,
      author,
      ...cutBody(found.body),
      labels: labels?.nodes ?? [],
      assignees: (assignees?.nodes ?? []).filter((one) => one !== null),
      commentCount: comments.totalCount,
      sourceRepo: { ...repository, source },
    }
    if (found.__typename === 'Issue') {
      // NOT_PLANNED gives 'not_planned'; no reason at all counts as completed. A reopened issue
      // has a reason too, but the next line ignores this value while the issue is open.
      const closed = found.stateReason && found.stateReason !== 'COMPLETED' ? 'not_planned' : 'completed'
      return { kind: 'issue', ...fields, state: found.issueState === 'OPEN' ? 'open' : closed }
    }
    return {
      kind: 'pull',
      ...fields,
      state: pullState(found.pullState),
      draft: found.isDraft,
      head: found.headRefName,
      base: found.baseRefName,
      headSha: found.headRefOid,
      headRepo: found.headRepository ?? null,
    }
  })
}

export function pullState(state: string): 'open' | 'closed' | 'merged' {
  // Takes any string, since the status form doesn't limit it to the known states; an unknown one
  // counts as closed.
  return state === 'MERGED' ? 'merged' : state === 'OPEN' ? 'open' : 'closed'
}

/** GitHub doesn't tell names apart by their case. */
export function isSame(one: HostRepository, other: HostRepository): boolean {
  return `${one.owner}/${one.repo}`.toLowerCase() === `${other.owner}/${other.repo}`.toLowerCase()
}
