import {
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type KeyboardEvent,
  type KeyboardEventHandler,
  type ReactNode,
  type RefObject,
} from 'react'
import { createPortal } from 'react-dom'
import { DiffLayoutToggle } from '../kit/diffs/diff-layout'
import { useI18n } from '../i18n/i18n-provider'
import { revealHiddenCharacters } from '../lib/hidden-characters'
import { changedFileBasename } from '../lib/paths'
import { getShortcutBinding } from '../shell/shortcuts/actions'
import { matchesShortcut } from '../shell/shortcuts/matching'
import { useFocusWhenAsked } from '../shell/awaited-focus'
import { useUIStore } from '../shell/ui-store'
import { Button } from '../ui/button'
import { mergeClassNames } from '../ui/class-names'
import { IconButton } from '../ui/icon-button'
import { Icon } from '../ui/icons/icon'
import { recoverFocus } from '../ui/row-focus'
import { moveThroughRows } from '../ui/row-keys'
import { ScrollableOverlay } from '../ui/scrolling/scroll-area'
import { useAwaited } from '../ui/use-awaited'
import { ChangedFilesTree, inTreeOrder } from './changed-files-tree'
import { DiffScrollerProvider, useDiffScroller } from './diff/diff-scroller'
import { goOnceDrawn } from './diff/go-once-drawn'
import { nameHeight, type SteadyScroll } from './diff/steady-scroll'
import { FileSection, type SectionPlace } from './files/file-section'
import { useFilesInSight } from './files-in-sight'
import { shownPathOf, type ReviewFile } from './files/review-files'
import { changeReading, followPlace, getReading, goToFile, type Reading, setFileOpen, useReading } from './reading-store'
import { useReviewChoicesStore } from '../kit/diffs/review-choices-store'
import { DiffSearchBar, type SoughtLine } from './search/diff-search-bar'
import { ShowSoughtLine } from './search/show-sought-line'
import { TreeColumn } from './tree-column'
import type { ReviewTarget } from './use-review-target'
import { leastForLayouts, useWidth } from './use-width'

/** From here on, in pixels, one file stands beside the tree of all. */
const leastForTree = 1_100
/** From here on both sides of a file have room for lines of usual length. */
const leastForBothSides = 1_100
/** In milliseconds. A file above may take so long to come before those below it show. */
const longestSettling = 3_000
/** The most files that are open at first. Where there are more, only their names show. */
export const mostOpenAtFirst = 30

type ChangedFilesProps = Omit<SectionPlace, 'isSplit' | 'canSplit' | 'canChange'> & {
  /** Tells it from others. */
  list: string
  files: readonly ReviewFile[]
  target: ReviewTarget | null
  /** The place in the toolbar for controls of the list. */
  controls: HTMLElement | null
}

