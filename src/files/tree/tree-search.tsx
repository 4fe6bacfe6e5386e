/*
 * Shows what a query finds in a workspace, file names in one section and places in the text in
 * another. Two hooks deliver these independently, and each result carries the query it belongs to,
 * so it may be older than what stands in the field; code that acts on the results compares the two
 * first. A chosen text match goes through openMatch into the UI store, as a file to open and a
 * place to go to. Arrow keys, Escape and drags are handled once, on the element around both
 * sections, and rely on the buttons and `data-file-tree-path` attributes inside.
 */
import {
  type CSSProperties,
  type DragEvent,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useRef,
  useState,
} from 'react'
import type { ContentSearchMatch } from '../../contract/files'
import { formatNumber } from '../../i18n/format-number'
import { useI18n } from '../../i18n/i18n-provider'
import { groupBy } from '../../lib/collections'
import { foldText } from '../../lib/fold-text'
import { revealHiddenCharacters } from '../../lib/hidden-characters'
import { parentDirectory, pathBaseName } from '../../lib/paths'
import type { FileSearchHit } from '../../runtime/files/files-api'
import { askForFocus } from '../../shell/awaited-focus'
import { useUIStore } from '../../shell/ui-store'
import { FileIcon } from '../../ui/icons/file-icon'
import { Icon } from '../../ui/icons/icon'
import { isPlainEscape } from '../../ui/list-keys'
import { moveThroughRows } from '../../ui/row-keys'
import { Spinner } from '../../ui/spinner'
import { noteDraggedFile } from '../../kit/files/dragged-file'
import { useFilesApi } from '../../kit/files/files-api'
import { openFileToUse } from '../../kit/files/open-file-to-use'
import { type ContentSearchState, type SearchOptions, useNameSearch, useSidebarContentSearch } from './use-tree-search'

type TreeSearchProps = {
  root: string
  query: string
  options: SearchOptions
  selectedPath: string | null
  /** The first result is to be opened, as soon as there is one. */
  isFirstWanted: boolean
  /**
   * Called once something has been opened. The owner has to lower `isFirstWanted` then, or the
   * next change of the results would open a file again.
   */
  onFirstOpened(): void
}

/** What the query finds in a workspace: files with such names, and places in their text. */
export function TreeSearch({ root, query, options, selectedPath, isFirstWanted, onFirstOpened }: TreeSearchProps) {
  const { t } = useI18n()
  const files = useFilesApi()
  const listRef = useRef<HTMLDivElement>(null)
  const search = { files, directory: root, query, listRef, ...options }
  const names = useNameSearch(search)
  const contents = useSidebarContentSearch(search)
  // Judged by the best name alone, and against the query that found it. With the query "tree row",
  // `src/tree-row.tsx` holds both words and names stay on top; if "trw" finds the same file by its
  // letters, the text section goes first. Without any hit names stay first, too.
  const isTextFirst = names?.hits[0] !== undefined && !holdsWords(names.hits[0].preview[0], names.query)
  // An effect event sees the latest props and results without being a dependency, so a new
  // `onFirstOpened` function does not set off the effect below.
  const openFirst = useEffectEvent(() => {
    const isCurrent = (found: { query: string }) => found.query === query.trim()
    // Names of an earlier query must not be opened for the present one. The wish stays, and the
    // effect runs again when new names arrive.
    if (!names || !isCurrent(names)) return
    const [name] = names.hits
    const match = contents.status === 'results' && isCurrent(contents) ? contents.matches[0] : undefined
    // Results of an earlier query count as still coming, just like a running search.
    const isTextComing = contents.status === 'searching' || (contents.status === 'results' && !isCurrent(contents))
    // A weak name hit is not opened while a better text match may still turn up.
    if (isTextFirst && isTextComing) return
    // A name wins unless the text goes first and has a match. If the text search ends with
    // nothing, or fails, the weak name is opened after all. With neither, the function returns
    // without reporting, so the wish stands until the next results.
    if (name && !(isTextFirst && match)) openFileToUse(root, name.path)
    else if (match) openMatch(root, match, true)
    else return
    onFirstOpened()
  })
  useEffect(() => {
    if (isFirstWanted) openFirst()
  }, [isFirstWanted, names, contents])
  // The keys let React move the sections when their order changes instead of building them anew,
  // so folded files and the marked place survive.
  const sections = [
    <Section key="names" title={t('sidebarFilesTree.search.names')}>
      {names === null && <Note isBusy>{t('sidebarFilesTree.state.searching')}</Note>}
      {names?.failure && <Note isError>{names.failure}</Note>}
      {names?.hits.length === 0 && !names.failure && <Note>{t('sidebarFilesTree.search.noNames')}</Note>}
      <ul>
        {names?.hits.map((hit) => (
          <NameHit key={hit.path} {...{ root, hit }} isActive={hit.path === selectedPath} />
        ))}
      </ul>
    </Section>,
    <Section key="contents" title={t('sidebarFilesTree.search.contents')} count={countMatches(contents)}>
      <SidebarContentSearchResults root={root} state={contents} />
    </Section>,
  ]
  // The status line stays in the page and only its text changes, so that screen readers notice. It
  // speaks when both searches have answered the present query, not at each half-finished step.
  // countMatches gives an empty string for no matches, hence the '0'.
  return (
    <div ref={listRef} className="flex flex-col gap-3 px-2 pb-2" onKeyDown={moveBetweenResults} onDragStart={dragFile}>
      {isTextFirst ? sections.toReversed() : sections}
      <p role="status" className="sr-only">
        {names?.query === query.trim() && contents.status === 'results' && contents.query === names.query
          ? t('sidebarFilesTree.search.summary', { names: names.hits.length, places: countMatches(contents) || '0' })
          : ''}
      </p>
    </div>
  )
}

