import { contentSearchSchema } from '../../contract/files'
import { normalizePath } from '../../lib/paths'
import { runtimeFetch } from '../request'
import { type ContentSearchOptions, type ContentSearchResult, FileSystemError, reachQuery } from './files-api'
import { readJson, readRecord } from './json-answers'

export async function searchContents(options: ContentSearchOptions): Promise<ContentSearchResult> {
  const { directory, query, regex, limit, includeHidden, respectGitignore, signal } = options
  const response = await runtimeFetch('/api/fs/find-in-files', {
    query: { query, regex: regex === true, limit, ...reachQuery({ includeHidden, respectGitignore }) },
    directory: normalizePath(directory),
    cache: 'no-store',
    signal,
  })
  return response.ok ? parseContentSearch(await readJson(response)) : refusedContentSearch(response)
}

function parseContentSearch(answer: unknown): ContentSearchResult {
  const parsed = contentSearchSchema.safeParse(answer)
  if (!parsed.success) throw new FileSystemError('Content search returned an invalid response', 'invalid-response')
  const { matches, ...rest } = parsed.data
  return { status: 'ok', matches: matches.map((match) => ({ ...match, path: normalizePath(match.path) })), ...rest }
}

async function refusedContentSearch(response: Response): Promise<ContentSearchResult> {
  const { error, reason } = await readRecord(response)
  const message = typeof error === 'string' ? error : ''
  if (response.status === 501 && reason === 'search-unavailable') return { status: 'unavailable' }
  if (response.status === 400 && reason === 'invalid-pattern') {
    return { status: 'invalid-pattern', message: message || 'Invalid regular expression' }
  }
  throw new FileSystemError(message || response.statusText || 'Failed to search file contents', undefined, response.status)
}
