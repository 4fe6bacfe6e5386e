import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState, type KeyboardEvent, type ReactNode, type RefObject } from 'react'
import { createPortal } from 'react-dom'
import { DiffLayoutToggle } from '../chat/tools/diffs/diff-layout'
import { useI18n } from '../i18n/i18n-provider'
import { toggleSetMember } from '../lib/collections'
import { getShortcutBinding } from '../shell/shortcuts/actions'
import { matchesShortcut } from '../shell/shortcuts/matching'
import { useUIStore } from '../shell/ui-store'
import { IconButton } from '../ui/icon-button'
import { ScrollableOverlay } from '../ui/scrolling/scroll-area'
import { ChangedFilesTree, inTreeOrder } from './changed-files-tree'
import { DiffScrollerProvider, useDiffScroller } from './diff/diff-scroller'
import { FileSection, type SectionPlace } from './files/file-section'
import type { ReviewFile } from './files/review-files'
import { useReviewChoicesStore } from './review-choices-store'
import { DiffSearchBar, type SoughtLine } from './search/diff-search-bar'
import type { FoundLine } from './search/find-lines'
import { ShowSoughtLine } from './search/show-sought-line'
import { TreeColumn } from './tree-column'
import { useWidth } from './use-width'

/** From here on, in pixels, one file stands beside the tree of all. */
const leastForTree = 1_100
/** From here on there is room for both sides of a file. */
const leastForBothSides = 760
/** So many files are open at first. Of more, the names come first. */
const mostOpenAtFirst = 12
/** Of thousands of files, these are drawn until somebody scrolls on. */
const filesPerPage = 200

/** The file that somebody came for. Another object asks anew: the file may go and come back while others are read. */
export type ReviewTarget = { path: string }

type ChangedFilesProps = Omit<SectionPlace, 'isSplit' | 'canChange'> & {
  files: readonly ReviewFile[]
  target: ReviewTarget | null
  /** The place in the toolbar for controls of the list. */
  controls: HTMLElement | null
}

export function ChangedFiles({ files, target, controls, ...shared }: ChangedFilesProps) {
  const { t } = useI18n()
  const frame = useRef<HTMLDivElement>(null)
  const width = useWidth(frame)
  const { layout, treeWidth } = useReviewChoicesStore()
  const isWide = width >= leastForTree
  const listed = useMemo(() => (isWide ? inTreeOrder(files) : files), [files, isWide])
  const isSplit = layout ? layout === 'side-by-side' : (isWide ? width - treeWidth : width) >= leastForBothSides
  const place: SectionPlace = { ...shared, isSplit, canChange: shared.scope !== null }
  const [searches, setSearches] = useState(0)
  const [sought, setSought] = useState<SoughtLine | null>(null)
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
      {controls && createPortal(
        <>
          <IconButton icon="search" label={t('diffView.search.open')} onClick={search} />
          <LayoutToggle isSplit={isSplit} />
        </>,
        controls,
      )}
      {searches > 0 && (
        <DiffSearchBar
          files={listed}
          directory={place.directory}
          source={place.compared ?? place.scope ?? 'working'}
          focusRequest={searches}
          onSeek={setSought}
          onClose={closeSearch}
        />
      )}
      {width > 0 && (isWide ? <OneFile {...{ files: listed, target, sought, place }} /> : <AllFiles {...{ files: listed, target, sought, place, controls }} />)}
    </div>
  )
}

type ArrangementProps = { files: readonly ReviewFile[]; target: ReviewTarget | null; sought: SoughtLine | null; place: SectionPlace }