/** Into the message, which then names the file. */
function dragFile({ target, dataTransfer }: DragEvent): void {
  // Name hits and files with matches carry the path on their list item. A line inside such a file
  // finds it on the item around it.
  const path = target instanceof Element ? target.closest<HTMLElement>('[data-file-tree-path]')?.dataset.fileTreePath : undefined
  if (!path) return
  noteDraggedFile(dataTransfer, path)
  dataTransfer.effectAllowed = 'copy'
}

/** A name that only has the letters of the query somewhere says less than a text that holds them. */
function holdsWords(path: string, query: string): boolean {
  // Each word may stand anywhere in the path, in any order. A space at either end of the query
  // yields an empty word, which every path contains.
  return foldText(query)
    .split(/\s+/)
    .every((word) => foldText(path).includes(word))
}

function countMatches(contents: ContentSearchState): string {
  // Empty rather than zero, so that the heading shows no number while searching or when nothing
  // was found.
  if (contents.status !== 'results' || contents.matches.length === 0) return ''
  // `more` holds, for each file, how many matches were left out of the list. 200 listed matches
  // with 5 and 3 more in two files make 208, and "208+" if the search stopped early.
  const count = Object.values(contents.more ?? {}).reduce((sum, more) => sum + more, contents.matches.length)
  return formatNumber(count) + (contents.stopped ? '+' : '')
}

function Section({ title, count = '', children }: { title: string; count?: string; children: ReactNode }) {
  return (
    <section aria-label={title}>
      <h3 className="px-2 pb-1 text-meta font-medium text-muted-foreground">
        {title} <span className="font-normal tabular-nums">{count}</span>
      </h3>
      {children}
    </section>
  )
}

function Note({ isBusy = false, isError = false, children }: { isBusy?: boolean; isError?: boolean; children: ReactNode }) {
  return (
    <p
      role={isError ? 'alert' : undefined}
      className={`flex items-center gap-2 px-2 py-1 text-meta ${isError ? 'text-error' : 'text-muted-foreground'}`}
    >
      {isBusy && <Spinner className="size-3.5" />}
      <span className="min-w-0 wrap-anywhere">{children}</span>
    </p>
  )
}

