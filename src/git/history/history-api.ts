import { gitDiffSchema, type GitDiff } from '../../contract/git-changes'
import { commitDetailsSchema, historyPageSchema, type CommitDetails, type CommitFile, type HistoryPage, type WantedCommits } from '../../contract/git-history'
import { callServer } from '../../runtime/call-server'

type PageOptions = { isAll: boolean; skip: number; count: number; version?: string; wanted?: WantedCommits; signal?: AbortSignal }

export function getHistoryPage(directory: string, { isAll, skip, count, version, wanted, signal }: PageOptions): Promise<HistoryPage> {
  const query = { all: String(isAll), skip: String(skip), count: String(count), version, ...(wanted && describeWanted(wanted)) }
  return callServer('/api/git/history', historyPageSchema, { directory, query, signal, failure: 'Failed to read the history' })
}

function describeWanted(wanted: WantedCommits) {
  return 'text' in wanted ? { text: wanted.text, lines: String(wanted.inLines ?? false) } : { path: wanted.path, line: String(wanted.line) }
}

export function getCommitDetails(directory: string, hash: string): Promise<CommitDetails> {
  return callServer('/api/git/commit', commitDetailsSchema, { directory, query: { hash }, failure: 'Failed to read the commit' })
}

type FileRequest = Pick<CommitFile, 'path' | 'from'> & { contextLines?: number }

export function getCommitDiff(directory: string, hash: string, { path, from, contextLines }: FileRequest): Promise<GitDiff> {
  const query = { hash, path, from, context: contextLines?.toString() }
  return callServer('/api/git/commit-diff', gitDiffSchema, { directory, query, failure: 'Failed to read the change' })
}