export function ChangedFiles({ list, files, target, controls, ...shared }: ChangedFilesProps) {
  const { t } = useI18n()
  const frame = useRef<HTMLDivElement>(null)
  const width = useWidth(frame)
  useFocusWhenAsked('diff', shared.isVisible, () => frame.current?.focus({ preventScroll: true }))
  const { layout, treeWidth } = useReviewChoicesStore()
  const isWide = width >= leastForTree
  const listed = useMemo(() => (isWide ? inTreeOrder(files) : files), [files, isWide])
  const canSplit = width >= leastForLayouts
  const isSplit = layout ? layout === 'side-by-side' : (isWide ? width - treeWidth : width) >= leastForBothSides
  const place: SectionPlace = { ...shared, isSplit, canSplit, canChange: shared.scope !== null }
  const reading = useReading(list)
  useLayoutEffect(() => {
    if (!target || target === reading.reached) return
    goToFile(list, target.path)
    changeReading(list, { reached: target })
  }, [list, target, reading.reached])
  const [searches, setSearches] = useState(0)
  const [sought, setSought] = useState<SoughtLine | null>(null)
  const seek = useCallback(
    (next: SoughtLine | null) => {
      setSought(next)
      if (!next?.line) return
      if (isWide) goToFile(list, next.line.path)
      else setFileOpen(list, next.line.path, true)
    },
    [list, isWide],
  )
  const search = () => setSearches((count) => count + 1)
  /** Elsewhere in the window these keys search the chat. */
  const onKeyDown = (event: KeyboardEvent) => {
    const binding = getShortcutBinding('find_in_file', useUIStore.getState().shortcutOverrides)
    if (event.defaultPrevented || !matchesShortcut(event.nativeEvent, binding)) return
    event.preventDefault()
    event.stopPropagation()
    search()
  }
  const closeSearch = () => {
    setSearches(0)
    frame.current?.focus()
  }
  return (
    // A click on text brings the keys here.
    <div ref={frame} data-review-list tabIndex={-1} className="relative h-full min-h-0 outline-none" onKeyDown={onKeyDown}>
      {controls &&
        createPortal(
          <>
            <IconButton icon="search" label={t('diffView.search.open')} onClick={search} />
            {canSplit && <LayoutToggle isSplit={isSplit} />}
          </>,
          controls,
        )}
      {searches > 0 && (
        <DiffSearchBar
          files={listed}
          directory={place.directory}
          source={place.compared ?? place.scope ?? 'working'}
          focusRequest={searches}
          onSeek={seek}
          onClose={closeSearch}
        />
      )}
      {width > 0 &&
        (isWide ? (
          <OneFile {...{ list, files: listed, reading, sought, place }} />
        ) : (
          <AllFiles {...{ list, files: listed, reading, sought, place, controls }} />
        ))}
    </div>
  )
}

type ArrangementProps = { list: string; files: readonly ReviewFile[]; reading: Reading; sought: SoughtLine | null; place: SectionPlace }

/** All files below one another. */
function AllFiles({ list, files, reading, sought, place, controls }: ArrangementProps & Pick<ChangedFilesProps, 'controls'>) {
  const { t } = useI18n()
  const scroller = useRef<HTMLDivElement>(null)
  const [areFew] = useState(files.length <= mostOpenAtFirst)
  const { openByPath, areOthersOpen } = reading
  const isOpen = (path: string) => openByPath.get(path) ?? areOthersOpen ?? areFew
  const toggle = useCallback((path: string, isNowOpen: boolean) => setFileOpen(list, path, isNowOpen), [list])
  const indexOf = (wanted: { path: string } | null | undefined) => files.findIndex(({ path }) => path === wanted?.path)
  const placeIndex = indexOf(reading.place)
  const drawn = useFilesInSight(scroller, files, isOpen, [placeIndex, indexOf(sought?.line)])
  // Nobody knows how high a file will be, and each would push down those below it. So at first they show from top to bottom.
  const isSettling = useAwaited(placeIndex <= 0, list, longestSettling)
  const isAnyOpen = files.some(({ path }) => isOpen(path))
  return (
    <div className="flex h-full flex-col">
      {controls &&
        createPortal(
          <IconButton
            icon={isAnyOpen ? 'list-unordered' : 'file-list-2'}
            label={t(isAnyOpen ? 'diffView.actions.foldAll' : 'diffView.actions.unfoldAll')}
            onClick={() => changeReading(list, { areOthersOpen: !isAnyOpen, openByPath: new Map() })}
          />,
          controls,
        )}
      <DiffScrollerProvider element={scroller}>
        <KeepPlace list={list} />
        <ScrollArea scroller={scroller} hasRoomBelow={placeIndex > 0} isSettling={isSettling} onKeyDown={moveFromName}>
          {drawn.map((part) =>
            'height' in part ? (
              <div key={`/${part.index}`} style={{ height: part.height }} />
            ) : (
              <FileSection
                key={part.file.path}
                file={part.file}
                isOpen={isOpen(part.file.path)}
                isSought={sought?.line?.path === part.file.path}
                onToggle={toggle}
                {...place}
              />
            ),
          )}
        </ScrollArea>
        <ScrollToFile place={reading.place} isSought={reading.reached?.path === reading.place?.path} />
        <ShowSoughtLine sought={sought} />
      </DiffScrollerProvider>
    </div>
  )
}

