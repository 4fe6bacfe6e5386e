/*
 * Asks GitHub how issues, pull requests and branches stand, putting many questions into one
 * GraphQL query. Each question gets an alias made from its position, such as `i0` or `b0`, and the
 * answer is matched to its item by that alias. `inParts` splits long lists, so positions start
 * again at 0 in each part. Finding the pull requests of a branch begins with a short list by
 * branch name and turns to the REST interface where that list may have left out the right one. The
 * field texts and the zod forms describe the same data and have to change together.
 */
import { z } from 'zod'
import type { HostRepository } from '../../../../src/contract/source-control'
import type { CiSummary, ItemState, PullStatus } from '../../../../src/contract/trackers'
import type { HostClient } from '../host-client'
import type { BranchPullFound, NumberedItem } from '../hosting'
import { summarizeChecks, type CheckOutcome } from '../shared-forms'
import { pathOf } from './choices'
import { isSame, place, pullState } from './references'

/** Both kinds of checks, counted by how they stand. */
const checkFields =
  'statusCheckRollup { contexts(first: 1) { checkRunCountsByState { state count } statusContextCountsByState { state count } } }'

export const statusFields = `number title url state isDraft headRefName baseRefName headRefOid mergeable mergeStateStatus ${checkFields} repository { name owner { login } }`

/**
 * States that aren't listed, such as IN_PROGRESS or QUEUED, are counted as pending by
 * `summarizeCounts`. A new final state therefore needs an entry here, or its checks will look
 * unfinished for good.
 */
const outcomes: Record<string, CheckOutcome> = {
  SUCCESS: 'success',
  NEUTRAL: 'other',
  SKIPPED: 'other',
  STALE: 'other',
  COMPLETED: 'other',
  FAILURE: 'failure',
  ERROR: 'failure',
  TIMED_OUT: 'failure',
  CANCELLED: 'failure',
  ACTION_REQUIRED: 'failure',
  STARTUP_FAILURE: 'failure',
}
/**
 * Null becomes an empty list, so that the two kinds can be joined without asking whether either is
 * there.
 */
const counts = z
  .array(z.object({ state: z.string(), count: z.number() }))
  .nullish()
  .transform((all) => all ?? [])
export const countFields = 'checkRunCountsByState { state count } statusContextCountsByState { state count }'
export const countForm = { checkRunCountsByState: counts, statusContextCountsByState: counts }
type Counts = Record<keyof typeof countForm, { state: string; count: number }[]>

/** However many there are. */
export function summarizeCounts({ checkRunCountsByState: runs, statusContextCountsByState: contexts }: Counts): CiSummary | null {
  // Three runs with SUCCESS, one with IN_PROGRESS and one context with ERROR become ['success',
  // 3], ['pending', 1] and ['failure', 1]. The same outcome may occur in several pairs.
  return summarizeChecks([...runs, ...contexts].map(({ state, count }) => [outcomes[state] ?? 'pending', count]))
}

/**
 * A commit without any checks has no rollup. The last step turns undefined into null as well, so
 * that "no checks" has a single form.
 */
const rollup = z
  .object({ contexts: z.object(countForm) })
  .nullish()
  .transform((found) => found && summarizeCounts(found.contexts))
  .transform((summary) => summary ?? null)

const mergeStates: Record<string, PullStatus['mergeableState']> = {
  CLEAN: 'clean',
  HAS_HOOKS: 'clean',
  DIRTY: 'dirty',
  BLOCKED: 'blocked',
  BEHIND: 'behind',
  UNSTABLE: 'unstable',
}

/**
 * `mergeable` has three values: null while GitHub hasn't worked it out (UNKNOWN), true for
 * MERGEABLE and false for anything else, such as CONFLICTING. A merge state outside the table
 * above becomes 'unknown'.
 */
export const mergeForm = {
  mergeable: z.string().transform((state) => (state === 'UNKNOWN' ? null : state === 'MERGEABLE')),
  mergeStateStatus: z.string().transform((state) => mergeStates[state] ?? 'unknown'),
  statusCheckRollup: rollup,
}

