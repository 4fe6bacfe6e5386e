/*
 * Gathers what is known of a merge request's checks into one list of runs with a summary. The
 * merge request names its head pipeline; that pipeline's jobs are read together with the pipelines
 * it started, then the statuses other systems left on the commit are added. Logs of failed jobs
 * are fetched last and written into run objects already in the list. GitLab's status words pass
 * through one table to become conclusions, and a word missing there means "not finished". Most
 * side reads fall back to nothing when they fail, while the merge request and the jobs of its own
 * pipeline must be readable.
 */
import { z } from 'zod'
import type { CiRun, CiSummary, PullChecks } from '../../../../src/contract/trackers'
import type { HostClient } from '../host-client'
import type { NumberedItem } from '../hosting'
import { optionalText, outcomeOf, summarizeChecks } from '../shared-forms'
import { pathOf } from './references'

/**
 * A status that is not listed, such as "running" or "pending", yields no conclusion. Callers turn
 * that into null and treat the run as still open, so a new final status has to be added here.
 */
const conclusions: Record<string, string> = {
  success: 'success',
  failed: 'failure',
  canceled: 'cancelled',
  canceling: 'cancelled',
  skipped: 'skipped',
  manual: 'skipped',
}

/** A pipeline as one check: how many jobs it has is only told with them. */
export function summarizePipeline(status: string | null | undefined): CiSummary | null {
  // Lower-casing lets "SUCCESS" and "success" find the same entry. No status means no pipeline and
  // gives null, whereas an unlisted status still counts as one check.
  return status ? summarizeChecks([[outcomeOf(conclusions[status.toLowerCase()] ?? null), 1]]) : null
}

const job = z.object({
  id: z.number(),
  name: z.string(),
  stage: z.string(),
  status: z.string(),
  allow_failure: z.boolean().catch(false),
  started_at: optionalText,
  finished_at: optionalText,
  web_url: optionalText,
  failure_reason: optionalText,
})
const pipelineForm = z.object({
  id: z.number(),
  project_id: z.number(),
  status: z.string(),
  web_url: optionalText,
  yaml_errors: optionalText,
})
type Pipeline = z.output<typeof pipelineForm>
const bridge = job.extend({ downstream_pipeline: pipelineForm.nullish() })
const outsideStatus = z.object({
  id: z.number(),
  name: z.string(),
  status: z.string(),
  allow_failure: z.boolean().catch(false),
  description: optionalText,
  target_url: optionalText,
  started_at: optionalText,
  finished_at: optionalText,
})

/** The end of a log says why. */
const longestLog = 4_000
const mostLogs = 5
/** One pipeline may start others, and they in turn. */
const deepestPipeline = 3

/**
 * `job` is set just for runs with a log to fetch. It carries the project too, because a job of a
 * downstream pipeline may belong to another project than the merge request.
 */
type Found = { run: CiRun; job?: { id: number; project: number } }

export async function readChecks(client: HostClient, item: NumberedItem): Promise<PullChecks> {
  const { sha, head_pipeline: pipeline } = await client.read(
    `${pathOf(item)}/merge_requests/${item.number}`,
    z.object({ sha: optionalText, head_pipeline: pipelineForm.extend({ sha: optionalText, ref: optionalText }).nullish() }),
  )
  // Merged with its target to be checked, it has a commit that nobody else knows.
  const isMerged = /^refs\/merge-requests\/\d+\/(merge|train)$/.test(pipeline?.ref ?? '')
  // For a merged ref the merge request's own sha is reported, otherwise the pipeline's. The empty
  // string remains when neither is known.
  const headSha = (isMerged ? sha : pipeline?.sha) ?? sha ?? ''
  const found = pipeline ? await readPipeline(client, pipeline) : []
  // Statuses are asked for at the commit the pipeline ran on, even when that is the merged commit
  // and differs from `headSha`.
  const outside = await readOutside(client, item, pipeline?.sha ?? headSha)
  // A status whose id equals that of a run from the pipeline is the same job told twice, so the
  // pipeline's version wins.
  const known = new Set(found.map(({ run }) => run.id))
  const runs = [...found.map(({ run }) => run), ...outside.filter(({ id }) => !known.has(id))]
  // A failure that was allowed is "neutral" by now, so it takes none of the five places. Runs
  // without `job` have no log to read.
  const failed = found.filter(({ run, job: place }) => place && run.conclusion === 'failure').slice(0, mostLogs)
  await Promise.all(
    failed.map(async ({ run, job: place }) => {
      // `run` is the same object that stands in `runs`, so changing it here changes the result.
      // The title from the failure reason survives; without a log, the output stays as it was.
      const log = await readLog(client, place!.project, place!.id)
      if (log) run.output = { ...run.output, summary: log }
    }),
  )
  return { headSha, runs, summary: summarizeChecks(runs.map(({ conclusion }) => [outcomeOf(conclusion), 1])) }
}