const resultClasses =
  'flex min-h-7 w-full min-w-0 items-center gap-1.5 rounded-md px-2 text-start hover:bg-hover active:bg-active focus-visible:bg-hover pointer-coarse:min-h-touch'
const activeClasses = 'bg-selection text-selection-foreground'

function NameHit({ root, hit: { path, preview }, isActive }: { root: string; hit: FileSearchHit; isActive: boolean }) {
  // Pointer clicks open a preview, clicks by key open the file to be used. A double click follows
  // two single ones, so the preview is already there when the file is opened to be used.
  const openFile = useUIStore((state) => state.openContextFile)
  return (
    <li data-file-tree-path={path}>
      <button
        type="button"
        title={path}
        data-row-main
        draggable
        aria-current={isActive || undefined}
        className={`${resultClasses} ${isActive ? activeClasses : ''}`}
        onClick={(event) => (isByKey(event) ? openFileToUse(root, path) : openFile(root, path, { preview: true }))}
        onDoubleClick={() => openFileToUse(root, path)}
      >
        <FileName relativePath={preview[0]} />
      </button>
    </li>
  )
}

/** The folder gives way first, at its beginning, and goes where only some letters of it would be left. */
function FileName({ relativePath }: { relativePath: string }) {
  // The box is one line high and wraps: a folder with less than 8ch of room drops to a second
  // line, which is cut off. The `rtl` direction puts the ellipsis at the beginning of the folder,
  // and the inner `ltr` keeps the path itself readable.
  return (
    <span className="flex min-w-0 grow items-center gap-1.5">
      <FileIcon filePath={relativePath} className="size-3.5" />
      <span className="flex h-5 min-w-0 grow flex-wrap gap-x-1.5 overflow-hidden leading-5">
        <bdi className="max-w-full truncate">{revealHiddenCharacters(pathBaseName(relativePath))}</bdi>
        <span dir="rtl" className="min-w-0 flex-[1_1_8ch] truncate text-end text-meta leading-5 text-muted-foreground">
          <bdi dir="ltr">{revealHiddenCharacters(parentDirectory(relativePath) ?? '')}</bdi>
        </span>
      </span>
    </span>
  )
}

function SidebarContentSearchResults({ root, state }: { root: string; state: ContentSearchState }) {
  const { t } = useI18n()
  // Path and line of the place opened last, such as `/work/a.ts:12`. A new query does not reset
  // it, so the same place is marked again if it is found again.
  const [openedKey, setOpenedKey] = useState('')
  switch (state.status) {
    case 'idle':
    case 'searching':
      return <Note isBusy>{t('sidebarFilesTree.state.searching')}</Note>
    case 'unavailable':
      return <Note>{t('sidebarFilesTree.contentSearch.unavailable')}</Note>
    case 'invalid-pattern':
      return (
        <>
          <Note isError>{t('sidebarFilesTree.contentSearch.invalidPattern')}</Note>
          <p dir="ltr" className="px-2 font-mono text-meta wrap-anywhere text-muted-foreground">
            {state.message}
          </p>
        </>
      )
    case 'failed':
      return <Note isError>{t('sidebarFilesTree.contentSearch.failed', { message: state.message })}</Note>
    case 'results': {
      // Files come in the order of their first match. "Nothing found" is said only of a search
      // that ran to its end, because one that was stopped has not seen everything. Groups go by
      // `path`, but `more` is looked up by `relativePath`.
      const { matches, more, stopped, query } = state
      return (
        <>
          <ul>
            {[...groupBy(matches, ({ path }) => path)].map(([path, found]) => (
              <FileMatches key={path} {...{ root, query }} matches={found} moreCount={more?.[found[0]!.relativePath] ?? 0}>
                {found.map((match) => {
                  // Relies on a file having at most one match for each line; several hits in a
                  // line belong in its `ranges`.
                  const key = `${path}:${match.line}`
                  return <Match key={key} isActive={key === openedKey} onOpen={() => setOpenedKey(key)} {...{ root, match }} />
                })}
              </FileMatches>
            ))}
          </ul>
          {matches.length === 0 && !stopped && <Note>{t('sidebarFilesTree.contentSearch.empty')}</Note>}
          {stopped === 'limit' && <Note>{t('sidebarFilesTree.contentSearch.limit', { count: matches.length })}</Note>}
          {stopped === 'deadline' && <Note>{t('sidebarFilesTree.contentSearch.deadline')}</Note>}
        </>
      )
    }
  }
}