/** Before the files: when the list goes, their lines are still there. `only`: the one file that is shown. */
function KeepPlace({ list, only }: { list: string; only?: string }) {
  const { element, steadyScroll } = useDiffScroller()
  useLayoutEffect(() => {
    const findPlace = () => {
      const area = element.current
      const { place } = getReading(list)
      // Where another file was chosen, that one counts.
      if (!area || area.clientHeight === 0 || (only && place?.path !== only)) return undefined
      const read = findReadLine(area, steadyScroll, place)
      // One file comes in the place of all.
      const file = only || area.clientWidth >= leastForTree ? findReadFile(area) : read
      return file?.path === read?.path ? read : file
    }
    const stopFollowing = followPlace(list, findPlace)
    return () => {
      stopFollowing()
      const place = findPlace()
      if (place !== undefined) changeReading(list, { place })
    }
  }, [list, only, element, steadyScroll])
  return null
}

/** Null at the beginning of the list. */
function findReadLine(area: HTMLElement, steadyScroll: SteadyScroll, known: Reading['place']): Reading['place'] {
  const file = findReadFile(area, false)
  const { top } = area.getBoundingClientRect()
  const renderer = file && findRenderer(area, steadyScroll, file.path)
  // Whoever leaves again before the lines were back still reads there.
  if (!renderer && known?.line && known.path === file?.path) return known
  if (!file || area.scrollTop === 0) return null
  const line = renderer?.findLine(top + nameHeight)
  return line ? { ...file, line: { side: line.side, number: line.number, top: line.row.getBoundingClientRect().top - top } } : file
}

function findRenderer(area: HTMLElement, { renderers }: SteadyScroll, path: string) {
  const section = findSection(area, path)
  for (const [container, renderer] of renderers) if (section?.contains(container)) return renderer
  return null
}

const findSection = (area: HTMLElement, path: string) => area.querySelector(`[data-review-file="${CSS.escape(path)}"]`)

/** The file at the top, or the one that somebody is commenting. One of which only the name is left there has been read. */
function findReadFile(area: HTMLElement, canBeCommented = true): Reading['place'] {
  const edge = area.getBoundingClientRect().top + nameHeight
  const sections = [...area.querySelectorAll<HTMLElement>('[data-review-file]')]
  const commented = canBeCommented && sections.find((element) => element.querySelector('[data-comment-input]'))
  const section = commented || sections.find((element) => element.getBoundingClientRect().bottom > edge)
  return section ? { path: section.dataset.reviewFile! } : null
}

/** After the files, so that they are there. Only the file that somebody came for stands at the top although nothing is left to fill the view. */
function ScrollToFile({ place, isSought }: Pick<Reading, 'place'> & { isSought: boolean }) {
  const { element, steadyScroll } = useDiffScroller()
  useLayoutEffect(() => {
    const area = element.current
    const section = place && area && findSection(area, place.path)
    if (!section) return
    steadyScroll.leave(() => {
      const seen = area.getBoundingClientRect()
      const end = area.firstElementChild!.lastElementChild!.getBoundingClientRect().bottom
      const way = section.getBoundingClientRect().top - seen.top
      area.scrollTop += isSought ? way : Math.min(way, Math.max(0, end - seen.bottom))
    })
    const { path, line } = place
    if (!line) return
    return goOnceDrawn(area, steadyScroll, () => {
      const renderer = findRenderer(area, steadyScroll, path)
      if (!renderer) return false
      const found = renderer.findPlace(line.number, line.side)
      if (!found) return true
      steadyScroll.leave(() => {
        area.scrollTop += found.top - area.getBoundingClientRect().top - line.top
      })
      return found.element !== null
    })
  }, [place, isSought, element, steadyScroll])
  return null
}

