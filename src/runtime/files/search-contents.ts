/*
 * Searches the contents of files under a folder and turns the server's answer into a result the
 * view can show. An accepted answer must fit the schema; a refused one becomes a result for two
 * known reasons and is thrown otherwise.
 */
import { contentSearchSchema } from '../../contract/files'
import { normalizePath } from '../../lib/paths'
import { runtimeFetch } from '../request'
import { type ContentSearchOptions, type ContentSearchResult, FileSystemError, reachQuery, readFailure } from './files-api'
import { readJson } from './json-answers'

export async function searchContents(options: ContentSearchOptions): Promise<ContentSearchResult> {
  const { directory, query, regex, limit, includeHidden, respectGitignore, signal } = options
  const response = await runtimeFetch('/api/fs/find-in-files', {
    query: { query, regex: regex === true, limit, ...reachQuery({ includeHidden, respectGitignore }) },
    directory: normalizePath(directory),
    cache: 'no-store',
    signal,
  })
  // Just one branch runs, and so the body is read only once.
  return response.ok ? parseContentSearch(await readJson(response)) : refusedContentSearch(response)
}

function parseContentSearch(answer: unknown): ContentSearchResult {
  const parsed = contentSearchSchema.safeParse(answer)
  if (!parsed.success) throw new FileSystemError('', 'invalid-response')
  // `rest` takes along what else the schema lets through, such as why a search stopped early.
  const { matches, ...rest } = parsed.data
  return { status: 'ok', matches: matches.map((match) => ({ ...match, path: normalizePath(match.path) })), ...rest }
}

async function refusedContentSearch(response: Response): Promise<ContentSearchResult> {
  const failure = await readFailure(response)
  if (failure.reason === 'search-unavailable') return { status: 'unavailable' }
  // The server's sentence, for instance `Missing )`, goes along to explain the pattern's mistake.
  if (failure.reason === 'invalid-pattern') return { status: 'invalid-pattern', message: failure.message }
  // Also reached when the refusal gives no known reason.
  throw failure
}
