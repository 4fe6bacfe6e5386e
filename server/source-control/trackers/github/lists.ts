/*
 * Finds the issues or pull requests for one page of a list, in a repository and in the one it was
 * forked from. `readReferences` first tries to read the text as a number or an address, and only
 * then asks for a list. Without words or special filters `listNewest` reads both repositories
 * directly, otherwise `search` asks GitHub's search. The two write their cursors differently, so a
 * cursor is good only for the query that it came with.
 */
import { z } from 'zod'
import type { HostRepository } from '../../../../src/contract/source-control'
import type { ReferencePage, ReferenceQuery, RepositoryReference } from '../../../../src/contract/trackers'
import { parseUrl } from '../../../../src/lib/parse-url'
import type { HostClient } from '../host-client'
import { describePlace, mergeParts, pageSize, readPlace, readPlaces } from '../merge-lists'
import { readNumber } from '../shared-forms'
import { isSame, issueFields, place, pullFields, referenceForm } from './references'

export async function readReferences(client: HostClient, repository: HostRepository, query: ReferenceQuery): Promise<ReferencePage> {
  const number = readNumber(query.query, query.kind)
  // An address is looked for only if the text isn't a number already.
  const named = number ? null : findAddressed(query.query)
  let ofOtherKind: RepositoryReference[] = []
  if (number || named) {
    // A number can give two items, one from the fork and one from its parent. An address gives at
    // most one, and that may lie in another repository altogether.
    const found = number ? await readNumbered(client, repository, number) : [await readReference(client, repository, named!)]
    const there = found.filter((item) => item !== null && item !== undefined)
    const items = there.filter(({ kind }) => kind === query.kind)
    // An item of the kind asked for ends the matter. There is no cursor, since nothing can follow.
    if (items.length > 0) return { items, cursor: null }
    // Issues and pull requests share their numbers, and few people know which of them a link leads to.
    ofOtherKind = there
    // Numbers are words to search for as well.
    if (!/^\d+$/.test(query.query.trim())) return { items: ofOtherKind, cursor: null }
  }
  // The search learns of changes only after a while, but knows more filters.
  const isPlain =
    !query.query.trim() && query.people === 'any' && !(query.kind === 'issue' && ['completed', 'not_planned'].includes(query.state))
  // `states` has no entry for completed or not planned issues, so these must go to the search:
  // `listNewest` would fall back to the open ones.
  const page = await (isPlain ? listNewest(client, repository, query) : search(client, repository, query))
  // Items of the other kind step in only on an empty first page. On a later page they would appear
  // at the end of a list that had results.
  return page.items.length === 0 && !query.cursor ? { ...page, items: ofOtherKind } : page
}

/** A text that is nothing but the address of one item. */
function findAddressed(text: string): (HostRepository & { number: number }) | null {
  const url = parseUrl(text.trim())
  // `filter(Boolean)` drops the empty piece before the first slash. From
  // `/acme/tool/pull/12/files` this takes `acme`, `tool`, `pull` and `12`, and ignores the rest. A
  // text that is no address leaves all four undefined.
  const [owner, repo, kind, digits] = url?.pathname.split('/').filter(Boolean) ?? []
  const found = ['issues', 'pull'].includes(kind ?? '') ? readNumber(digits ?? '', 'pull') : null
  return url?.hostname === 'github.com' && owner && repo && found ? { owner, repo, number: found } : null
}

/**
 * `item` says where to look. `asked` is the repository whose list is being read and goes only to
 * the form.
 */
export async function readReference(
  client: HostClient,
  asked: HostRepository,
  item: HostRepository & { number: number },
): Promise<RepositoryReference | null> {
  const { issueOrPullRequest } = await client.queryRepository(
    `query ($owner: String!, $repo: String!, $number: Int!) {
    repository(owner: $owner, name: $repo) { issueOrPullRequest(number: $number) { ${issueFields} ${pullFields} } }
  }`,
    { owner: item.owner, repo: item.repo, number: item.number },
    z.object({ issueOrPullRequest: referenceForm(asked).nullish() }),
  )
  return issueOrPullRequest ?? null
}

/** A fork and what it was forked from count by themselves. */
async function readNumbered(
  client: HostClient,
  { owner, repo }: HostRepository,
  number: number,
): Promise<(RepositoryReference | null | undefined)[]> {
  // The same piece stands inside the repository and inside its parent, so one request looks up the
  // number in both.
  const item = `item: issueOrPullRequest(number: $number) { ${issueFields} ${pullFields} }`
  const found = await client.queryRepository(
    `query ($owner: String!, $repo: String!, $number: Int!) {
    repository(owner: $owner, name: $repo) { ${item} parent { ${item} } }
  }`,
    { owner, repo, number },
    z.object({
      item: referenceForm('origin').nullish(),
      parent: z.object({ item: referenceForm('upstream').nullish() }).nullish(),
    }),
  )
  // Either may be null or undefined, and `readReferences` filters these out.
  return [found.item, found.parent?.item]
}

// ---- without a search

const states = {
  issue: { open: ['OPEN'], all: ['OPEN', 'CLOSED'] },
  pull: { open: ['OPEN'], merged: ['MERGED'], closed: ['CLOSED'], all: ['OPEN', 'CLOSED', 'MERGED'] },
} as Record<string, Record<string, string[]>>

