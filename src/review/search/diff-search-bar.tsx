import { useEffect, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { FindBar } from '../../ui/find-bar'
import { useDebouncedValue } from '../../ui/use-debounced-value'
import type { DiffSource } from '../files/diff-source'
import type { ReviewFile } from '../files/review-files'
import { findNextPlace, type FoundLine } from './find-lines'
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
  /** `place`: among the `count` lines on its side of the file. `former`: all of its file. `earlier`: how many the files before that had. */
  const [chosen, setChosen] = useState({
    query: '',
    line: null as FoundLine | null,
    place: 0,
    count: 0,
    former: [] as FoundLine[],
    earlier: 0,
  })
  const known = chosen.query === query ? chosen.line : null
  const listIn = (file: string) => lines.filter(({ path }) => path === file)
  const listBeside = (line: FoundLine) => listIn(line.path).filter(({ side }) => side === line.side)
  // While more is being read, earlier lines may come up, and whoever writes in the file moves the line. The one on screen stays.
  const beside = known ? listBeside(known) : []
  const current = beside.length < chosen.count ? beside.find(({ lineNumber }) => lineNumber === known?.lineNumber) : beside[chosen.place]
  // Without one, its hunk or the whole file has been staged, for instance: what stood behind that is next.
  const first = lines.findIndex(({ path }) => path === known?.path)
  const next = first < 0 ? chosen.earlier : first + findNextPlace(chosen.former, known!, listIn(known!.path).length)
  const index = current ? lines.indexOf(current) : Math.min(next, lines.length) - 1
  const choose = (line: FoundLine) => {
    const others = listBeside(line)
    const earlier = lines.findIndex(({ path }) => path === line.path)
    setChosen({ query, line, place: others.indexOf(line), count: others.length, former: listIn(line.path), earlier })
  }
  if (lines[0] && !known) choose(lines[0])
  const step = (by: -1 | 1) => {
    const place = current || by > 0 ? index + by : index
    if (lines.length > 0) choose(lines[(place + lines.length) % lines.length]!)
  }
  const shown = chosen.query === query ? chosen : null
  useEffect(() => onSeek(query ? (shown ?? { query, line: null }) : null), [query, shown, onSeek])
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
        index={Math.max(0, index)}
        {...{ focusRequest, onClose }}
      />
    </div>
  )
}
