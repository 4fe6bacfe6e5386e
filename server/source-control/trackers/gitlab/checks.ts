import { z } from 'zod'
import type { CiRun, CiSummary, PullChecks } from '../../../../src/contract/trackers'
import type { HostClient } from '../host-client'
import type { NumberedItem } from '../hosting'
import { optionalText, outcomeOf, summarizeChecks } from '../shared-forms'
import { pathOf } from './references'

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

/** The end of a log says why. */
const longestLog = 4_000
const mostLogs = 5

export async function readChecks(client: HostClient, item: NumberedItem): Promise<PullChecks> {
  const { sha, head_pipeline: pipeline } = await client.read(
    `${pathOf(item)}/merge_requests/${item.number}`,
    z.object({
      sha: optionalText,
      head_pipeline: z.object({ id: z.number(), project_id: z.number(), sha: optionalText, ref: optionalText }).nullish(),
    }),
  )
  if (!pipeline) return { headSha: sha ?? '', summary: null, runs: [] }
  const jobs = await client.readAll(`/projects/${pipeline.project_id}/pipelines/${pipeline.id}/jobs`, job)
  const failed = jobs.filter(({ status }) => status === 'failed').slice(0, mostLogs)
  const logs = new Map(await Promise.all(failed.map(async ({ id }) => [id, await readLog(client, pipeline.project_id, id)] as const)))
  const runs = jobs.toReversed().map((found): CiRun => {
    const conclusion = found.status === 'failed' && found.allow_failure ? 'neutral' : (conclusions[found.status] ?? null)
    const output = { title: found.failure_reason?.replaceAll('_', ' '), text: logs.get(found.id) }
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
      ...((output.title || output.text) && { output }),
    }
  })
  // Merged with its target to be checked, it has a commit that nobody else knows.
  const isMerged = /^refs\/merge-requests\/\d+\/(merge|train)$/.test(pipeline.ref ?? '')
  return {
    headSha: (isMerged ? sha : pipeline.sha) ?? sha ?? '',
    runs,
    summary: summarizeChecks(runs.map(({ conclusion }) => [outcomeOf(conclusion), 1])),
  }
}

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
