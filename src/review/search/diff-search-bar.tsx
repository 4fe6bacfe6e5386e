import { useEffect, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { FindBar } from '../../ui/find-bar'
import { useDebouncedValue } from '../../ui/use-debounced-value'
import type { DiffSource } from '../files/diff-source'
import type { ReviewFile } from '../files/review-files'
import { followPlace, type FoundLine, type SearchPlace } from './find-lines'
import { useFoundLines } from './use-found-lines'

/** What is searched for, and the line that is shown. */
export type SoughtLine = { query: string; line: FoundLine | null }

type DiffSearchBarProps = {
  files: readonly ReviewFile[]
  directory: string
  source: DiffSource
  focusRequest: number
  onSeek: (sought: SoughtLine | null) => void
  onClose: () => void
}

/** In milliseconds. */
const typingPause = 150

/** Finds words in all diffs of the list. The browser's own search only knows the lines that are drawn. */
export function DiffSearchBar({ files, directory, source, focusRequest, onSeek, onClose }: DiffSearchBarProps) {
  const { t } = useI18n()
  const [text, setText] = useState('')
  const query = useDebouncedValue(text, typingPause).trim()
  const { lines, isReading } = useFoundLines({ files, directory, source, query })
  /** What the reader was led to. It stays the same while the list changes, or that would lead them there again. */
  const [chosen, setChosen] = useState<SoughtLine>({ query: '', line: null })
  const [place, setPlace] = useState<SearchPlace>({ lines, index: -1, hasGone: true })
  const choose = (index: number) => {
    setChosen({ query, line: lines[index]! })
    setPlace({ lines, index, hasGone: false })
  }
  const sought = chosen.query === query ? chosen : null
  if (lines.length > 0 && !sought?.line) choose(0)
  else if (lines.length > 0 && place.lines !== lines) setPlace(followPlace(place, lines))
  const step = (by: -1 | 1) => {
    const next = place.hasGone && by < 0 ? place.index : place.index + by
    if (lines.length > 0) choose((next + lines.length) % lines.length)
  }
  useEffect(() => onSeek(query ? (sought ?? { query, line: null }) : null), [query, sought, onSeek])
  useEffect(() => () => onSeek(null), [onSeek])

  return (
    // Below the name of the file that is read.
    <div className="@container pointer-events-none absolute inset-x-4 top-11 z-30 flex justify-end">
      <FindBar
        query={text}
        placeholder={t('diffView.search.placeholder')}
        onQueryChange={setText}
        count={lines.length}
        emptyText={query && !isReading && t('diffView.search.noMatches')}
        isSearching={query !== '' && isReading}
        onStep={step}
        index={Math.max(0, place.index)}
        {...{ focusRequest, onClose }}
      />
    </div>
  )
}
