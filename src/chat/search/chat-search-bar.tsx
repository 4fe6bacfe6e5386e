/*
 * Runs the search of one session while the user types and shows its state in a find bar. The typed
 * text is debounced into a query, the query yields a search state, and the hits in it feed the
 * counter, the scrolling to the current hit and the painted marks. Hits are compared by identity,
 * so they must stay the same array until another answer comes.
 */
import { useEffect, useState } from 'react'
import { isSearchableMessageQuery, messageQueryTerms } from '../../contract/message-search'
import { useI18n } from '../../i18n/i18n-provider'
import { useIsChatCovered } from '../../sessions/chat-scope'
import { useUIStore } from '../../shell/ui-store'
import { FindBar } from '../../ui/find-bar'
import { useToastPlace } from '../../ui/toast-place'
import { useDebouncedValue } from '../../ui/use-debounced-value'
import { requestReasoningReveal } from '../messages/parts/reasoning-reveal'
import { paintSearchHits } from './search-highlights'
import { revealHit, searchSessionMessages, type SessionSearch } from './search-messages'

type ChatSearchBarProps = { sessionId: string; scrollNode: HTMLElement | null; focusRequest: number; onClose(): void }

const typingPause = 200

const statusTexts = {
  loading: 'chat.search.searching',
  'too-short': 'chat.search.tooShort',
  error: 'chat.search.error',
  unavailable: 'chat.search.unavailable',
  ready: 'chat.search.noResults',
} as const

/** Finds words in all of a session, loaded or not, and steps through the messages that have them, from the newest. */
export function ChatSearchBar({ sessionId, scrollNode, focusRequest, onClose }: ChatSearchBarProps) {
  const { t } = useI18n()
  const [text, setText] = useState('')
  const query = useDebouncedValue(text, typingPause).trim()
  const search = useSessionSearch(query, sessionId)
  const hits = search.status === 'ready' ? search.hits : null
  // Counted without end, so that a step also brings the only hit back into view.
  const [stepped, setStepped] = useState({ hits, steps: 0 })
  // Steps count only for the hits they were made in: another answer starts at its newest hit
  // without a reset.
  const steps = stepped.hits === hits ? stepped.steps : 0
  const total = hits?.length ?? 0
  // Hits are ordered from the oldest, so with 3 of them 0 steps give position 2, the newest, -1
  // gives 1, and 1 wraps to 0. With none the result is NaN and `current` is undefined.
  const position = (((steps - 1) % total) + total) % total
  const current = hits?.[position]

  useEffect(() => {
    if (current) revealHit(current, messageQueryTerms(query))
  }, [current, query, steps])
  // The empty dependency list keeps this for the closing of the bar; moving between hits doesn't
  // trigger it.
  useEffect(() => () => requestReasoningReveal(null), [])
  useEffect(() => {
    useToastPlace.setState({ isBelowSearch: true })
    return () => useToastPlace.setState({ isBelowSearch: false })
  }, [])

  useEffect(() => {
    return scrollNode && hits ? paintSearchHits(scrollNode, messageQueryTerms(query), hits, current) : undefined
  }, [scrollNode, query, hits, current])

  return (
    <FindBar
      query={text}
      onQueryChange={setText}
      placeholder={t('chat.search.placeholder')}
      focusRequest={focusRequest}
      index={position}
      count={total}
      emptyText={search.status !== 'idle' && t(statusTexts[search.status])}
      onStep={(by) => setStepped({ hits, steps: steps + by })}
      isCovered={useIsChatCovered()}
      onClose={onClose}
    />
  )
}

type SearchState = SessionSearch | { status: 'idle' | 'loading' | 'error' }

function useSessionSearch(query: string, sessionId: string): SearchState {
  const includeReasoning = useUIStore((state) => state.messageSearchReasoning && state.showReasoningTraces)
  // Holds everything an answer depends on, so that comparing one string tells whether an answer
  // still fits.
  const key = JSON.stringify([query, sessionId, includeReasoning])
  const [answer, setAnswer] = useState<{ key: string; state: SearchState } | null>(null)
  useEffect(() => {
    if (!isSearchableMessageQuery(query)) return undefined
    const stop = new AbortController()
    // An aborted request may reject and become an error state here, but the check of the signal
    // then drops it.
    void searchSessionMessages(query, sessionId, includeReasoning, stop.signal)
      .catch((): SearchState => ({ status: 'error' }))
      .then((state) => stop.signal.aborted || setAnswer({ key, state }))
    return () => stop.abort()
  }, [key, query, sessionId, includeReasoning])
  if (!isSearchableMessageQuery(query)) return { status: query ? 'too-short' : 'idle' }
  // An answer to an earlier key counts as loading, so old hits never appear under a new query, not
  // even in the render before the effect runs.
  return answer?.key === key ? answer.state : { status: 'loading' }
}
