import type { PullDetail, TrackerComment } from '../../contract/trackers'

type Commit = PullDetail['commits'][number]

export type TimelineEntry =
  | { kind: 'comment'; key: string; comment: TrackerComment }
  /** The commits between two comments. */
  | { kind: 'commits'; key: string; commits: Commit[] }

/** Comments and commits as they followed each other. A comment stands before a commit of the same moment. */
export function mergeTimeline(comments: readonly TrackerComment[], commits: readonly Commit[]): TimelineEntry[] {
  const events = [
    // A verdict may have no address of its own.
    ...comments.map((comment) => ({
      time: comment.createdAt ?? '',
      comment,
      key: `${comment.url} ${comment.review} ${comment.author?.login}`,
    })),
    ...commits.map((commit) => ({ time: commit.committedAt, commit, key: `commit:${commit.sha}` })),
  ]
  const entries: TimelineEntry[] = []
  for (const event of events.toSorted((one, other) => Date.parse(one.time) - Date.parse(other.time) || 0)) {
    const last = entries.at(-1)
    if ('comment' in event) entries.push({ kind: 'comment', key: event.key, comment: event.comment })
    else if (last?.kind === 'commits') last.commits.push(event.commit)
    else entries.push({ kind: 'commits', key: event.key, commits: [event.commit] })
  }
  return entries
}
