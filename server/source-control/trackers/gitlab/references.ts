/*
 * Turns what GitLab tells of issues and merge requests into the references that the rest of the
 * program reads. Both forms are built on `common`, and both ways out pass through one `describe`,
 * to which `describeIssue` and `describePull` add the kind, the state and what only a pull request
 * has. Lists, counts and times that can't be read fall back to an empty or null value, while a
 * missing number, title, address or state fails the whole parse.
 */
import { z } from 'zod'
import type { HostRepository } from '../../../../src/contract/source-control'
import type { IssueReference, PullReference, TrackerLabel } from '../../../../src/contract/trackers'
import { cutBody, optionalText, personOf, picture } from '../shared-forms'

/** GitLab takes a project's whole path for its id. */
export const pathOf = ({ owner, repo }: HostRepository): string => `/projects/${encodeURIComponent(`${owner}/${repo}`)}`

/**
 * Groups can be nested, so the last slash parts the two: `a/b/c` gives the owner `a/b` and the
 * repo `c`.
 */
export function repositoryAt(path: string): HostRepository {
  const end = path.lastIndexOf('/')
  return { owner: path.slice(0, end), repo: path.slice(end + 1) }
}

export const user = z.object({ id: z.number(), username: z.string(), avatar_url: picture })
export type GitLabUser = z.output<typeof user>
export const person = user.nullish().transform((found) => (found ? personOf(found.username, found.avatar_url) : null))

export const label = z
  .object({ name: z.string(), color: z.string() })
  .transform(({ name, color }): TrackerLabel => ({ name, color: color.replace('#', '') }))

/**
 * A `catch` stands for its whole field: one label of another form empties the list of labels, not
 * just its own place.
 */
const common = {
  iid: z.number(),
  title: z.string(),
  web_url: z.string(),
  description: optionalText,
  author: person,
  created_at: z.string().nullable().catch(null),
  updated_at: z.string().nullable().catch(null),
  labels: z.array(label).catch([]),
  assignees: z.array(person).catch([]),
  user_notes_count: z.number().catch(0),
}
export const issueForm = z.object({ ...common, state: z.string() })
export const pullForm = z.object({
  ...common,
  state: z.string(),
  draft: z.boolean().catch(false),
  source_branch: z.string(),
  target_branch: z.string(),
  /** Missing while the request is being made. */
  sha: optionalText,
  source_project_id: z.number().nullish(),
  target_project_id: z.number().nullish(),
})

type Found = z.output<typeof issueForm>

/**
 * Assignees that came as null are dropped before the cut, so they take none of the 10 places.
 */
function describe(found: Found, source: 'origin' | 'upstream', repository: HostRepository) {
  return {
    provider: 'gitlab' as const,
    number: found.iid,
    title: found.title,
    url: found.web_url,
    ...cutBody(found.description),
    createdAt: found.created_at,
    updatedAt: found.updated_at,
    author: found.author,
    labels: found.labels,
    assignees: found.assignees.filter((one) => one !== null).slice(0, 10),
    commentCount: found.user_notes_count,
    sourceRepo: { owner: repository.owner, repo: repository.repo, source },
  }
}

export function describeIssue(found: Found, source: 'origin' | 'upstream', repository: HostRepository): IssueReference {
  return { kind: 'issue', ...describe(found, source, repository), state: found.state === 'closed' ? 'completed' : 'open' }
}

export function describePull(
  found: z.output<typeof pullForm>,
  source: 'origin' | 'upstream',
  repository: HostRepository,
  headRepo: PullReference['headRepo'],
): PullReference {
  return {
    kind: 'pull',
    ...describe(found, source, repository),
    state: pullState(found.state),
    draft: found.draft,
    head: found.source_branch,
    base: found.target_branch,
    headSha: found.sha ?? '',
    headRepo,
  }
}

/** "locked": it is being merged just now. */
export function pullState(state: string): PullReference['state'] {
  // Each word but these two counts as open, such as `opened`.
  return state === 'merged' ? 'merged' : state === 'closed' ? 'closed' : 'open'
}