async function readPipeline(client: HostClient, pipeline: Pipeline, depth = 1): Promise<Found[]> {
  const path = `/projects/${pipeline.project_id}/pipelines/${pipeline.id}`
  const [jobs, bridges] = await Promise.all([
    client.readAll(`${path}/jobs`, job),
    client.readOr([], `${path}/bridges?per_page=100`, z.array(bridge)),
  ])
  const children = bridges.map(async ({ downstream_pipeline: child, ...one }): Promise<Found[]> => {
    // The top pipeline has depth 1, so children are read at depths 2 and 3 and a bridge found at
    // depth 3 is not followed. A child that cannot be read or has no runs is represented by the
    // bridge job that started it.
    const inner = child && depth < deepestPipeline ? await readPipeline(client, child, depth + 1).catch(() => []) : []
    return inner.length > 0 ? inner : [{ run: describeJob(one) }]
  })
  const found = [
    ...jobs.toReversed().map((one): Found => ({ run: describeJob(one), job: { id: one.id, project: pipeline.project_id } })),
    ...(await Promise.all(children)).flat(),
  ]
  // It may have failed before its first job, or for another reason than a job.
  const outcome = outcomeOf(conclusions[pipeline.status] ?? null)
  // The pipeline gets a run of its own when its failure or pending state shows in none of its
  // runs. For instance, a pipeline with a YAML error and no jobs would otherwise leave an empty
  // list, as if nothing had been checked.
  const isTold = found.some(({ run }) => ['failure', outcome].includes(outcomeOf(run.conclusion)))
  if (isTold || (outcome !== 'failure' && outcome !== 'pending')) return found
  const conclusion = conclusions[pipeline.status] ?? null
  const run: CiRun = {
    id: `pipeline-${pipeline.id}`,
    name: `Pipeline #${pipeline.id}`,
    conclusion,
    status: conclusion ? 'completed' : 'in_progress',
    detailsUrl: pipeline.web_url,
    steps: [],
    annotations: [],
    ...(pipeline.yaml_errors && { output: { summary: pipeline.yaml_errors } }),
  }
  return [{ run }, ...found]
}

/**
 * "failed" becomes "neutral" when failure is allowed and "failure" when not. Null means that it
 * has not ended.
 */
const conclusionOf = ({ status, allow_failure }: { status: string; allow_failure: boolean }) =>
  status === 'failed' && allow_failure ? 'neutral' : (conclusions[status] ?? null)

function describeJob(found: z.output<typeof job>): CiRun {
  const conclusion = conclusionOf(found)
  // A reason such as "script_failure" is shown as "script failure".
  const title = found.failure_reason?.replaceAll('_', ' ')
  return {
    id: String(found.id),
    name: found.name,
    workflowName: found.stage,
    conclusion,
    status: conclusion ? 'completed' : found.status === 'running' ? 'in_progress' : 'queued',
    startedAt: found.started_at,
    completedAt: found.finished_at,
    detailsUrl: found.web_url,
    steps: [],
    annotations: [],
    ...(title && { output: { title } }),
  }
}

/** What other systems say of the commit. GitLab lists its own jobs among it. */
async function readOutside(client: HostClient, item: NumberedItem, sha: string): Promise<CiRun[]> {
  if (!sha) return []
  const path = `${pathOf(item)}/repository/commits/${encodeURIComponent(sha)}/statuses?per_page=100`
  const statuses = await client.readOr([], path, z.array(outsideStatus))
  return statuses.flatMap((found): CiRun[] => {
    // A target ending in, say, "/jobs/123" is taken for one of GitLab's own jobs and dropped, as
    // is a status without a target.
    if (!found.target_url || /\/(builds|jobs|pipelines)\/\d+$/.test(found.target_url)) return []
    const conclusion = conclusionOf(found)
    return [
      {
        id: String(found.id),
        name: found.name,
        conclusion,
        status: conclusion ? 'completed' : 'in_progress',
        startedAt: found.started_at,
        completedAt: found.finished_at,
        detailsUrl: found.target_url,
        steps: [],
        annotations: [],
        ...(found.description && { output: { summary: found.description } }),
      },
    ]
  })
}

/**
 * Any failure to get the log gives undefined, so one lost log does not spoil the whole answer. The
 * end is trimmed before cutting, so that blank lines do not use up the 4,000 characters.
 */
async function readLog(client: HostClient, project: number, id: number): Promise<string | undefined> {
  const answer = await client.ask(`/projects/${project}/jobs/${id}/trace`, { accept: '*/*' }).catch(() => null)
  if (answer?.status !== 200) return undefined
  // Colours, and the marks by which GitLab folds a log.
  return (
    answer.body
      .toString('utf8')
      // oxlint-disable-next-line no-control-regex
      .replace(/\u001B\[[\d;]*[A-Za-z]|section_(start|end):\d+:\S*|\r/g, '')
      .trimEnd()
      .slice(-longestLog)
  )
}