export const statusForm = z
  .object({
    number: z.number(),
    title: z.string(),
    url: z.string(),
    state: z.string(),
    isDraft: z.boolean(),
    headRefName: z.string(),
    baseRefName: z.string(),
    headRefOid: z.string(),
    repository: place,
    ...mergeForm,
  })
  .transform((found): PullStatus => ({
    provider: 'github',
    ...found.repository,
    number: found.number,
    title: found.title,
    url: found.url,
    state: pullState(found.state),
    draft: found.isDraft,
    head: found.headRefName,
    base: found.baseRefName,
    headSha: found.headRefOid,
    mergeable: found.mergeable,
    mergeableState: found.mergeStateStatus,
    checks: found.statusCheckRollup,
  }))

/**
 * A JSON string is also a valid GraphQL string here. Quotes and backslashes in a branch name are
 * escaped, so they can't end the text early and break the query.
 */
const text = (value: string) => JSON.stringify(value)
const repositoryOf = ({ owner, repo }: HostRepository) => `repository(owner: ${text(owner)}, name: ${text(repo)})`

/** GitHub works on larger questions for so long that it gives up. */
const mostAtOnce = 40

/**
 * The parts are read one after another and their results joined in the order of the items: 90
 * items make parts of 40, 40 and 10. With no items nothing is read and the result is empty. A part
 * that fails fails the whole call.
 */
async function inParts<Item, Result>(items: readonly Item[], read: (part: readonly Item[]) => Promise<Result[]>): Promise<Result[]> {
  const parts = Array.from({ length: Math.ceil(items.length / mostAtOnce) }, (_, index) =>
    items.slice(index * mostAtOnce, (index + 1) * mostAtOnce),
  )
  const results: Result[] = []
  for (const part of parts) results.push(...(await read(part)))
  return results
}

/**
 * The result has one entry for each item, in the same order, so callers can match them by
 * position. An item that the answer doesn't have is null instead of being dropped, which would
 * shift those after it.
 */
export function readStates(client: HostClient, items: readonly NumberedItem[]): Promise<(ItemState | null)[]> {
  const issue = z.object({ title: z.string(), url: z.string(), state: z.string(), stateReason: z.string().nullish() })
  return inParts(items, async (part) => {
    const questions = part.map((item, index) => {
      const question =
        item.kind === 'pull'
          ? `pullRequest(number: ${item.number}) { ${statusFields} }`
          : `issue(number: ${item.number}) { title url state stateReason }`
      // The repository is named anew for each item, as the items may come from different ones. The
      // alias lets the same field be asked for many times with different arguments.
      return `i${index}: ${repositoryOf(item)} { ${question} }`
    })
    const answer = await client.query(
      `query { ${questions.join('\n')} }`,
      {},
      z.record(
        z.string(),
        z
          .object({
            pullRequest: statusForm.nullish(),
            issue: issue.nullish(),
          })
          .nullish(),
      ),
    )
    return part.map((_, index): ItemState | null => {
      // The whole entry is null when the repository wasn't found; the empty object then leads to
      // null below, just as a missing item does.
      const { pullRequest, issue: found } = answer[`i${index}`] ?? {}
      if (pullRequest) return { kind: 'pull', ...pullRequest }
      if (!found) return null
      const closed = found.stateReason && found.stateReason !== 'COMPLETED' ? 'not_planned' : 'completed'
      return { kind: 'issue', title: found.title, url: found.url, state: found.state === 'OPEN' ? 'open' : closed }
    })
  })
}

const branchFields = `${statusFields} closedAt headRepository { name owner { login } }`
/**
 * `statusForm` drops what it doesn't know, so these two extra fields are read by a form of their
 * own and joined to its result. `headRepository` may be null, as when the fork was deleted.
 */
