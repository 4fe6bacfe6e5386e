import { z } from 'zod'
import type { HostRepository } from '../../../../src/contract/source-control'
import type { CiSummary, ItemState, PullStatus } from '../../../../src/contract/trackers'
import type { HostClient } from '../host-client'
import type { BranchPullFound, NumberedItem } from '../hosting'
import { summarizeChecks, type CheckOutcome } from '../shared-forms'
import { isSame, place, pullState } from './references'

/** Both kinds of checks, counted by how they stand. */
const checkFields = `statusCheckRollup { contexts(first: 1) {
  checkRunCountsByState { state count } statusContextCountsByState { state count }
} }`

export const statusFields = `number title url state isDraft headRefName baseRefName headRefOid mergeable mergeStateStatus ${checkFields} repository { name owner { login } }`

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
const counts = z
  .array(z.object({ state: z.string(), count: z.number() }))
  .nullish()
  .transform((all) => all ?? [])
const rollup = z
  .object({ contexts: z.object({ checkRunCountsByState: counts, statusContextCountsByState: counts }) })
  .nullish()
  .transform((found): CiSummary | null => {
    const { checkRunCountsByState: runs = [], statusContextCountsByState: contexts = [] } = found?.contexts ?? {}
    return summarizeChecks([...runs, ...contexts].map(({ state, count }) => [outcomes[state] ?? 'pending', count]))
  })

const mergeStates: Record<string, PullStatus['mergeableState']> = {
  CLEAN: 'clean',
  HAS_HOOKS: 'clean',
  DIRTY: 'dirty',
  BLOCKED: 'blocked',
  BEHIND: 'behind',
  UNSTABLE: 'unstable',
}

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

const text = (value: string) => JSON.stringify(value)
const repositoryOf = ({ owner, repo }: HostRepository) => `repository(owner: ${text(owner)}, name: ${text(repo)})`

/** GitHub works on larger questions for so long that it gives up. */
const mostAtOnce = 40

async function inParts<Item, Result>(items: readonly Item[], read: (part: readonly Item[]) => Promise<Result[]>): Promise<Result[]> {
  const parts = Array.from({ length: Math.ceil(items.length / mostAtOnce) }, (_, index) =>
    items.slice(index * mostAtOnce, (index + 1) * mostAtOnce),
  )
  const results: Result[] = []
  for (const part of parts) results.push(...(await read(part)))
  return results
}

export function readStates(client: HostClient, items: readonly NumberedItem[]): Promise<(ItemState | null)[]> {
  const issue = z.object({ title: z.string(), url: z.string(), state: z.string(), stateReason: z.string().nullish() })
  return inParts(items, async (part) => {
    const questions = part.map((item, index) => {
      const question =
        item.kind === 'pull'
          ? `pullRequest(number: ${item.number}) { ${statusFields} }`
          : `issue(number: ${item.number}) { title url state stateReason }`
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
      const { pullRequest, issue: found } = answer[`i${index}`] ?? {}
      if (pullRequest) return { kind: 'pull', ...pullRequest }
      if (!found) return null
      const closed = found.stateReason && found.stateReason !== 'COMPLETED' ? 'not_planned' : 'completed'
      return { kind: 'issue', title: found.title, url: found.url, state: found.state === 'OPEN' ? 'open' : closed }
    })
  })
}

export async function findPulls(client: HostClient, repository: HostRepository, branches: readonly string[]): Promise<BranchPullFound[]> {
  const pulls = z.object({
    nodes: z.array(z.intersection(statusForm, z.object({ closedAt: z.string().nullish(), headRepository: place.nullish() }))),
  })
  const listOf = (
    branch: string,
  ) => `pullRequests(headRefName: ${text(branch)}, first: 10, orderBy: { field: CREATED_AT, direction: DESC }) {
    nodes { ${statusFields} closedAt headRepository { name owner { login } } }
  }`
  const found = await inParts(branches, async (part) => {
    const lists = part.map((branch, index) => `b${index}: ${listOf(branch)}`).join('\n')
    const side = z.object(Object.fromEntries(part.map((_, index) => [`b${index}`, pulls])))
    // A remote may still have the name that the repository had before.
    const { repository: answer } = await client.query(
      `query { ${repositoryOf(repository)} { name owner { login } ${lists} parent { ${lists} } } }`,
      {},
      z.object({ repository: z.intersection(z.intersection(place, side), z.object({ parent: side.nullish() })).nullish() }),
    )
    return part.map((branch, index) => {
      const name = `b${index}`
      return [...(answer?.[name]?.nodes ?? []), ...(answer?.parent?.[name]?.nodes ?? [])].flatMap(
        ({ closedAt, headRepository, ...pull }) => {
          // A stranger's branch may have the same name.
          return answer && headRepository && isSame(headRepository, answer)
            ? { branch, pull, endedAt: closedAt ? Date.parse(closedAt) : null }
            : []
        },
      )
    })
  })
  return found.flat()
}