type FileMatchesProps = { root: string; query: string; matches: readonly ContentSearchMatch[]; moreCount: number; children: ReactNode }

/** A file with the lines that were found in it. */
function FileMatches({ root, query, matches, moreCount, children }: FileMatchesProps) {
  const { t } = useI18n()
  // Folded for this query alone: another one finds other lines.
  const [foldedQuery, setFoldedQuery] = useState<string | null>(null)
  // Folding under the query "foo" stores "foo". Results for "food" are open again, and going back
  // to "foo" finds the file folded, as long as it stayed in the list meanwhile.
  const isOpen = foldedQuery !== query
  // There is at least one match, since a group comes into being with its first.
  const { path, relativePath } = matches[0]!
  // Line numbers stand below each other.
  const numberWidth = `${String(matches.at(-1)!.line).length}ch`
  // The width is taken from the last match, so lines have to come in ascending order: a last line
  // of 1204 gives 4ch for all numbers of the file.
  return (
    <li data-file-tree-path={path} style={{ '--number-width': numberWidth } as CSSProperties}>
      <button
        type="button"
        title={relativePath}
        data-row-main
        draggable
        data-depth={0}
        aria-expanded={isOpen}
        className={`${resultClasses} ps-1`}
        // Whoever comes here from the field wants to see a place. The arrow keys and Space fold.
        onKeyDown={(event) => {
          // On a folded file Enter goes on to the button's click, which unfolds it. On an open one
          // the default is prevented, as that click would fold it.
          if (event.key !== 'Enter' || !isOpen) return
          event.preventDefault()
          openMatch(root, matches[0]!, true)
        }}
        onClick={() => setFoldedQuery(isOpen ? query : null)}
      >
        <Icon name={isOpen ? 'arrow-down-s' : 'arrow-right-s'} className="text-muted-foreground" />
        <FileName relativePath={relativePath} />
        <span className="shrink-0 text-meta text-muted-foreground tabular-nums">{formatNumber(matches.length + moreCount)}</span>
      </button>
      {isOpen && <ul>{children}</ul>}
      {isOpen && moreCount > 0 && (
        <div className="ps-4">
          <Note>{t('sidebarFilesTree.contentSearch.moreInFile', { count: moreCount })}</Note>
        </div>
      )}
    </li>
  )
}

/** A click without a press comes from the keyboard, and the next keys are for the file. */
const isByKey = ({ detail }: MouseEvent) => detail === 0

function openMatch(root: string, { path, line, text, ranges }: ContentSearchMatch, isToUse: boolean): void {
  // Read at the moment of the call, so this works outside of components and subscribes to nothing.
  const { openContextFile, setPendingFileNavigation } = useUIStore.getState()
  openContextFile(root, path, { preview: true })
  // Ranges count from 0 and columns from 1: a match that starts at 4 goes to column 5. Without a
  // range it is column 1.
  setPendingFileNavigation({ path, line, text, column: (ranges[0]?.start ?? 0) + 1 })
  // Focus moves only for those who go on in the file; after a pointer click it is not asked for.
  if (isToUse) askForFocus('open-file')
}

type MatchProps = { root: string; match: ContentSearchMatch; isActive: boolean; onOpen(): void }