const branchPull = z.intersection(statusForm, z.object({ closedAt: z.string().nullish(), headRepository: place.nullish() }))
type BranchPull = z.output<typeof branchPull>

/** Of all branches of this name, whoever's. In a busy project that is no place for one's own "main". */
const mostOfName = 10

/**
 * Looks in the repository and in the one it was forked from for pull requests whose head lies in
 * the repository itself. A branch can have several results or none, so they are told apart by
 * `branch` and not by position.
 */
export async function findPulls(client: HostClient, repository: HostRepository, branches: readonly string[]): Promise<BranchPullFound[]> {
  const pulls = z.object({ nodes: z.array(branchPull) })
  const listOf = (
    branch: string,
  ) => `pullRequests(headRefName: ${text(branch)}, first: ${mostOfName}, orderBy: { field: CREATED_AT, direction: DESC }) {
    nodes { ${branchFields} }
  }`
  const found = await inParts(branches, async (part) => {
    const lists = part.map((branch, index) => `b${index}: ${listOf(branch)}`).join('\n')
    // The form is built for this part alone, with one list for each alias. Keys made at run time
    // are unknown to the type, which is why `findOwn` needs its cast.
    const side = z.intersection(place, z.object(Object.fromEntries(part.map((_, index) => [`b${index}`, pulls]))))
    // A remote may still have the name that the repository had before.
    const answer = await client.queryRepository(
      `query { ${repositoryOf(repository)} { name owner { login } ${lists} parent { name owner { login } ${lists} } } }`,
      {},
      z.intersection(side, z.object({ parent: side.nullish() })),
    )
    // A stranger's branch may have the same name.
    const isOwn = ({ headRepository }: BranchPull) => headRepository && isSame(headRepository, answer)
    // A list shorter than ten is complete, so finding nothing of one's own in it is final. Ten
    // foreign pull requests named "main" may hide an older one of one's own, and then GitHub is
    // asked again by owner. That result is filtered too, because an owner and a branch name don't
    // yet settle the repository.
    const findOwn = async (target: z.output<typeof side>, index: number) => {
      const { nodes } = (target as Record<string, z.output<typeof pulls>>)[`b${index}`]!
      const own = nodes.filter(isOwn)
      return own.length > 0 || nodes.length < mostOfName ? own : (await readPullsOf(client, target, answer, part[index]!)).filter(isOwn)
    }
    const perBranch = part.map(async (branch, index) => {
      const own = await Promise.all([answer, ...(answer.parent ? [answer.parent] : [])].map((target) => findOwn(target, index)))
      return own.flat().map(({ closedAt, headRepository: _head, ...pull }): BranchPullFound => {
        return { branch, pull, endedAt: closedAt ? Date.parse(closedAt) : null }
      })
    })
    return (await Promise.all(perBranch)).flat()
  })
  return found
}

/** Only the other interface can be asked for the branch of one owner. */
async function readPullsOf(client: HostClient, target: HostRepository, { owner }: HostRepository, branch: string): Promise<BranchPull[]> {
  // REST can filter by `owner:branch`, but its answer has another shape. Only the numbers are
  // taken from it, and the fields are then asked for by GraphQL, so that both ways end in the same
  // `BranchPull`.
  const query = new URLSearchParams({ head: `${owner}:${branch}`, state: 'all', per_page: String(mostOfName) })
  const numbers = await client.read(`${pathOf(target)}/pulls?${query}`, z.array(z.object({ number: z.number() })))
  // Without numbers the query below would have an empty selection, which GraphQL doesn't accept.
  if (numbers.length === 0) return []
  const questions = numbers.map(({ number }) => `p${number}: pullRequest(number: ${number}) { ${branchFields} }`)
  const answer = await client.queryRepository(
    `query { ${repositoryOf(target)} { ${questions.join('\n')} } }`,
    {},
    z.record(z.string(), branchPull.nullish()),
  )
  return Object.values(answer).filter((pull) => pull !== null && pull !== undefined)
}
