import { VirtualizedFileDiff, type FileDiffOptions } from '@pierre/diffs'
import { useLayoutEffect, useMemo, useRef, useState, type CSSProperties, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { markdownSyntaxVariables } from '../../markdown/code/syntax-variables'
import { useThemeSystem } from '../../theme/theme-system'
import { translateNow } from '../../i18n/translate-now'
import { toast } from '../../ui/toast'
import { improveAccess, pressFocusedButton } from './diff-access'
import { useDiffScroller } from './diff-scroller'
import { diffTheme, getDiffWorkers } from './diff-workers'
import './diff.css'
import { followLine } from './follow-line'
import { getHunkAnchors, type ParsedFileDiff } from './patch-file-diff'

/** Longer files stay plain: scrolled quickly, colours cost more than the lines. */
const longestColoredFile = 5_000
/** In pixels. */
const separatorHeight = 24

export type WholeFiles = { before: string; after: string }

type DiffFileViewerProps = {
  fileDiff: ParsedFileDiff
  isSplit: boolean
  wrapsLines: boolean
  /** Reads the unchanged lines that the diff leaves out. Without it they can't be shown. */
  loadWholeFiles?: () => Promise<WholeFiles>
  renderHunkActions?: (index: number) => ReactNode
}

type Renderer = VirtualizedFileDiff<undefined>

/** The diff of one file. It stays where it is read while the file changes. */
export function DiffFileViewer({ fileDiff, isSplit, wrapsLines, loadWholeFiles, renderHunkActions }: DiffFileViewerProps) {
  const { virtualizer, element: scroller } = useDiffScroller()
  const { currentTheme } = useThemeSystem()
  const colors = useMemo(() => markdownSyntaxVariables(currentTheme) as CSSProperties, [currentTheme])
  const frame = useRef<HTMLDivElement>(null)
  const [container] = useState(() => document.createElement('diffs-container'))
  const renderer = useRef<Renderer | null>(null)
  const shown = useRef<ParsedFileDiff | null>(null)
  const loader = useRef(loadWholeFiles)
  const canExpand = loadWholeFiles !== undefined
  const hasActions = renderHunkActions !== undefined
  const anchors = useMemo(() => (hasActions ? getHunkAnchors(fileDiff) : []), [fileDiff, hasActions])

  useLayoutEffect(() => {
    loader.current = loadWholeFiles
  })

  useLayoutEffect(() => {
    frame.current?.append(container)
    container.addEventListener('keydown', pressFocusedButton)
    return () => {
      container.removeEventListener('keydown', pressFocusedButton)
      renderer.current?.cleanUp()
      renderer.current = null
      shown.current = null
      container.remove()
    }
  }, [container, virtualizer])

  useLayoutEffect(() => {
    const options: FileDiffOptions<undefined, undefined> = {
      theme: diffTheme,
      diffStyle: isSplit ? 'split' : 'unified',
      overflow: wrapsLines ? 'wrap' : 'scroll',
      disableFileHeader: true,
      hunkSeparators: 'line-info-basic',
      diffIndicators: 'classic',
      tokenizeMaxLength: longestColoredFile,
      onPostRender: improveAccess,
      unsafeCSS: `[data-separator] { height: ${separatorHeight}px }`,
      loadDiffFiles: canExpand ? async ({ name }) => {
        const { before, after } = await loader.current!().catch(reportMissingLines)
        return { oldFile: { name, contents: before }, newFile: { name, contents: after } }
      } : undefined,
    }
    const known = renderer.current
    const drawn = (renderer.current ??= new VirtualizedFileDiff(options, virtualizer, measureRows(container), getDiffWorkers()))
    const draw = () => {
      if (known) known.setOptions(options)
      drawn.render({ fileDiff, fileContainer: container, lineAnnotations: anchors })
    }
    const before = shown.current
    shown.current = fileDiff
    if (before && before !== fileDiff && scroller.current) keepReadingLine(drawn, scroller.current, container, before, fileDiff, draw)
    else draw()
  }, [fileDiff, isSplit, wrapsLines, canExpand, anchors, container, virtualizer, scroller])

  return (
    <div ref={frame} dir="ltr" className="mv-diff" style={colors}>
      {renderHunkActions && anchors.map((anchor) => createPortal(
        <div slot={`annotation-${anchor.side}-${anchor.lineNumber}`} className="mv-diff-hunk-actions">{renderHunkActions(anchor.index)}</div>,
        container,
        `${anchor.index}`,
      ))}
    </div>
  )
}

function reportMissingLines(error: unknown): never {
  toast.error(translateNow('diffView.context.failed'))
  throw error
}

/** The size of code follows the user's settings. */
function measureRows(container: HTMLElement) {
  const lineHeight = Math.round(parseFloat(getComputedStyle(container).lineHeight)) || 20
  container.style.setProperty('--diffs-line-height', `${lineHeight}px`)
  return { lineHeight, hunkSeparatorHeight: separatorHeight, spacing: 0, paddingTop: 0, paddingBottom: 0, diffHeaderHeight: 0 }
}

/** The line at the top of the screen stays there, whatever is written above it. */
function keepReadingLine(drawn: Renderer, scroller: HTMLElement, container: HTMLElement, before: ParsedFileDiff, after: ParsedFileDiff, draw: () => void): void {
  const hidden = scroller.getBoundingClientRect().top - container.getBoundingClientRect().top
  const line = hidden > 0 ? drawn.getNumericScrollAnchor(hidden) : undefined
  draw()
  if (!line) return
  const { side = 'additions', lineNumber, top } = line
  const place = drawn.getLinePosition(followLine(before, after, side, lineNumber), side)
  if (place) scroller.scrollTop += place.top - top
}