async function listNewest(client: HostClient, asked: HostRepository, { kind, state, cursor }: ReferenceQuery): Promise<ReferencePage> {
  // One place for each of the two lists. Null means that this list is used up.
  const places = readPlaces(cursor)
  const [own, upstream] = places
  const [field, type, fields] = kind === 'issue' ? ['issues', 'IssueState', issueFields] : ['pullRequests', 'PullRequestState', pullFields]
  const listOf = (side: string) => `
    items: ${field}(first: ${pageSize}, after: $${side}, states: $states, orderBy: { field: UPDATED_AT, direction: DESC }) @include(if: $${side}GoesOn) {
      pageInfo { hasNextPage } edges { cursor node { ${fields} } }
    }`
  const listForm = (source: 'origin' | 'upstream') =>
    z
      .object({
        pageInfo: z.object({ hasNextPage: z.boolean() }),
        edges: z.array(z.object({ cursor: z.string(), node: referenceForm(source) })),
      })
      .optional()
  // Any place that is empty but not null is sent as a null cursor, which starts that list from the
  // top. A state that `states` doesn't know falls back to open.
  const { isFork, items, parent } = await client.queryRepository(
    `
    query ($owner: String!, $repo: String!, $states: [${type}!], $own: String, $ownGoesOn: Boolean!, $upstream: String, $upstreamGoesOn: Boolean!) {
      repository(owner: $owner, name: $repo) { isFork ${listOf('own')} parent { name ${listOf('upstream')} } }
    }`,
    {
      owner: asked.owner,
      repo: asked.repo,
      states: states[kind]?.[state] ?? ['OPEN'],
      own: own || null,
      ownGoesOn: own !== null,
      upstream: upstream || null,
      upstreamGoesOn: upstream !== null,
    },
    z.object({ isFork: z.boolean(), items: listForm('origin'), parent: z.object({ items: listForm('upstream') }).nullish() }),
  )

  // The parts must stand in the order of `places`, the repository first and its parent second. A
  // list that was left out stays undefined. Each item carries its own cursor, not just the page's
  // last.
  const page = mergeParts(
    places,
    [items, parent?.items].map(
      (list) =>
        list && {
          items: list.edges.map(({ node, cursor: place }) => ({ item: node, place })),
          hasMore: list.pageInfo.hasNextPage,
        },
    ),
  )
  // Tells the caller that this is a fork whose parent the account can't see.
  return isFork && !parent ? { ...page, hiddenUpstream: '' } : page
}

// ---- with a search

const people = {
  any: '',
  created: 'author:@me',
  assigned: 'assignee:@me',
  mentioned: 'mentions:@me',
  'review-requested': 'review-requested:@me',
}
/**
 * GitHub counts merged pull requests as closed, so `closed` has to exclude them. The empty entry
 * adds no word to the search.
 */
const searchedStates: Record<string, string> = {
  open: 'is:open',
  completed: 'is:closed reason:completed',
  not_planned: 'is:closed reason:"not planned"',
  merged: 'is:merged',
  closed: 'is:closed is:unmerged',
  all: '',
}

async function search(client: HostClient, asked: HostRepository, query: ReferenceQuery): Promise<ReferencePage> {
  // Has to come first, because the search terms and the filter on the results both need the
  // present names.
  const { own, upstream, isFork } = await readFamily(client, asked)
  const places = [own, ...(upstream ? [upstream] : [])]
  const before = readPlace(query.cursor)
  // Becomes, for example, `(repo:ann/tool OR repo:acme/tool) is:pr is:open sort:updated-desc`.
  // Empty entries are dropped when the words are joined.
  const words = [
    `(${places.map(({ owner, repo }) => `repo:${owner}/${repo}`).join(' OR ')})`,
    query.kind === 'issue' ? 'is:issue' : 'is:pr',
    searchedStates[query.state],
    people[query.people],
    'sort:updated-desc',
    query.query.trim(),
    // Its own cursors count positions: whatever is closed meanwhile would make it skip others.
    before && `updated:<=${before.until}`,
  ]
  // `updated:<=` returns the items of the last moment once more, so as many are asked for on top
  // as are known already: with 4 known, 4 more than `pageSize`, but no more than the 100 that
  // GitHub allows. A node that the form can't read becomes null and doesn't spoil the page.
  const { search: found } = await client.query(
    `query ($words: String!, $count: Int!) {
    search(query: $words, type: ISSUE_ADVANCED, first: $count) {
      pageInfo { hasNextPage } nodes { ${issueFields} ${pullFields} }
    }
  }`,
    { words: words.filter(Boolean).join(' '), count: Math.min(100, pageSize + (before?.known.length ?? 0)) },
    z.object({
      search: z.object({
        pageInfo: z.object({ hasNextPage: z.boolean() }),
        nodes: z.array(referenceForm(own).nullable().catch(null)),
      }),
    }),
  )
  const all = found.nodes.filter((item) => item !== null)
  // Words of the search may lead to other repositories.
  const items = all.filter((item) => places.some((one) => isSame(one, item.sourceRepo)) && !before?.known.includes(item.url))
  // The next place is worked out from `all`, including the entries that were just filtered out,
  // and together with the place before it.
  return {
    items,
    cursor: found.pageInfo.hasNextPage ? describePlace(all, ({ url }) => url, before) : null,
    ...(isFork && !upstream && { hiddenUpstream: '' }),
  }
}

/** By the names that they have now. */
async function readFamily(
  client: HostClient,
  asked: HostRepository,
): Promise<{ own: HostRepository; upstream: HostRepository | null; isFork: boolean }> {
  // GitHub also answers to the former name of a renamed repository, so `owner` and `repo` may
  // differ from what was asked.
  const { owner, repo, parent, isFork } = await client.queryRepository(
    'query ($owner: String!, $repo: String!) { repository(owner: $owner, name: $repo) { isFork name owner { login } parent { name owner { login } } } }',
    { owner: asked.owner, repo: asked.repo },
    z.intersection(place, z.object({ isFork: z.boolean(), parent: place.nullish() })),
  )
  return { own: { owner, repo }, upstream: parent ?? null, isFork }
}
