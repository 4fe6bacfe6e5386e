import { useEffect, useRef, useState } from 'react'
import { captureRuntime } from '../../../runtime/runtime-guard'
import type { MessageHit, MessageQuery, MessageSearch } from '../../../shell/message-search'

export type MessageHits = {
  status: 'idle' | 'too-short' | 'loading' | 'ready' | 'unavailable' | 'error'
  /** While the next search runs, those of the last one. */
  hits: readonly MessageHit[]
  /** There are more than these. */
  next?: string
}

const nothing: readonly MessageHit[] = []

/** Searches anew whenever the query changes. */
export function useMessageHits(search: MessageSearch | null, wanted: Omit<MessageQuery, 'before' | 'signal'>) {
  const key = JSON.stringify(wanted)
  const [answer, setAnswer] = useState<(MessageHits & { key: string }) | null>(null)
  const isLoadingMore = useRef(false)
  const problem = !search || !wanted.query.trim() ? 'idle' : search.isSearchable(wanted.query) ? null : 'too-short'

  useEffect(() => {
    // Hits from before a pause don't come back with the next query.
    if (!search || problem) return () => setAnswer(null)
    const stopped = new AbortController()
    const runtime = captureRuntime()
    const take = (found: MessageHits) => {
      if (!stopped.signal.aborted && runtime.isCurrent()) setAnswer({ ...found, key })
    }
    isLoadingMore.current = false
    search.search({ ...(JSON.parse(key) as typeof wanted), signal: stopped.signal }).then(
      (found) => {
        if (found.status === 'ok') take({ status: 'ready', hits: found.hits, next: found.next })
        else take({ status: found.status === 'unavailable' ? 'unavailable' : 'too-short', hits: nothing })
      },
      () => take({ status: 'error', hits: nothing }),
    )
    return () => stopped.abort()
  }, [search, problem, key])

  const loadMore = async () => {
    if (!search || answer?.key !== key || !answer.next || isLoadingMore.current) return
    isLoadingMore.current = true
    const page = await search.search({ ...wanted, before: answer.next }).catch(() => null)
    // Another query has its own answer by now.
    setAnswer((held) => {
      if (held?.key !== key || page?.status !== 'ok') return held
      return { key, status: 'ready', hits: [...held.hits, ...page.hits], next: page.next }
    })
    isLoadingMore.current = false
  }

  let state: MessageHits = { status: 'loading', hits: answer?.hits ?? nothing }
  if (problem) state = { status: problem, hits: nothing }
  else if (answer?.key === key) state = answer
  return { state, loadMore }
}
