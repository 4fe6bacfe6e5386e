import type { GitDiff } from '../../contract/git-changes'
import { getGitDiff, getWholeGitDiff } from '../../git/api/changes-api'
import { getCommitDiff } from '../../git/history/history-api'
import type { RepositoryScope } from './review-files'

/** Everything since a commit, staged or not; or what one commit changed. */
export type ComparedPoint = { since: string } | { commit: string }

/** Where the diffs of a list of files come from. */
export type DiffSource = RepositoryScope | ComparedPoint

type FileRequest = { path: string; from?: string; contextLines?: number }

export function readFileDiff(directory: string, source: DiffSource, file: FileRequest): Promise<GitDiff> {
  if (typeof source === 'string') return getGitDiff(directory, { ...file, staged: source === 'staged' })
  return 'commit' in source ? getCommitDiff(directory, source.commit, file) : getGitDiff(directory, { ...file, since: source.since })
}

/** The patches of all files that git knows, one after the other. */
export function readWholeDiff(directory: string, source: DiffSource): Promise<GitDiff> {
  return getWholeGitDiff(directory, typeof source === 'string' ? { staged: source === 'staged' } : source)
}

/** A commit stays what it is. */
export function canChangeLater(source: DiffSource): boolean {
  return typeof source === 'string' || 'since' in source
}
