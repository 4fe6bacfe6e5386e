import { useEffect, useRef, useState } from 'react'
import { pause } from '../../../lib/pause'
import { captureRuntime } from '../../../runtime/runtime-guard'
import type { MessageHit, MessageQuery, MessageSearch } from '../../../shell/message-search'

export type MessageHits = {
  status: 'idle' | 'too-short' | 'loading' | 'ready' | 'unavailable' | 'error'
  /** While the next search runs, those of the last one. */
  hits: readonly MessageHit[]
  /** Where those begin that "Show more" has brought. */
  pageStart?: number
  /** More messages were found than these. */
  next?: string
  /** The server still reads the history. More may come by themselves. */
  isReading?: true
}

const secondLook = 1_000

const nothing: readonly MessageHit[] = []

/** Searches anew whenever the query changes. */
export function useMessageHits(search: MessageSearch | null, wanted: Omit<MessageQuery, 'before' | 'signal'>) {
  const key = JSON.stringify(wanted)
  const [answer, setAnswer] = useState<(MessageHits & { key: string }) | null>(null)
  const isLoadingMore = useRef(false)
  const shown = useRef(0)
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
    const query = JSON.parse(key) as typeof wanted
    const look = async () => {
      for (;;) {
        // Pages that were loaded meanwhile stay.
        const limit = Math.max(query.limit, shown.current)
        const found = await search.search({ ...query, limit, signal: stopped.signal })
        if (found.status !== 'ok') return take({ status: found.status === 'unavailable' ? 'unavailable' : 'too-short', hits: nothing })
        const { hits, next, isReading } = found
        take({ status: 'ready', hits, next, isReading })
        if (!isReading || stopped.signal.aborted) return undefined
        await pause(secondLook)
        if (stopped.signal.aborted) return undefined
      }
    }
    shown.current = 0
    look().catch(() => {
      if (stopped.signal.aborted || !runtime.isCurrent()) return
      // What was found before the second look stays.
      setAnswer((held) => (held?.key === key ? { ...held, isReading: undefined } : { status: 'error', hits: nothing, key }))
    })
    return () => stopped.abort()
  }, [search, problem, key])

  const loadMore = async () => {
    if (!search || answer?.key !== key || !answer.next || isLoadingMore.current) return
    isLoadingMore.current = true
    try {
      const page = await search.search({ ...wanted, before: answer.next })
      // Another query has its own answer by now.
      setAnswer((held) => {
        if (held?.key !== key || page.status !== 'ok') return held
        const hits = [...held.hits, ...page.hits]
        shown.current = hits.length
        return { ...held, hits, pageStart: held.hits.length, next: page.next }
      })
    } finally {
      isLoadingMore.current = false
    }
  }

  let state: MessageHits = { status: 'loading', hits: answer?.hits ?? nothing }
  if (problem) state = { status: problem, hits: nothing }
  else if (answer?.key === key) state = answer
  return { state, loadMore }
}