function Match({ root, match, isActive, onOpen }: MatchProps) {
  const { path, relativePath, line, text, cutStart, ranges } = match
  // The line is split in two: `before` may shrink to an ellipsis, and the part from `begin` on
  // holds the match. In an indented line with a near match `before` is only blank, so trimming
  // leaves nothing, `begin` keeps its full length and the indentation is not shown.
  const before = text.slice(0, findBeginning(text, ranges))
  // Browsers put a space at the end of what is cut at its beginning on the other side.
  const begin = before.trimEnd().length || before.length
  // Gives way first where there is no room for the whole line.
  const farBefore = (cutStart ? '…' : '') + before.trim()
  return (
    <li>
      <button
        type="button"
        title={`${relativePath}:${line}`}
        // A line of code begins at the left, right behind its number.
        dir="ltr"
        data-row-main
        draggable
        data-depth={1}
        aria-current={isActive || undefined}
        className={`${resultClasses} ps-6 font-mono text-meta ${isActive ? activeClasses : ''}`}
        onClick={(event) => {
          // The same click tells whether the file gets the focus. The row is marked through
          // `onOpen`, which sets the key in the list above.
          openMatch(root, match, isByKey(event))
          onOpen()
        }}
        onDoubleClick={() => useUIStore.getState().openContextFile(root, path)}
      >
        <span className="min-w-(--number-width) shrink-0 text-end text-faint-foreground">{line}</span>
        <span dir="ltr" className="flex min-w-0 grow whitespace-pre text-muted-foreground">
          {farBefore && (
            <span dir="rtl" className="min-w-[1.2ch] shrink-9999 overflow-hidden text-ellipsis">
              <bdi dir="ltr">{farBefore}</bdi>
            </span>
          )}
          <span className="min-w-0 overflow-hidden text-ellipsis">{markRanges(text, ranges, begin)}</span>
        </span>
      </button>
    </li>
  )
}

/** In characters. More before a match would push it out of sight where the tree is narrow. */
const longestBeginning = 16

/** From where on a line is shown in any case, so that its match can be seen: after the indentation, or with a word not far before the match. */
function findBeginning(text: string, ranges: ContentSearchMatch['ranges']): number {
  // Without ranges the end of the text stands for the match. The indentation is capped at the
  // match, which may itself lie in the leading blanks.
  const match = ranges[0]?.start ?? text.length
  const indentation = Math.min(text.length - text.trimStart().length, match)
  if (match - indentation <= longestBeginning) return indentation
  // In `  const veryLongName = compute(foo)` a match on `foo` starts at 31. The search for a space
  // begins at 15 and finds the one at 20, so the line is shown from 21, the `=`.
  const word = text.indexOf(' ', match - longestBeginning) + 1
  // No space gives 0, and one behind the match gives too large a number. Both fall back to a cut
  // of exactly 16 characters before the match, even inside a word.
  return word > 0 && word <= match ? word : match - longestBeginning
}

function markRanges(text: string, ranges: ContentSearchMatch['ranges'], begin: number): ReactNode[] {
  // Shifted by one, so that `ends[index]` is where the text before range `index` begins. From 2
  // with the ranges 5–8 and 10–12 this is [2, 8, 12]: plain 2–5, marked 5–8, plain 8–10, marked
  // 10–12, then the rest. Ranges have to be in order and must not overlap.
  const ends = [begin, ...ranges.map(({ end }) => end)]
  return [
    ...ranges.map(({ start, end }, index) => (
      <span key={start}>
        {text.slice(ends[index], start)}
        <mark className="rounded-xs bg-primary/30 text-foreground">{text.slice(start, end)}</mark>
      </span>
    )),
    text.slice(ends.at(-1)),
  ]
}

/** The arrow keys go through the results. Above the first one is the search field, to which Escape leads back, too. */
function moveBetweenResults(event: KeyboardEvent<HTMLElement>): void {
  const list = event.currentTarget
  // The first button in the page, whichever section is on top.
  const isAtTop = event.key === 'ArrowUp' && document.activeElement === list.querySelector('button')
  if (isAtTop || isPlainEscape(event)) {
    event.preventDefault()
    // The field is not inside the list, so the way leads over the `data-file-tree` element around
    // both.
    list.closest('[data-file-tree]')?.querySelector('input')?.focus()
  }
  moveThroughRows(event)
}
