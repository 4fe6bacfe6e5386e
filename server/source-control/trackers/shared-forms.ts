import { z } from 'zod'
import {
  lastChangeOf,
  type CiSummary,
  type PullDetail,
  type Reviewer,
  type TrackerComment,
  type TrackerPerson,
} from '../../../src/contract/trackers'
import { parseUrl } from '../../../src/lib/parse-url'

// What both hosts write alike. One odd field must not spoil a list: it counts as missing.

export const optionalText = z
  .string()
  .nullish()
  .transform((value) => value || undefined)

/** Any address but an "https" one would be asked of this server, or show others on the way what is looked at. */
export const picture = optionalText.transform((url) => (parseUrl(url ?? '')?.protocol === 'https:' ? url : undefined))

export function personOf(login: string, avatarUrl: string | undefined): TrackerPerson {
  return avatarUrl ? { login, avatarUrl } : { login }
}

/** Each once. */
export function listReviewers(asked: readonly Reviewer[], others: readonly Reviewer[]): PullDetail['reviewers'] {
  const all = [...others.map((one) => ({ ...one, isAsked: false })), ...asked.map((one) => ({ ...one, isAsked: true }))]
  return [...new Map(all.map((one) => [one.id, one])).values()]
}

const mostComments = 100

/** A conversation is as new as its last reply. They come in the order in which they began. */
export function keepNewest(comments: readonly TrackerComment[]): TrackerComment[] {
  const byTime = (timeOf: (comment: TrackerComment) => string | null | undefined) => (one: TrackerComment, other: TrackerComment) =>
    (timeOf(one) ?? '').localeCompare(timeOf(other) ?? '')
  return comments
    .toSorted(byTime(lastChangeOf))
    .slice(-mostComments)
    .toSorted(byTime(({ createdAt }) => createdAt))
}

const longestBody = 20_000

export function cutBody(text: string | null | undefined): { body: string; bodyTruncated: boolean } {
  const body = text ?? ''
  return { body: body.slice(0, longestBody), bodyTruncated: body.length > longestBody }
}

export type CheckOutcome = 'success' | 'failure' | 'pending' | 'other'

/** Null: nothing checks this. What was skipped or is neutral neither fails nor holds up. */
export function summarizeChecks(counts: readonly (readonly [CheckOutcome, number])[]): CiSummary | null {
  const sum = (outcome?: CheckOutcome) => counts.reduce((total, [found, count]) => total + (!outcome || found === outcome ? count : 0), 0)
  const [total, success, failure, pending] = [sum(), sum('success'), sum('failure'), sum('pending')]
  if (total === 0) return null
  const state = failure > 0 ? 'failure' : pending > 0 ? 'pending' : success > 0 ? 'success' : 'unknown'
  return { state, total, success, failure, pending }
}

export const failedConclusions: readonly string[] = ['failure', 'timed_out', 'cancelled', 'action_required', 'startup_failure']

export function outcomeOf(conclusion: string | null): CheckOutcome {
  if (conclusion === null) return 'pending'
  return conclusion === 'success' ? 'success' : failedConclusions.includes(conclusion) ? 'failure' : 'other'
}

/** "#12" names one item exactly, "!12" a merge request. */
export function readNumber(query: string, kind: 'issue' | 'pull'): number | null {
  const number = Number((kind === 'pull' ? /^[#!]?(\d{1,9})$/ : /^#?(\d{1,9})$/).exec(query.trim())?.[1])
  return number > 0 ? number : null
}
