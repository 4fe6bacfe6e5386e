/*
 * Finds issues and merge requests in a project and, if it is a fork, in its parent as well. A
 * query that is a number or the address of an item is looked up directly; other text becomes a
 * filtered list from both projects, merged into one page. A cursor holds one place per project, so
 * the two lists can advance at different speeds. The project's own list must be readable, while a
 * parent that is closed to the account is named in the page instead of failing it.
 */
import { z } from 'zod'
import type { HostRepository } from '../../../../src/contract/source-control'
import type { ReferencePage, ReferenceQuery, RepositoryReference } from '../../../../src/contract/trackers'
import { HttpFailure } from '../../../http/failure'
import { parseUrl } from '../../../../src/lib/parse-url'
import type { HostClient } from '../host-client'
import type { ItemKind } from '../hosting'
import { describePlace, mergeParts, pageSize, readPlace, readPlaces, type Part } from '../merge-lists'
import { readNumber } from '../shared-forms'
import { findHeads, readProject } from './projects'
import { describeIssue, describePull, issueForm, pathOf, pullForm, repositoryAt } from './references'

const sections = { issue: 'issues', pull: 'merge_requests' } as const

export async function readReferences(client: HostClient, repository: HostRepository, query: ReferenceQuery): Promise<ReferencePage> {
  const { path_with_namespace, forked_from_project: parent } = await readProject(client, repository)
  // A remote may still have the name that the project had before, by which GitLab changes nothing.
  const own = repositoryAt(path_with_namespace)
  const upstream = parent ? repositoryAt(parent.path_with_namespace) : null
  // Only merge requests are written with "!", whichever list is open.
  const kind = query.query.trim().startsWith('!') ? 'pull' : query.kind
  const number = readNumber(query.query, kind)
  // An address is looked for only when the text was not read as a number, so a direct lookup has
  // one kind of target.
  const addressed = number ? null : findAddressed(client, query.query)
  const sides = upstream ? [own, upstream] : [own]
  // A number exists independently in the fork and its parent, so both are asked and up to two
  // items may come back.
  const named = number ? sides.map((side) => ({ ...side, kind, number })) : addressed ? [addressed] : []
  if (named.length > 0) {
    const found = await Promise.all(named.map((item) => orNull(readReference(client, own, item))))
    const items = found.filter((item) => item !== null)
    // Bare digits that match no item go on to the text search, so "2024" can still find a title. A
    // query like "!15" or an address ends here with an empty page.
    if (items.length > 0 || !/^\d+$/.test(query.query.trim())) return { items, cursor: null }
  }
  // `states` has no entry for "not_planned", so without this return `readPart` would fall back to
  // listing open items.
  if (query.state === 'not_planned') return { items: [], cursor: null }
  const places = readPlaces(query.cursor)
  // A null place skips that project's list. Only the parent's reading goes through `orNull`: a 403
  // or 404 from the own project rejects.
  const [ownPart, upstreamPart] = await Promise.all([
    places[0] === null ? undefined : readPart(client, own, 'origin', query, places[0]),
    places[1] === null || !upstream ? undefined : orNull(readPart(client, upstream, 'upstream', query, places[1])),
  ])
  const page = mergeParts(places, [ownPart, upstreamPart ?? undefined])
  // `undefined` means that the parent was not asked, null that it refused. Only the refusal is
  // reported as `hiddenUpstream`, so the two must not be merged before this line.
  return upstreamPart === null ? { ...page, hiddenUpstream: `${upstream!.owner}/${upstream!.repo}` } : page
}

/** Null: it isn't there, or not for this account. */
function orNull<Answer>(reading: Promise<Answer>): Promise<Answer | null> {
  // Other failures, such as a status of 500 or a lost connection, are thrown on, so that they do
  // not pass for a missing item.
  return reading.catch((error: unknown) => {
    if (error instanceof HttpFailure && (error.status === 403 || error.status === 404)) return null
    throw error
  })
}

