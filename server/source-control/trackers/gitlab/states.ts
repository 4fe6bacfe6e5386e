/*
 * Asks GitLab's GraphQL API how known issues and merge requests stand, and which merge requests
 * come from given branches. Both questions share `pullFields`, the `pull` form and `describe`, so
 * a merge request looks the same whichever way it was found. `readStates` asks by number and
 * answers in the order of its items. `findPulls` first reads the project for its present path and
 * its parent, then pages through the merge requests of both.
 */
import { z } from 'zod'
import type { HostRepository } from '../../../../src/contract/source-control'
import type { ItemState, PullStatus } from '../../../../src/contract/trackers'
import { groupBy } from '../../../../src/lib/collections'
import type { HostClient } from '../host-client'
import type { BranchPullFound, NumberedItem } from '../hosting'
import { summarizePipeline } from './checks'
import { describeMerge } from './detail'
import { readProject } from './projects'
import { pullState, repositoryAt } from './references'

/**
 * Has to name each field that `pull` requires: one that is left out here fails the parse of the
 * whole answer, not of one merge request.
 */
const pullFields = `nodes {
  iid title webUrl state draft sourceBranch targetBranch diffHeadSha detailedMergeStatus mergedAt updatedAt
  project { fullPath } sourceProject { fullPath } headPipeline { status }
}`
const place = z.object({ fullPath: z.string() })
const pull = z.object({
  iid: z.coerce.number(),
  title: z.string(),
  webUrl: z.string(),
  state: z.string(),
  draft: z.boolean(),
  sourceBranch: z.string(),
  targetBranch: z.string(),
  diffHeadSha: z.string().nullish(),
  detailedMergeStatus: z.string().nullish(),
  mergedAt: z.string().nullish(),
  updatedAt: z.string(),
  project: place,
  sourceProject: place.nullish(),
  headPipeline: z.object({ status: z.string() }).nullish(),
})
const pulls = z.object({ nodes: z.array(pull) })

/**
 * Owner and repo are those of the project in which the merge request was made, because its number
 * counts there. For one from a fork to its parent, that is the parent.
 */
function describe(found: z.output<typeof pull>): PullStatus {
  return {
    provider: 'gitlab',
    ...repositoryAt(found.project.fullPath),
    number: found.iid,
    title: found.title,
    url: found.webUrl,
    state: pullState(found.state),
    draft: found.draft,
    head: found.sourceBranch,
    base: found.targetBranch,
    headSha: found.diffHeadSha ?? '',
    ...describeMerge(found.detailedMergeStatus),
    checks: summarizePipeline(found.headPipeline?.status),
  }
}

/**
 * Holds for the numbers as well as for the branch names in one request.
 */
const mostAtOnce = 100
const mostPages = 5
const branchPage = z.object({
  project: z
    .object({ mergeRequests: pulls.extend({ pageInfo: z.object({ hasNextPage: z.boolean(), endCursor: z.string().nullable() }) }) })
    .nullish(),
})

/**
 * Repositories are asked side by side, the parts of one repository after each other: 250 items of
 * one project make three requests, with 100, 100 and 50. A request that fails rejects the whole
 * call.
 */
