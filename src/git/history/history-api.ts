/*
 * Asks the server for a page of commits, for the details of one, and for the diff of one file in
 * it. Each call names the repository by its directory and hands over the schema of the answer.
 */
import { gitDiffSchema, type GitDiff } from '../../contract/git-changes'
import { commitDetailsSchema, historyPageSchema, type CommitDetails, type CommitFile, type HistoryPage } from '../../contract/git-history'
import { callServer } from '../../runtime/call-server'

/**
 * `version` is left out when the list is read from the top. Further pages send the one they
 * continue, and the caller compares it with the version in the answer.
 */
type PageOptions = { isAll: boolean; skip: number; count: number; version?: string }

export function getHistoryPage(directory: string, { isAll, skip, count, version }: PageOptions): Promise<HistoryPage> {
  const query = { all: String(isAll), skip: String(skip), count: String(count), version }
  return callServer('/api/git/history', historyPageSchema, { directory, query })
}

export function getCommitDetails(directory: string, hash: string): Promise<CommitDetails> {
  return callServer('/api/git/commit', commitDetailsSchema, { directory, query: { hash } })
}

type FileRequest = Pick<CommitFile, 'path' | 'from'> & { contextLines?: number }

export function getCommitDiff(directory: string, hash: string, { path, from, contextLines }: FileRequest): Promise<GitDiff> {
  // Without contextLines this stays undefined, while 0 is still sent, as "0".
  const query = { hash, path, from, context: contextLines?.toString() }
  return callServer('/api/git/commit-diff', gitDiffSchema, { directory, query })
}
