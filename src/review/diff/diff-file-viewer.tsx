import type { FileDiffOptions } from '@pierre/diffs'
import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState, type CSSProperties, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { markdownSyntaxVariables } from '../../markdown/code/syntax-variables'
import { useThemeSystem } from '../../theme/theme-system'
import { getLanguageForPath } from '../../lib/languages'
import { translateNow } from '../../i18n/translate-now'
import { isWebKit } from '../../runtime/platform'
import { toast } from '../../ui/toast'
import type { DiffComments } from '../comments/diff-comments'
import { SelectedLinesComment } from '../comments/selected-lines-comment'
import { improveAccess, pressFocusedButton } from './diff-access'
import { listDrawnNotes } from './diff-columns'
import type { DiffSide } from './diff-lines'
import { useDiffScroller } from './diff-scroller'
import { diffTheme, getDiffWorkers } from './diff-workers'
import './diff.css'
import rowRules from './diff-rows.css?inline'
import { FileDiffRenderer } from './file-diff-renderer'
import { frameHunk } from './framed-hunk'
import { getHunkAnchors, type ParsedFileDiff, type WholeFiles } from './patch-file-diff'
import { followPointedHunk } from './pointed-hunk'
import { copyWords } from './text-selection'
import { useCommentableLines, useMarkedLines } from './use-commentable-lines'

/** Longer files stay plain: scrolled quickly, colours cost more than the lines. */
const longestColoredFile = 5_000
/** In pixels, as in the rules for rows. */
const separatorHeight = 24
/** The rules of the page end at the edge of a diff. */
let rowStyles: CSSStyleSheet | null = null

type DiffFileViewerProps = {
  fileDiff: ParsedFileDiff
  isSplit: boolean
  wrapsLines: boolean
  /** Nothing follows its last lines. */
  reachesEnd?: boolean
  /** Reads the unchanged lines that the diff leaves out. Without it they can't be shown. */
  loadWholeFiles?: () => Promise<WholeFiles>
  renderHunkActions?: (index: number) => ReactNode
  comments?: DiffComments | null
}

const noNotes: DiffComments['notes'] = []