export async function readStates(client: HostClient, items: readonly NumberedItem[]): Promise<(ItemState | null)[]> {
  const issue = z.object({ iid: z.coerce.number(), title: z.string(), webUrl: z.string(), state: z.string() })
  const form = z.object({ project: z.object({ mergeRequests: pulls, issues: z.object({ nodes: z.array(issue) }) }).nullish() })
  const states = new Map<NumberedItem, ItemState>()
  await Promise.all(
    [...groupBy(items, ({ owner, repo }) => `${owner}/${repo}`)].map(async ([path, own]) => {
      for (let start = 0; start < own.length; start += mostAtOnce) {
        const part = own.slice(start, start + mostAtOnce)
        // GitLab counts issues and merge requests apart, so number 7 may be both. Each kind
        // therefore goes into a list of its own, and is looked up again only in the answer for
        // that kind.
        const numbersOf = (kind: NumberedItem['kind']) => part.flatMap((item) => (item.kind === kind ? String(item.number) : []))
        const { project } = await client.query(
          `query ($path: ID!, $pulls: [String!], $issues: [String!]) { project(fullPath: $path) {
        mergeRequests(iids: $pulls) { ${pullFields} } issues(iids: $issues) { nodes { iid title webUrl state } }
      } }`,
          { path, pulls: numbersOf('pull'), issues: numbersOf('issue') },
          form,
        )
        // Found by number, since the answer need not keep the order of the question. What isn't in
        // it gets no entry, nor does anything of a project that came back as null.
        for (const item of part) {
          const isIt = ({ iid }: { iid: number }) => iid === item.number
          if (item.kind === 'pull') {
            const found = project?.mergeRequests.nodes.find(isIt)
            if (found) states.set(item, { kind: 'pull', ...describe(found) })
          } else {
            const found = project?.issues.nodes.find(isIt)
            if (found)
              states.set(item, {
                kind: 'issue',
                title: found.title,
                url: found.webUrl,
                state: found.state === 'closed' ? 'completed' : 'open',
              })
          }
        }
      }
    }),
  )
  // The map goes by the item objects themselves, so two equal items have an entry each and the
  // answer is as long as `items`.
  return items.map((item) => states.get(item) ?? null)
}

/** A merge request to the project that this was forked from is listed there only. */
export async function findPulls(client: HostClient, repository: HostRepository, branches: readonly string[]): Promise<BranchPullFound[]> {
  // A remote may still have the name that the project had before.
  const { path_with_namespace: path, forked_from_project: parent } = await readProject(client, repository)
  // Reads one project, up to 5 pages of 100. The names are matched by the host, but whose branch
  // it is gets decided here, against `path`: also in the parent, only what comes from this
  // repository counts.
  const read = async (project: string, names: readonly string[]): Promise<BranchPullFound[]> => {
    const found: BranchPullFound[] = []
    let after: string | null = null
    for (let page = 1; page <= mostPages; page++) {
      // The type is written out because `after` goes into this call and is set from its answer, a
      // circle that TypeScript can't infer.
      const answer: z.output<typeof branchPage> = await client.query(
        `query ($path: ID!, $branches: [String!], $after: String) { project(fullPath: $path) {
        mergeRequests(sourceBranches: $branches, sort: CREATED_DESC, first: 100, after: $after) { pageInfo { hasNextPage endCursor } ${pullFields} }
      } }`,
        { path: project, branches: names, after },
        branchPage,
      )
      // A project that came back as null has no `pageInfo` either, which ends the loop below after
      // this page.
      const { nodes, pageInfo } = answer.project?.mergeRequests ?? { nodes: [] }
      for (const node of nodes) {
        // In a busy project most branches of this name are those of others.
        if (node.sourceProject?.fullPath !== path) continue
        // No closing time is asked for, so one that was closed without a merge takes the time of
        // its last change.
        const isOpen = pullState(node.state) === 'open'
        found.push({
          branch: node.sourceBranch,
          pull: describe(node),
          endedAt: isOpen ? null : Date.parse(node.mergedAt ?? node.updatedAt),
        })
      }
      after = pageInfo?.hasNextPage ? pageInfo.endCursor : null
      if (!after) break
      // The newest come first, so as soon as each branch has one, further pages could only bring
      // older ones.
      if (names.every((name) => found.some(({ branch }) => branch === name))) break
    }
    return found
  }
  const all: BranchPullFound[] = []
  // With 250 branches and a parent there are three rounds of two readings each. Within a round,
  // what was found in the project itself stands before what was found in its parent.
  for (let start = 0; start < branches.length; start += mostAtOnce) {
    const names = branches.slice(start, start + mostAtOnce)
    all.push(...(await Promise.all([path, ...(parent ? [parent.path_with_namespace] : [])].map((project) => read(project, names)))).flat())
  }
  return all
}
