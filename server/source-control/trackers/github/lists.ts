import { z } from 'zod'
import type { HostRepository } from '../../../../src/contract/source-control'
import type { ReferencePage, ReferenceQuery, RepositoryReference } from '../../../../src/contract/trackers'
import { parseUrl } from '../../../../src/lib/parse-url'
import type { HostClient } from '../host-client'
import { mergeParts, pageSize, readPlaces } from '../merge-lists'
import { readNumber } from '../shared-forms'
import { isSame, issueFields, place, pullFields, referenceForm } from './references'

export async function readReferences(client: HostClient, repository: HostRepository, query: ReferenceQuery): Promise<ReferencePage> {
  const named = findNamed(query.query, repository)
  if (named) {
    const item = await readReference(client, repository, named)
    // Numbers are words to search for as well.
    if (item?.kind === query.kind || !/^\d+$/.test(query.query.trim())) return { items: item?.kind === query.kind ? [item] : [], cursor: null }
  }
  // The search learns of changes only after a while, but knows more filters.
  const isPlain = !query.query.trim() && query.people === 'any' && !(query.kind === 'issue' && ['completed', 'not_planned'].includes(query.state))
  return isPlain ? listNewest(client, repository, query) : search(client, repository, query)
}

/** A text that is nothing but the number or the address of one item. */
function findNamed(text: string, repository: HostRepository): (HostRepository & { number: number }) | null {
  const number = readNumber(text)
  if (number) return { ...repository, number }
  const url = parseUrl(text.trim())
  const [owner, repo, kind, digits] = url?.pathname.split('/').filter(Boolean) ?? []
  const found = ['issues', 'pull'].includes(kind ?? '') ? readNumber(digits ?? '') : null
  return url?.hostname === 'github.com' && owner && repo && found ? { owner, repo, number: found } : null
}

export async function readReference(client: HostClient, asked: HostRepository, item: HostRepository & { number: number }): Promise<RepositoryReference | null> {
  const { repository } = await client.query(`query ($owner: String!, $repo: String!, $number: Int!) {
    repository(owner: $owner, name: $repo) { issueOrPullRequest(number: $number) { ${issueFields} ${pullFields} } }
  }`, { owner: item.owner, repo: item.repo, number: item.number }, z.object({
    repository: z.object({ issueOrPullRequest: referenceForm(asked).nullish() }).nullish(),
  }))
  return repository?.issueOrPullRequest ?? null
}

// ---- without a search

const states = {
  issue: { open: ['OPEN'], all: ['OPEN', 'CLOSED'] },
  pull: { open: ['OPEN'], merged: ['MERGED'], closed: ['CLOSED'], all: ['OPEN', 'CLOSED', 'MERGED'] },
} as Record<string, Record<string, string[]>>

async function listNewest(client: HostClient, asked: HostRepository, { kind, state, cursor }: ReferenceQuery): Promise<ReferencePage> {
  const places = readPlaces(cursor)
  const [own, upstream] = places
  const [field, type, fields] = kind === 'issue' ? ['issues', 'IssueState', issueFields] : ['pullRequests', 'PullRequestState', pullFields]
  const listOf = (side: string) => `
    items: ${field}(first: ${pageSize}, after: $${side}, states: $states, orderBy: { field: UPDATED_AT, direction: DESC }) @include(if: $${side}GoesOn) {
      pageInfo { hasNextPage } edges { cursor node { ${fields} } }
    }`
  const listForm = z.object({
    pageInfo: z.object({ hasNextPage: z.boolean() }),
    edges: z.array(z.object({ cursor: z.string(), node: referenceForm(asked) })),
  }).optional()
  const { repository } = await client.query(`
    query ($owner: String!, $repo: String!, $states: [${type}!], $own: String, $ownGoesOn: Boolean!, $upstream: String, $upstreamGoesOn: Boolean!) {
      repository(owner: $owner, name: $repo) { name ${listOf('own')} parent { name ${listOf('upstream')} } }
    }`, {
    owner: asked.owner, repo: asked.repo, states: states[kind]?.[state] ?? ['OPEN'],
    own: own || null, ownGoesOn: own !== null, upstream: upstream || null, upstreamGoesOn: upstream !== null,
  }, z.object({ repository: z.object({ items: listForm, parent: z.object({ items: listForm }).nullish() }).nullish() }))

  return mergeParts(places, [repository?.items, repository?.parent?.items].map((list) => list && {
    items: list.edges.map(({ node, cursor: place }) => ({ item: node, place })), hasMore: list.pageInfo.hasNextPage,
  }))
}

// ---- with a search

const people = { any: '', created: 'author:@me', assigned: 'assignee:@me', mentioned: 'mentions:@me', 'review-requested': 'review-requested:@me' }
const searchedStates: Record<string, string> = {
  open: 'is:open', completed: 'is:closed reason:completed', not_planned: 'is:closed reason:"not planned"',
  merged: 'is:merged', closed: 'is:closed is:unmerged', all: '',
}

async function search(client: HostClient, asked: HostRepository, query: ReferenceQuery): Promise<ReferencePage> {
  const upstream = await readParent(client, asked)
  const places = [asked, ...(upstream ? [upstream] : [])]
  const words = [
    `(${places.map(({ owner, repo }) => `repo:${owner}/${repo}`).join(' OR ')})`, query.kind === 'issue' ? 'is:issue' : 'is:pr', searchedStates[query.state],
    people[query.people], 'sort:updated-desc', query.query.trim(),
  ]
  const { search: found } = await client.query(`query ($words: String!, $after: String) {
    search(query: $words, type: ISSUE_ADVANCED, first: ${pageSize}, after: $after) {
      pageInfo { hasNextPage endCursor } nodes { ${issueFields} ${pullFields} }
    }
  }`, { words: words.filter(Boolean).join(' '), after: query.cursor ?? null }, z.object({
    search: z.object({
      pageInfo: z.object({ hasNextPage: z.boolean(), endCursor: z.string().nullable() }),
      nodes: z.array(referenceForm(asked).nullable().catch(null)),
    }),
  }))
  // Words of the search may lead to other repositories.
  const items = found.nodes.filter((item) => item !== null && places.some((one) => isSame(one, item.sourceRepo))) as RepositoryReference[]
  return { items, cursor: found.pageInfo.hasNextPage ? found.pageInfo.endCursor : null }
}

export async function readParent(client: HostClient, { owner, repo }: HostRepository): Promise<HostRepository | null> {
  const { repository } = await client.query(
    'query ($owner: String!, $repo: String!) { repository(owner: $owner, name: $repo) { parent { name owner { login } } } }', { owner, repo },
    z.object({ repository: z.object({ parent: place.nullish() }).nullish() }),
  )
  return repository?.parent ?? null
}
