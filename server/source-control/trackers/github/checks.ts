/*
 * Collects everything that reported on the head commit of a pull request into one list of `CiRun`.
 * `readChecks` goes from page to page by cursor, and `readPage` sends one GraphQL request for
 * each. The Zod forms check the answer and reshape it in the same step, so that check runs and the
 * simpler commit statuses leave the parser looking alike. The summary is made from the counts that
 * come with the last page read.
 */
import { z } from 'zod'
import type { HostRepository } from '../../../../src/contract/source-control'
import type { CiRun, PullChecks } from '../../../../src/contract/trackers'
import { HttpFailure } from '../../../http/failure'
import type { HostClient } from '../host-client'
import type { NumberedItem } from '../hosting'
import { failedConclusions, optionalText } from '../shared-forms'
import { countFields, countForm, summarizeCounts } from './states'

/**
 * GraphQL writes its enums in capitals. A missing value becomes null, so `FAILURE` gives `failure`
 * and a run that is still going gives null.
 */
const lowerCase = z
  .string()
  .nullish()
  .transform((word) => word?.toLowerCase() ?? null)
const times = { startedAt: optionalText, completedAt: optionalText }
/**
 * Expects lower case. Whatever is neither completed nor in progress, such as `waiting` or
 * `pending`, counts as queued.
 */
const statusOf = (status: string): CiRun['status'] =>
  status === 'completed' ? 'completed' : status === 'in_progress' ? 'in_progress' : 'queued'

const step = z.object({ name: z.string(), number: z.number(), status: z.string().toLowerCase(), conclusion: lowerCase, ...times })
const annotation = z
  .object({
    message: z.string(),
    path: optionalText,
    title: optionalText,
    rawDetails: optionalText,
    annotationLevel: lowerCase,
    location: z.object({ start: z.object({ line: z.number() }), end: z.object({ line: z.number() }) }),
  })
  .transform(({ annotationLevel, location, ...found }) => {
    return { ...found, level: annotationLevel ?? undefined, startLine: location.start.line, endLine: location.end.line }
  })

const checkRun = z
  .object({
    __typename: z.literal('CheckRun'),
    id: z.string(),
    name: z.string(),
    status: z.string().toLowerCase(),
    conclusion: lowerCase,
    ...times,
    detailsUrl: optionalText,
    title: optionalText,
    summary: optionalText,
    text: optionalText,
    checkSuite: z.object({ workflowRun: z.object({ workflow: z.object({ name: z.string() }) }).nullish() }).nullish(),
    steps: z.object({ nodes: z.array(step) }).nullish(),
    annotations: z.object({ nodes: z.array(annotation) }).nullish(),
  })
  .transform(({ __typename, title, summary, text, checkSuite, steps, annotations, ...run }): CiRun => {
    // A run without a conclusion is looked up as an empty text. Steps are passed on only for runs
    // that failed, annotations for all.
    const hasFailed = failedConclusions.includes(run.conclusion ?? '')
    // `status` has to follow the spread, because it replaces the raw word from `run`: `WAITING`
    // was lowered to `waiting` and ends as `queued`.
    return {
      ...run,
      status: statusOf(run.status),
      workflowName: checkSuite?.workflowRun?.workflow.name,
      output: title || summary || text ? { title, summary, text } : undefined,
      steps: hasFailed ? (steps?.nodes ?? []) : [],
      annotations: annotations?.nodes ?? [],
    }
  })

const context = z
  .object({
    __typename: z.literal('StatusContext'),
    id: z.string(),
    context: z.string(),
    state: z.string().toLowerCase(),
    description: optionalText,
    targetUrl: optionalText,
    createdAt: optionalText,
  })
  .transform((found): CiRun => {
    // A commit status has one state where a check run has status and conclusion, so it is split in
    // two: `pending` gives `in_progress` with a null conclusion, `success` gives `completed` with
    // `success`, and others such as `error` give `completed` with `failure`.
    const isPending = ['pending', 'expected'].includes(found.state)
    return {
      id: found.id,
      name: found.context,
      status: isPending ? 'in_progress' : 'completed',
      conclusion: isPending ? null : found.state === 'success' ? 'success' : 'failure',
      startedAt: found.createdAt,
      detailsUrl: found.targetUrl,
      steps: [],
      annotations: [],
      output: found.description ? { summary: found.description } : undefined,
    }
  })

/** A hundred on each. */
const mostPages = 20

/**
 * Reads at most 20 pages, thus 2,000 runs. Beyond that the list ends without an error. A commit on
 * which nothing reported gives no runs and a null summary.
 */
export async function readChecks(client: HostClient, { owner, repo, number }: NumberedItem): Promise<PullChecks> {
  const runs: CiRun[] = []
  let after: string | null = null
  for (let page = 1; ; page++) {
    // The type is written out because `after` goes into this call and is later set from its
    // result, a circle that TypeScript can't infer through.
    const { headRefOid, statusCheckRollup }: Page = await readPage(client, { owner, repo, number, after })
    const { contexts } = statusCheckRollup ?? {}
    runs.push(...(contexts?.nodes ?? []))
    // Null both on the last page and when GitHub sends no cursor, so the loop can't begin again
    // from the first page.
    after = contexts?.pageInfo.hasNextPage ? contexts.pageInfo.endCursor : null
    if (after && page < mostPages) continue
    // The head is the one that the last page named.
    return { headSha: headRefOid, runs, summary: contexts ? summarizeCounts(contexts) : null }
  }
}

/**
 * `__typename` decides which of the two forms reads a node, so the query has to ask for it.
 * `statusCheckRollup` is null when the commit has no checks at all.
 */
const pageForm = z.object({
  headRefOid: z.string(),
  statusCheckRollup: z
    .object({
      contexts: z.object({
        ...countForm,
        pageInfo: z.object({ hasNextPage: z.boolean(), endCursor: z.string().nullable() }),
        nodes: z.array(z.discriminatedUnion('__typename', [checkRun, context])),
      }),
    })
    .nullish(),
})
type Page = z.output<typeof pageForm>

/**
 * `question` serves as the variables of the query as it is, so its keys must bear the names that
 * the query declares. A null `after` asks for the first page.
 */
async function readPage(client: HostClient, question: HostRepository & { number: number; after: string | null }): Promise<Page> {
  const { pullRequest } = await client.queryRepository(
    `query ($owner: String!, $repo: String!, $number: Int!, $after: String) { repository(owner: $owner, name: $repo) {
    pullRequest(number: $number) { headRefOid statusCheckRollup { contexts(first: 100, after: $after) { ${countFields} pageInfo { hasNextPage endCursor } nodes {
      __typename
      ... on CheckRun {
        id name status conclusion startedAt completedAt detailsUrl title summary text checkSuite { workflowRun { workflow { name } } }
        steps(first: 50) { nodes { name number status conclusion startedAt completedAt } }
        annotations(first: 50) { nodes { message path title rawDetails annotationLevel location { start { line } end { line } } } }
      }
      ... on StatusContext { id context state description targetUrl createdAt }
    } } } }
  } }`,
    question,
    z.object({ pullRequest: pageForm.nullish() }),
  )
  if (pullRequest) return pullRequest
  const { owner, repo, number } = question
  throw new HttpFailure(404, `GitHub has no pull request #${number} in ${owner}/${repo} for your account.`, { code: 'NOT_FOUND' })
}
