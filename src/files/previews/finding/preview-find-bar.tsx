/*
 * Searches the drawn text of a preview, paints the matches and scrolls to the chosen one. What is
 * typed becomes a query after a short pause; the hook below then searches at once and again when
 * the container's content changes. Its result carries the query it belongs to, so that matches of
 * an earlier query are never shown for a new one. Stepping changes the index, and the painting
 * follows from that.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { FindBar } from '../../../ui/find-bar'
import { useDebouncedValue } from '../../../ui/use-debounced-value'
import { findPreviewMatches, paintPreviewMatches } from './preview-matches'

type PreviewFindBarProps = { container: HTMLElement; focusRequest: number; onClose: () => void }

/** In milliseconds. */
const typingPause = 150

/** Finds words in a preview and steps through them. */
export function PreviewFindBar({ container, focusRequest, onClose }: PreviewFindBarProps) {
  const { t } = useI18n()
  const [text, setText] = useState('')
  // Spaces alone give an empty query, for which no search is started.
  const query = useDebouncedValue(text, typingPause).trim()
  const { matches, index, choose } = usePreviewMatches(container, query)
  const current = matches[index]
  const step = (by: number) => {
    if (matches.length === 0) return
    // The count is added before the remainder so that stepping back wraps: from index 0 of 3, (0 -
    // 1 + 3) % 3 is 2.
    const next = (index + by + matches.length) % matches.length
    choose(next)
    showMatch(matches[next])
  }

  // The painter answers with its own cleanup, so old colours are taken away before new ones are
  // put on and when the bar goes.
  useEffect(() => paintPreviewMatches(matches, current), [matches, current])
  const showCurrent = useEffectEvent(() => showMatch(current))
  const isFound = current !== undefined
  // Not when the same match is found again because something else was drawn: by then the reader may be elsewhere.
  useEffect(() => showCurrent(), [query, isFound])

  const close = () => {
    onClose()
    // The arrow keys go on scrolling from the match.
    container.querySelector<HTMLElement>('[role="region"][tabindex="0"]')?.focus({ preventScroll: true })
  }
  return (
    <div className="@container pointer-events-none absolute inset-x-4 top-2 z-20 flex justify-end">
      <FindBar
        query={text}
        placeholder={t('filesView.preview.find.placeholder')}
        onQueryChange={setText}
        index={index}
        count={matches.length}
        emptyText={query && t('filesView.preview.find.noMatches')}
        onStep={step}
        onClose={close}
        focusRequest={focusRequest}
      />
    </div>
  )
}

function showMatch(match: Range | undefined): void {
  const place = match?.startContainer.parentElement
  // Opens all enclosing sections from the inside out, since a match within a closed one has no
  // place to scroll to.
  for (let section = place?.closest('details'); section; section = section.parentElement?.closest('details')) section.open = true
  place?.scrollIntoView({ block: 'center' })
}

type Found = { query: string; matches: Range[]; index: number }

/** Also those in what is drawn later. The chosen one stays so when others come before it. */
function usePreviewMatches(container: HTMLElement, query: string): Found & { choose: (index: number) => void } {
  const [found, setFound] = useState(nothing)
  useEffect(() => {
    if (!query) return undefined
    let frame = 0
    const find = () => {
      frame = 0
      const matches = findPreviewMatches(container, query)
      setFound((before) => ({ query, matches, index: before.query === query ? findAgain(matches, before.matches[before.index]) : 0 }))
    }
    // Many changes before the next frame lead to one search: a pending frame's number is kept
    // until the search sets it back to 0.
    const changes = new MutationObserver(() => (frame ||= requestAnimationFrame(find)))
    changes.observe(container, { childList: true, subtree: true, characterData: true })
    find()
    return () => {
      changes.disconnect()
      cancelAnimationFrame(frame)
    }
  }, [container, query])
  const choose = (index: number) => setFound((before) => ({ ...before, index }))
  // The constant stands in until the new query has been searched. Being the same object each time,
  // it doesn't set off the effects that depend on the matches.
  return { ...(found.query === query ? found : nothing), choose }
}

const nothing: Found = { query: '', matches: [], index: 0 }

/** Browsers keep a range at its words, or where these were. */
function findAgain(matches: readonly Range[], chosen: Range | undefined): number {
  if (!chosen) return 0
  // Takes the first match that starts at or after the chosen one. If that was at 20 among 5, 20
  // and 40, and one at 10 is added, the index goes from 1 to 2. With none behind it the last is
  // taken, or 0 for an empty list.
  const index = matches.findIndex((match) => match.compareBoundaryPoints(Range.START_TO_START, chosen) >= 0)
  return index < 0 ? Math.max(0, matches.length - 1) : index
}
