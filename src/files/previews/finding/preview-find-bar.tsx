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
  const query = useDebouncedValue(text, typingPause).trim()
  const matches = usePreviewMatches(container, query)
  const [chosen, setChosen] = useState({ query, index: 0 })
  const index = chosen.query === query ? Math.min(chosen.index, matches.length - 1) : 0
  const current = matches[index]
  const step = (by: number) => matches.length > 0 && setChosen({ query, index: (index + by + matches.length) % matches.length })

  useEffect(() => paintPreviewMatches(matches, current), [matches, current])
  const showCurrent = useEffectEvent(() => {
    const place = current?.startContainer.parentElement
    for (let section = place?.closest('details'); section; section = section.parentElement?.closest('details')) section.open = true
    place?.scrollIntoView({ block: 'center' })
  })
  const isFound = current !== undefined
  // Not when the same match is found again because something else was drawn: by then the reader may be elsewhere.
  useEffect(() => showCurrent(), [query, chosen, isFound])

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

/** Also those in what is drawn later. */
function usePreviewMatches(container: HTMLElement, query: string): Range[] {
  const [found, setFound] = useState<{ query: string; ranges: Range[] }>({ query: '', ranges: [] })
  useEffect(() => {
    if (!query) return undefined
    let frame = 0
    const find = () => {
      frame = 0
      setFound({ query, ranges: findPreviewMatches(container, query) })
    }
    const changes = new MutationObserver(() => (frame ||= requestAnimationFrame(find)))
    changes.observe(container, { childList: true, subtree: true, characterData: true })
    find()
    return () => {
      changes.disconnect()
      cancelAnimationFrame(frame)
    }
  }, [container, query])
  return found.query === query ? found.ranges : noRanges
}

const noRanges: Range[] = []