/** One file, beside the tree of all. */
function OneFile({ list, files, reading, sought, place }: ArrangementProps) {
  const { t } = useI18n()
  const scroller = useRef<HTMLDivElement>(null)
  const wanted = files.findIndex(({ path }) => path === reading.place?.path)
  const [index, setIndex] = useState(0)
  if (wanted >= 0 && wanted !== index) setIndex(wanted)
  // When the last of a file is staged, the next one takes its place.
  const file = files[wanted >= 0 ? wanted : Math.min(index, files.length - 1)]!
  useEffect(() => {
    // The list that stood here before has only just left its place, after this was drawn.
    const place = getReading(list).place
    if (!files.some(({ path }) => path === place?.path)) changeReading(list, { place: { path: file.path } })
  }, [list, files, file.path])
  const choose = useCallback((path: string) => goToFile(list, path), [list])
  const next = files[files.indexOf(file) + 1]
  const goOn = () => {
    choose(next!.path)
    // The button goes with its file.
    recoverFocus(() => scroller.current?.closest<HTMLElement>('[data-review-list]') ?? null)
  }
  return (
    <div className="flex h-full">
      <TreeColumn>
        <ChangedFilesTree files={files} directory={place.directory} selectedPath={file.path} onSelect={choose} />
      </TreeColumn>
      <DiffScrollerProvider key={file.path} element={scroller}>
        <KeepPlace list={list} only={file.path} />
        <ScrollArea scroller={scroller}>
          <FileSection file={file} isOpen isSought={sought?.line?.path === file.path} {...place} />
          {next && (
            <div className="flex justify-center p-4">
              <Button variant="outline" size="sm" title={shownPathOf(next)} className="max-w-full" onClick={goOn}>
                <span className="truncate">
                  {t('diffView.actions.nextFile', { name: revealHiddenCharacters(changedFileBasename(next.label)) })}
                </span>
                <Icon name="arrow-down" />
              </Button>
            </div>
          )}
        </ScrollArea>
        {reading.place?.line && <ScrollToFile place={reading.place} isSought={false} />}
        <ShowSoughtLine sought={sought} />
      </DiffScrollerProvider>
    </div>
  )
}

/** The lines of a file have keys of their own. */
function moveFromName(event: KeyboardEvent<HTMLElement>): void {
  if ((event.target as Element).matches('[data-row-main]')) moveThroughRows(event)
}

type ScrollAreaProps = {
  scroller: RefObject<HTMLDivElement | null>
  /** Lets the last file stand at the top, and any file while the others are still short. */
  hasRoomBelow?: boolean
  /** What stands below a file that is still to come doesn't show yet. */
  isSettling?: boolean
  onKeyDown?: KeyboardEventHandler<HTMLElement>
  children: ReactNode
}

function ScrollArea({ scroller, hasRoomBelow = false, isSettling = false, onKeyDown, children }: ScrollAreaProps) {
  // With a layer of its own, on an opaque ground, the browser scrolls it without waiting for the page.
  return (
    <ScrollableOverlay
      ref={scroller}
      // A click on text brings the keys here, which scroll.
      tabIndex={-1}
      disableHorizontal
      preventOverscroll
      observeMutations={false}
      outerClassName="min-h-0 min-w-0 flex-1"
      className="bg-[var(--panel-ground,var(--surface-background))] outline-none will-change-scroll [overflow-anchor:none]"
    >
      <div
        onKeyDown={onKeyDown}
        className={mergeClassNames(
          hasRoomBelow ? 'pb-[calc(100vh-9rem)]' : 'pb-16',
          isSettling && '[&>section:has([data-diff-loading])~section]:invisible',
        )}
      >
        {children}
      </div>
    </ScrollableOverlay>
  )
}

function LayoutToggle({ isSplit }: { isSplit: boolean }) {
  return (
    <DiffLayoutToggle
      mode={isSplit ? 'side-by-side' : 'unified'}
      onModeChange={(mode) => useReviewChoicesStore.setState({ layout: mode === 'unified' ? 'inline' : mode })}
    />
  )
}
