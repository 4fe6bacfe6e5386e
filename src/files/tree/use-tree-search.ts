import { useEffect, useState } from 'react'
import type { ContentSearchResult, FilesApi, FileSearchHit } from '../../runtime/files/files-api'
import { captureRuntime } from '../../runtime/runtime-guard'
import { describeFailure, explainFailure } from '../../sessions/describe-failure'

export type SearchOptions = { regex: boolean; includeHidden: boolean; respectGitignore: boolean }

export type ContentSearchState =
  | { status: 'idle' | 'searching' | 'unavailable' }
  | ({ status: 'results'; query: string } & Omit<Extract<ContentSearchResult, { status: 'ok' }>, 'status'>)
  | { status: 'invalid-pattern'; message: string }
  | { status: 'failed'; message: string }

const typingPause = 250
const mostNames = 20
const mostMatches = 200

type Search = { files: FilesApi | undefined; directory: string; query: string }

/** The places at which the query stands in the files. What was found for the letters before stays until the new answer is there. */
export function useSidebarContentSearch({ files, directory, query, ...options }: Search & SearchOptions): ContentSearchState {
  const { regex, includeHidden, respectGitignore } = options
  const [state, setState] = useState<ContentSearchState>({ status: 'idle' })
  const wanted = query.trim()
  const searchContents = wanted && directory ? files?.searchContents : undefined

  useEffect(() => {
    if (!searchContents) return
    const stopped = new AbortController()
    const { signal } = stopped
    const runtime = captureRuntime()
    const timer = setTimeout(async () => {
      setState((before) => (before.status === 'results' && before.matches.length > 0 ? before : { status: 'searching' }))
      const asked = { directory, query: wanted, regex, includeHidden, respectGitignore, limit: mostMatches, signal }
      const found = await searchContents(asked).then(
        (result) => toState(result, wanted),
        (error: unknown): ContentSearchState => {
          return { status: 'failed', message: describeFailure(error) ?? '' }
        },
      )
      if (!signal.aborted && runtime.isCurrent()) setState(found)
    }, typingPause)
    return () => {
      clearTimeout(timer)
      stopped.abort()
    }
  }, [searchContents, directory, wanted, regex, includeHidden, respectGitignore])

  return searchContents ? state : { status: 'idle' }
}

function toState(result: ContentSearchResult, query: string): ContentSearchState {
  return result.status === 'ok' ? { ...result, query, status: 'results' } : result
}

type FoundNames = { query: string; hits: readonly FileSearchHit[]; failure?: string }

/** The files whose names fit the query, or until they are found the one before; null while the first answer is on its way. */
export function useNameSearch({ files, directory, query, includeHidden, respectGitignore }: Search & SearchOptions): FoundNames | null {
  const [names, setNames] = useState<FoundNames | null>(null)
  const wanted = query.trim()
  useEffect(() => {
    if (!files || !wanted || !directory) return
    let isWanted = true
    const runtime = captureRuntime()
    const timer = setTimeout(async () => {
      const asked = { directory, query: wanted, maxResults: mostNames, includeHidden, respectGitignore }
      const found = await files.search(asked).then(
        (hits): FoundNames => ({ query: wanted, hits }),
        (error: unknown): FoundNames => ({ query: wanted, hits: [], failure: explainFailure(error) }),
      )
      if (isWanted && runtime.isCurrent()) setNames(found)
    }, typingPause)
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [files, directory, wanted, includeHidden, respectGitignore])
  return names
}
