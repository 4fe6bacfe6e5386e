import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState, type ReactNode, type RefObject } from 'react'
import { createPortal } from 'react-dom'
import { DiffLayoutToggle } from '../chat/tools/diffs/diff-layout'
import { useI18n } from '../i18n/i18n-provider'
import { toggleSetMember } from '../lib/collections'
import { IconButton } from '../ui/icon-button'
import { ScrollableOverlay } from '../ui/scrolling/scroll-area'
import { ChangedFilesTree, inTreeOrder } from './changed-files-tree'
import { DiffScrollerProvider, useDiffScroller } from './diff/diff-scroller'
import { FileSection, type SectionPlace } from './files/file-section'
import type { ReviewFile } from './files/review-files'
import { useReviewChoicesStore } from './review-choices-store'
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
  const frame = useRef<HTMLDivElement>(null)
  const width = useWidth(frame)
  const layout = useReviewChoicesStore((state) => state.layout)
  const isWide = width >= leastForTree
  const isSplit = layout ? layout === 'side-by-side' : (isWide ? width - 260 : width) >= leastForBothSides
  const place: SectionPlace = { ...shared, isSplit, canChange: shared.scope !== null }
  return (
    <div ref={frame} data-review-list className="h-full min-h-0">
      {controls && createPortal(<LayoutToggle isSplit={isSplit} />, controls)}
      {width > 0 && (isWide ? <OneFile {...{ files, target, place }} /> : <AllFiles {...{ files, target, place, controls }} />)}
    </div>
  )
}

type ArrangementProps = { files: readonly ReviewFile[]; target: ReviewTarget | null; place: SectionPlace }

/** All files below one another. */
function AllFiles({ files, target, place, controls }: ArrangementProps & Pick<ChangedFilesProps, 'controls'>) {
  const { t } = useI18n()
  const scroller = useRef<HTMLDivElement>(null)
  const end = useRef<HTMLDivElement>(null)
  const [isOpenAtFirst, setOpenAtFirst] = useState(files.length <= mostOpenAtFirst)
  /** Those that differ from the others. */
  const [turned, setTurned] = useState<ReadonlySet<string>>(new Set())
  const toggle = useCallback((path: string) => setTurned((paths) => toggleSetMember(paths, path)), [])
  const [pages, setPages] = useState(1)
  const isOpen = (path: string) => isOpenAtFirst !== turned.has(path)
  const targetIndex = files.findIndex(({ path }) => path === target?.path)
  const shown = Math.max(pages * filesPerPage, targetIndex + 1)

  const [reached, setReached] = useState<ReviewTarget | null>(null)
  if (target !== reached) {
    setReached(target)
    if (target && !isOpen(target.path)) toggle(target.path)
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
          {files.slice(0, shown).map((file) => <FileSection key={file.path} file={file} isOpen={isOpen(file.path)} onToggle={toggle} {...place} />)}
          {hasMore && <div ref={end} className="h-px" />}
        </ScrollArea>
        <ScrollToFile target={target} />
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
function OneFile({ files: unordered, target, place }: ArrangementProps) {
  const files = useMemo(() => inTreeOrder(unordered), [unordered])
  const scroller = useRef<HTMLDivElement>(null)
  const [chosen, setChosen] = useState({ path: files[0]!.path, index: 0 })
  const [reached, setReached] = useState<ReviewTarget | null>(null)
  const choose = useCallback((path: string) => setChosen({ path, index: files.findIndex((file) => file.path === path) }), [files])
  if (target !== reached) {
    setReached(target)
    if (target) choose(target.path)
  }
  // When the last of a file is staged, the next one takes its place.
  const file = files.find(({ path }) => path === chosen.path) ?? files[Math.min(chosen.index, files.length - 1)]!
  if (file.path !== chosen.path) choose(file.path)
  return (
    <div className="flex h-full">
      <div className="w-65 shrink-0 border-e"><ChangedFilesTree files={files} selectedPath={file.path} onSelect={choose} /></div>
      <DiffScrollerProvider key={file.path} element={scroller}>
        <ScrollArea scroller={scroller}><FileSection file={file} isOpen {...place} /></ScrollArea>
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
