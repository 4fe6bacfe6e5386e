/*
 * Writes a check run as plain text for an agent: what it is and how it ended, then its output, the
 * steps that failed and the annotations. Parts that the run lacks are left out, and the whole is
 * cut at a fixed length.
 */
import type { CiRun } from '../../contract/trackers'
import { isFailedConclusion } from '../checks/failed-conclusion'

/** Annotations can be megabytes, which no model reads and no browser keeps. */
const longest = 20_000

/** A check run as the agent reads it. */
export function writeCheck({ name, workflowName, status, conclusion, detailsUrl, output, steps, annotations }: CiRun): string {
  const failedSteps = steps.filter((step) => isFailedConclusion(step.conclusion))
  // Annotations come last, so the cut at the end takes them first and the name and status stay.
  const blocks = [
    `check: ${workflowName ? `${workflowName} / ` : ''}${name}`,
    `status: ${status} / ${conclusion ?? 'unknown'}`,
    detailsUrl && `url: ${detailsUrl}`,
    output?.title && `title: ${output.title}`,
    output?.summary && `summary:\n${output.summary}`,
    failedSteps.length > 0 &&
      `failed steps:\n${failedSteps.map((step) => `step ${step.number ?? '?'}: ${step.name} → ${step.conclusion}`).join('\n')}`,
    annotations.length > 0 && `annotations:\n${annotations.map(writeAnnotation).join('\n---\n')}`,
  ]
  const text = blocks.filter(Boolean).join('\n\n')
  // Of 25,000 characters the first 20,000 stay. The marker is added after the cut, so the result
  // is slightly longer than `longest`.
  return text.length > longest ? `${text.slice(0, longest)}\n… (cut)` : text
}

function writeAnnotation({ level, title, path, startLine, message, rawDetails }: CiRun['annotations'][number]): string {
  const heading = [level, title].filter(Boolean).join(' ')
  // A line number without a path says nothing, so it is dropped along with it.
  const place = path && `${path}${startLine ? `:${startLine}` : ''}`
  return [heading, place, message, rawDetails].filter(Boolean).join('\n')
}