/** The diff of one file. It stays where it is read while the file changes. */
export function DiffFileViewer({
  fileDiff,
  isSplit,
  wrapsLines,
  reachesEnd = false,
  loadWholeFiles,
  renderHunkActions,
  comments = null,
}: DiffFileViewerProps) {
  const { lineWindow, steadyScroll } = useDiffScroller()
  const { currentTheme } = useThemeSystem()
  const colors = useMemo(() => markdownSyntaxVariables(currentTheme) as CSSProperties, [currentTheme])
  const frame = useRef<HTMLDivElement>(null)
  const [container] = useState(createDiffContainer)
  const renderer = useRef<FileDiffRenderer | null>(null)
  const loader = useRef(loadWholeFiles)
  const canExpand = loadWholeFiles !== undefined
  const hasActions = renderHunkActions !== undefined
  const anchors = useMemo(() => (hasActions ? getHunkAnchors(fileDiff) : []), [fileDiff, hasActions])
  // There may be thousands of hunks: only those have buttons whose lines are there.
  const [drawnNotes, setDrawnNotes] = useState('')
  const drawnAnchors = useMemo(() => {
    const names = new Set(drawnNotes.split(' '))
    return anchors.filter((anchor) => names.has(slotOf(anchor)))
  }, [anchors, drawnNotes])

  /** By the key of its buttons, which stays when parts above it are staged. */
  const framed = useRef<string | null>(null)
  const findFramed = useCallback(() => {
    const anchor = anchors.find(({ key }) => key === framed.current)
    return anchor ? fileDiff.hunks[anchor.index]! : null
  }, [anchors, fileDiff])
  const frameLines = (key: string | null) => {
    framed.current = key
    frameHunk(container, findFramed())
  }

  const notes = comments?.notes ?? noNotes
  const noteLines = notes.map(({ side, lineNumber }) => `${side} ${lineNumber}`).join()
  const annotations = useMemo(() => {
    const places = new Map([...anchors, ...notes].map(({ side, lineNumber }) => [`${side} ${lineNumber}`, { side, lineNumber }]))
    return [...places.values()]
    // oxlint-disable-next-line react/exhaustive-deps -- what they say is drawn without the viewer
  }, [anchors, noteLines])
  const commenting = useCommentableLines({ container, renderer, comments })
  useLayoutEffect(() => {
    loader.current = loadWholeFiles
  })

  useLayoutEffect(() => {
    frame.current?.append(container)
    container.addEventListener('keydown', pressFocusedButton)
    container.addEventListener('copy', copyWords)
    const height = isWebKit ? holdHeight(frame.current!, container) : null
    return () => {
      height?.disconnect()
      container.removeEventListener('keydown', pressFocusedButton)
      container.removeEventListener('copy', copyWords)
      renderer.current?.cleanUp()
      renderer.current = null
      steadyScroll.renderers.delete(container)
      container.remove()
    }
  }, [container, lineWindow, steadyScroll])

  useLayoutEffect(() => {
    const options: FileDiffOptions<undefined, undefined> = {
      theme: diffTheme,
      diffStyle: isSplit ? 'split' : 'unified',
      overflow: wrapsLines ? 'wrap' : 'scroll',
      disableFileHeader: true,
      hunkSeparators: 'line-info-basic',
      diffIndicators: 'classic',
      tokenizeMaxLength: longestColoredFile,
      ...commenting.options,
      onPostRender: (element) => {
        placeNotes(element, renderer.current?.shows(fileDiff))
        improveAccess(element)
        if (hasActions) setDrawnNotes(listDrawnNotes(element).join(' '))
        commenting.takeDrawnLines()
        if (framed.current !== null) frameHunk(element, findFramed())
        const isOther = renderer.current?.showsOtherDiff() ?? true
        // The scroll area may still be moved in this step.
        queueMicrotask(() => steadyScroll.noteDrawing(isOther))
      },
      loadDiffFiles: canExpand
        ? async ({ name }) => {
            container.ariaBusy = 'true'
            const { before, after } = await loader.current!()
              .catch(reportMissingLines)
              .finally(() => (container.ariaBusy = null))
            return { oldFile: { name, contents: before }, newFile: { name, contents: after } }
          }
        : undefined,
    }
    const known = renderer.current
    const drawn = (renderer.current ??= new FileDiffRenderer(options, lineWindow.open(), measureRows(container), getDiffWorkers()))
    steadyScroll.followReader()
    // The selected lines may be gone in the new diff.
    if (known && known.fileDiff !== fileDiff) known.setSelectedLines(null, { notify: false })
    if (known) known.setOptions(options)
    container.toggleAttribute('data-reaches-end', reachesEnd)
    container.toggleAttribute('data-has-actions', hasActions)
    container.toggleAttribute('data-prose', ['markdown', 'text', null].includes(getLanguageForPath(fileDiff.name)))
    drawn.keepUnfolded(fileDiff)
    drawn.render({ fileDiff, fileContainer: container, lineAnnotations: annotations })
    steadyScroll.renderers.set(container, drawn)
  }, [
    fileDiff,
    isSplit,
    wrapsLines,
    reachesEnd,
    canExpand,
    hasActions,
    annotations,
    findFramed,
    commenting,
    container,
    lineWindow,
    steadyScroll,
  ])
  useLayoutEffect(() => placeNotes(container, renderer.current?.shows(fileDiff)))
  useMarkedLines({ renderer, comments }, fileDiff)
  useEffect(() => (hasActions ? followPointedHunk(container, fileDiff) : undefined), [hasActions, container, fileDiff])

  return (
    <div ref={frame} dir="ltr" className="mv-diff" style={colors}>
      {/* Together they stay in the order of the lines. */}
      {renderHunkActions &&
        createPortal(
          drawnAnchors.map(({ key, index, ...line }) => (
            <div
              key={key}
              slot={slotOf(line)}
              data-hunk={index}
              className="mv-diff-hunk-actions"
              onPointerEnter={() => frameLines(key)}
              onPointerLeave={() => frameLines(null)}
              onFocus={() => frameLines(key)}
              onBlur={() => frameLines(null)}
            >
              {renderHunkActions(index)}
            </div>
          )),
          container,
        )}
      {notes.map(({ id, content, ...line }) =>
        createPortal(
          <div data-place={slotOf(line)} className="mv-diff-comment">
            {content}
          </div>,
          container,
          id,
        ),
      )}
      {comments && <SelectedLinesComment container={container} onComment={(range, text) => comments.begin(range, { text })} />}
    </div>
  )
}

/** Where the component shows what belongs to a line. */
function slotOf({ side, lineNumber }: { side: DiffSide; lineNumber: number }): string {
  return `annotation-${side}-${lineNumber}`
}

/** Until a changed file is drawn, notes stay at their former lines. Without one they'd vanish, and the focus with them. */
function placeNotes(container: HTMLElement, isDrawn = false): void {
  for (const note of container.querySelectorAll<HTMLElement>(':scope > [data-place]')) {
    if (isDrawn || !note.slot) note.slot = note.dataset.place!
  }
}

/** Whenever lines or notes of a diff are replaced, WebKit finds it empty for a moment, and would scroll back. */
function holdHeight(frame: HTMLElement, container: HTMLElement): ResizeObserver {
  const observer = new ResizeObserver(([entry]) => void (frame.style.minHeight = `${entry!.contentRect.height}px`))
  observer.observe(container)
  return observer
}

function createDiffContainer(): HTMLElement {
  const container = document.createElement('diffs-container')
  if (!rowStyles) {
    rowStyles = new CSSStyleSheet()
    rowStyles.replaceSync(rowRules)
  }
  container.shadowRoot!.adoptedStyleSheets = [rowStyles]
  return container
}

function reportMissingLines(error: unknown): never {
  toast.error(translateNow('diffView.context.failed'))
  throw error
}

/** The size of code follows the user's settings. */
function measureRows(container: HTMLElement) {
  const lineHeight = Math.round(parseFloat(getComputedStyle(container).lineHeight)) || 20
  container.style.setProperty('--diffs-line-height', `${lineHeight}px`)
  return {
    lineHeight,
    hunkLineCount: 25,
    hunkSeparatorHeight: separatorHeight,
    spacing: 0,
    paddingTop: 0,
    paddingBottom: 0,
    diffHeaderHeight: 0,
  }
}