/** All files below one another. */
function AllFiles({ files, target, sought, place, controls }: ArrangementProps & Pick<ChangedFilesProps, 'controls'>) {
  const { t } = useI18n()
  const scroller = useRef<HTMLDivElement>(null)
  const end = useRef<HTMLDivElement>(null)
  const [isOpenAtFirst, setOpenAtFirst] = useState(files.length <= mostOpenAtFirst)
  /** Those that differ from the others. */
  const [turned, setTurned] = useState<ReadonlySet<string>>(new Set())
  const toggle = useCallback((path: string) => setTurned((paths) => toggleSetMember(paths, path)), [])
  const [pages, setPages] = useState(1)
  const isOpen = (path: string) => isOpenAtFirst !== turned.has(path)
  const indexOf = (wanted: { path: string } | null | undefined) => files.findIndex(({ path }) => path === wanted?.path)
  const targetIndex = indexOf(target)
  const shown = Math.max(pages * filesPerPage, targetIndex + 1, indexOf(sought?.line) + 1)

  const [reached, setReached] = useState<ReviewTarget | null>(null)
  if (target !== reached) {
    setReached(target)
    if (target && !isOpen(target.path)) toggle(target.path)
  }
  const [found, setFound] = useState<FoundLine | null>(null)
  if (sought && sought.line !== found) {
    setFound(sought.line)
    if (sought.line && !isOpen(sought.line.path)) toggle(sought.line.path)
  }
  const hasMore = shown < files.length
  useEffect(() => {
    if (!end.current) return
    const observer = new IntersectionObserver(([entry]) => entry!.isIntersecting && setPages((count) => count + 1), { root: scroller.current, rootMargin: '2000px 0px' })
    observer.observe(end.current)
    return () => observer.disconnect()
  }, [hasMore, shown])

  const foldAll = (open: boolean) => {
    setOpenAtFirst(open)
    setTurned(new Set())
  }
  const isAnyOpen = files.some(({ path }) => isOpen(path))
  return (
    <div className="flex h-full flex-col">
      {controls && createPortal(
        <IconButton
          icon={isAnyOpen ? 'list-unordered' : 'file-list-2'}
          label={t(isAnyOpen ? 'diffView.actions.foldAll' : 'diffView.actions.unfoldAll')}
          onClick={() => foldAll(!isAnyOpen)}
        />,
        controls,
      )}
      <DiffScrollerProvider element={scroller}>
        <ScrollArea scroller={scroller} hasRoomBelow={targetIndex >= 0}>
          {files.slice(0, shown).map((file) => (
            <FileSection key={file.path} file={file} isOpen={isOpen(file.path)} isSought={sought?.line?.path === file.path} onToggle={toggle} {...place} />
          ))}
          {hasMore && <div ref={end} className="h-px" />}
        </ScrollArea>
        <ScrollToFile target={target} />
        <ShowSoughtLine sought={sought} />
      </DiffScrollerProvider>
    </div>
  )
}

/** After the files, so that they are there. */
function ScrollToFile({ target }: { target: ReviewTarget | null }) {
  const { element, steadyScroll } = useDiffScroller()
  useLayoutEffect(() => {
    const area = element.current
    const section = target && area?.querySelector(`[data-review-file="${CSS.escape(target.path)}"]`)
    if (!area || !section) return
    steadyScroll.leave(() => {
      area.scrollTop += section.getBoundingClientRect().top - area.getBoundingClientRect().top
    })
  }, [target, element, steadyScroll])
  return null
}

/** One file, beside the tree of all. */
function OneFile({ files, target, sought, place }: ArrangementProps) {
  const scroller = useRef<HTMLDivElement>(null)
  const [chosen, setChosen] = useState({ path: files[0]!.path, index: 0 })
  const [reached, setReached] = useState<ReviewTarget | null>(null)
  const choose = useCallback((path: string) => setChosen({ path, index: files.findIndex((file) => file.path === path) }), [files])
  if (target !== reached) {
    setReached(target)
    if (target) choose(target.path)
  }
  const [found, setFound] = useState<FoundLine | null>(null)
  if (sought && sought.line !== found) {
    setFound(sought.line)
    if (sought.line) choose(sought.line.path)
  }
  // When the last of a file is staged, the next one takes its place.
  const file = files.find(({ path }) => path === chosen.path) ?? files[Math.min(chosen.index, files.length - 1)]!
  if (file.path !== chosen.path) choose(file.path)
  return (
    <div className="flex h-full">
      <TreeColumn><ChangedFilesTree files={files} selectedPath={file.path} onSelect={choose} /></TreeColumn>
      <DiffScrollerProvider key={file.path} element={scroller}>
        <ScrollArea scroller={scroller}><FileSection file={file} isOpen isSought={sought?.line?.path === file.path} {...place} /></ScrollArea>
        <ShowSoughtLine sought={sought} />
      </DiffScrollerProvider>
    </div>
  )
}

type ScrollAreaProps = {
  scroller: RefObject<HTMLDivElement | null>
  /** Lets the last file stand at the top, and any file while the others are still short. */
  hasRoomBelow?: boolean
  children: ReactNode
}

function ScrollArea({ scroller, hasRoomBelow = false, children }: ScrollAreaProps) {
  return (
    <ScrollableOverlay ref={scroller} disableHorizontal preventOverscroll observeMutations={false} outerClassName="min-h-0 min-w-0 flex-1" className="[overflow-anchor:none]">
      <div className={hasRoomBelow ? 'pb-[calc(100vh-9rem)]' : 'pb-16'}>{children}</div>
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