/** A text that is nothing but the address of one item, in whichever list it stands. */
function findAddressed(client: HostClient, text: string): (HostRepository & { kind: ItemKind; number: number }) | null {
  const url = parseUrl(text.trim())
  // "/group/sub/app/-/issues/7" gives the path "group/sub/app", the section "issues" and the
  // digits "7". Whatever follows the digits is ignored, and work items are treated as issues.
  const [, path, section, digits] = /^\/(.+)\/-\/(issues|work_items|merge_requests)\/(\d+)/.exec(url?.pathname ?? '') ?? []
  // The origin must be that of the account's own instance, since an item number elsewhere names
  // something else. A project path needs at least one slash to be split into owner and name.
  if (url?.origin !== client.account.instance || !path?.includes('/')) return null
  return { ...repositoryAt(path), kind: section === 'merge_requests' ? 'pull' : 'issue', number: Number(digits) }
}

/** Rejects with "NOT_FOUND". */
export async function readReference(
  client: HostClient,
  asked: HostRepository,
  item: HostRepository & { kind: ItemKind; number: number },
): Promise<RepositoryReference> {
  // Asked for alone, an item comes without the colours of its labels.
  const path = `${pathOf(item)}/${sections[item.kind]}?iids[]=${item.number}&scope=all&with_labels_details=true`
  const repository = { owner: item.owner, repo: item.repo }
  const source = item.owner === asked.owner && item.repo === asked.repo ? 'origin' : 'upstream'
  // Filtering by `iids[]` gives an empty list, not a 404, when the item does not exist. The error
  // is therefore made here, in a form that `orNull` recognises.
  const missing = () =>
    new HttpFailure(404, `GitLab has no such item in ${item.owner}/${item.repo} for your account.`, { code: 'NOT_FOUND' })
  if (item.kind === 'issue') {
    const [issue] = await client.read(path, z.array(issueForm))
    if (!issue) throw missing()
    return describeIssue(issue, source, repository)
  }
  const [pull] = await client.read(path, z.array(pullForm))
  if (!pull) throw missing()
  return describePull(pull, source, repository, await findHeads(client)(pull.source_project_id))
}

const states: Record<string, string> = { open: 'opened', completed: 'closed', closed: 'closed', merged: 'merged', all: 'all' }

async function readPart(
  client: HostClient,
  side: HostRepository,
  source: 'origin' | 'upstream',
  { kind, state, people, query }: ReferenceQuery,
  place: string,
): Promise<Part> {
  const before = readPlace(place)
  // Items already shown may come back with the same boundary time, so room for them is added to
  // the page. With 3 known items it asks for `pageSize` + 3, but for no more than 100.
  const count = Math.min(100, pageSize + (before?.known.length ?? 0))
  const { accountId } = client.account
  const filters: Record<ReferenceQuery['people'], Record<string, string>> = {
    any: {},
    created: { author_id: accountId },
    assigned: { assignee_id: accountId },
    'review-requested': { reviewer_id: accountId },
    // GitLab has no list of them.
    mentioned: { search: `@${client.userName}`, in: 'description' },
  }
  const fields = new URLSearchParams({
    scope: 'all',
    state: states[state] ?? 'opened',
    order_by: 'updated_at',
    sort: 'desc',
    with_labels_details: 'true',
    per_page: String(count),
    // Pages count positions: whatever is closed meanwhile would make them skip others.
    ...(before && { updated_before: before.until }),
    ...(query.trim() && { search: query.trim() }),
    ...filters[people],
  })
  const path = `${pathOf(side)}/${sections[kind]}?${fields}`
  // One finder serves the whole list, so merge requests from the same fork share a single project
  // read.
  const headOf = findHeads(client)
  const found: RepositoryReference[] =
    kind === 'issue'
      ? (await client.read(path, z.array(issueForm))).map((issue) => describeIssue(issue, source, side))
      : await Promise.all(
          (await client.read(path, z.array(pullForm))).map(async (pull) => {
            return describePull(pull, source, side, await headOf(pull.source_project_id))
          }),
        )
  const numberOf = ({ number }: RepositoryReference) => String(number)
  // Each item carries the place to resume from if the merged page ends with it. Places are
  // computed over the full list, known items included, because `describePlace` needs those read
  // before it.
  const items = found.map((item, index) => ({ item, place: describePlace(found.slice(0, index + 1), numberOf, before) ?? place }))
  // Known items are removed only now, after the places are set. `hasMore` compares the unfiltered
  // length with what was asked for, so a last page that is exactly full causes one further read.
  return { items: items.filter(({ item }) => !before?.known.includes(numberOf(item))), hasMore: found.length === count }
}
