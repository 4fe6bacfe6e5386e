import { type RefObject, useEffect, useState } from 'react'
import { isPathWithin } from '../../lib/paths'
import { pause } from '../../lib/pause'
import type { ContentSearchResult, FilesApi, FileSearchHit } from '../../runtime/files/files-api'
import { captureRuntime } from '../../runtime/runtime-guard'
import { describeFailure, explainFailure } from '../../sessions/describe-failure'
import { useDirectoryShowHidden } from '../../shell/file-listing-switches'
import { onGitRefreshHint } from '../../sync/events/git-refresh'

export type SearchOptions = { regex: boolean; includeHidden: boolean; respectGitignore: boolean }

export type ContentSearchState =
  | { status: 'idle' | 'searching' | 'unavailable' }
  | ({ status: 'results'; query: string } & Omit<Extract<ContentSearchResult, { status: 'ok' }>, 'status'>)
  | { status: 'invalid-pattern'; message: string }
  | { status: 'failed'; message: string }

/** In milliseconds. */
const typingPause = 250
/** For as long the server answers with the names it knows. */
const leastRest = 2_000
/** Searching takes a fifth of the time at most: in a large project it is work, and an agent may change files all the time. */
const restFactor = 4
const mostNames = 20
const mostMatches = 200

type Search = {
  files: FilesApi | undefined
  directory: string
  query: string
  /** Where the results are shown. */
  listRef: RefObject<HTMLElement | null>
}

/** Searches after a pause in typing, and again once files may have come or gone. Should that fail, what was found before stays. */
async function keepSearching(
  { directory, listRef }: Pick<Search, 'directory' | 'listRef'>,
  signal: AbortSignal,
  search: (isAgain: boolean) => Promise<void>,
): Promise<void> {
  await pause(typingPause)
  for (let isAgain = false; !signal.aborted; isAgain = true) {
    const changed = awaitChange(directory, signal)
    const begin = performance.now()
    await search(isAgain)
    await pause(Math.max(leastRest, restFactor * (performance.now() - begin)))
    await changed
    while (listRef.current && !mayMove(listRef.current)) await pause(typingPause)
  }
}

/** Results stay where they are under the pointer, and while somebody goes through them with the keys. Those that nobody sees can wait. */
function mayMove(list: HTMLElement): boolean {
  return !document.hidden && list.checkVisibility() && !list.matches(':is(:hover, :has(:focus-visible))')
}

function awaitChange(directory: string, signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const stopHints = onGitRefreshHint(({ directory: changed }) => {
      if (isPathWithin(changed, directory) || isPathWithin(directory, changed)) end()
    })
    const end = () => {
      stopHints()
      resolve()
    }
    signal.addEventListener('abort', end)
    // Whoever comes back may have changed something with another program.
    window.addEventListener('focus', end, { signal, once: true })
  })
}

/** The places at which the query stands in the files. What was found for the letters before stays until the new answer is there. */
export function useSidebarContentSearch({ files, directory, query, listRef, ...options }: Search & SearchOptions): ContentSearchState {
  const { regex, includeHidden, respectGitignore } = options
  const [state, setState] = useState<ContentSearchState>({ status: 'idle' })
  const wanted = query.trim()
  const searchContents = wanted && directory ? files?.searchContents : undefined

  useEffect(() => {
    if (!searchContents) return
    const stopped = new AbortController()
    const { signal } = stopped
    const runtime = captureRuntime()
    void keepSearching({ directory, listRef }, signal, async (isAgain) => {
      if (!isAgain) setState((before) => (before.status === 'results' && before.matches.length > 0 ? before : { status: 'searching' }))
      const asked = { directory, query: wanted, regex, includeHidden, respectGitignore, limit: mostMatches, signal }
      const found = await searchContents(asked).then(
        (result) => toState(result, wanted),
        (error: unknown): ContentSearchState => {
          return { status: 'failed', message: describeFailure(error) ?? '' }
        },
      )
      if (isAgain && found.status === 'failed') return
      if (!signal.aborted && runtime.isCurrent()) setState(found)
    })
    return () => stopped.abort()
  }, [searchContents, directory, wanted, listRef, regex, includeHidden, respectGitignore])

  return searchContents ? state : { status: 'idle' }
}

function toState(result: ContentSearchResult, query: string): ContentSearchState {
  return result.status === 'ok' ? { ...result, query, status: 'results' } : result
}

type FoundNames = { query: string; hits: readonly FileSearchHit[]; failure?: string }

/** The files whose names fit the query, or until they are found the one before; null while the first answer is on its way. */
export function useNameSearch(search: Search & SearchOptions): FoundNames | null {
  const { files, directory, query, listRef, respectGitignore } = search
  // What the tree shows can be found there.
  const includeHidden = useDirectoryShowHidden() || search.includeHidden
  const [names, setNames] = useState<FoundNames | null>(null)
  const wanted = query.trim()
  useEffect(() => {
    if (!files || !wanted || !directory) return
    const stopped = new AbortController()
    const runtime = captureRuntime()
    void keepSearching({ directory, listRef }, stopped.signal, async (isAgain) => {
      const asked = { directory, query: wanted, maxResults: mostNames, includeHidden, respectGitignore }
      const found = await files.search(asked).then(
        (hits): FoundNames => ({ query: wanted, hits }),
        (error: unknown): FoundNames => ({ query: wanted, hits: [], failure: explainFailure(error) }),
      )
      if (isAgain && found.failure) return
      if (!stopped.signal.aborted && runtime.isCurrent()) setNames(found)
    })
    return () => stopped.abort()
  }, [files, directory, wanted, listRef, includeHidden, respectGitignore])
  return names
}
