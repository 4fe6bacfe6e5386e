import type { FileDiffOptions } from '@pierre/diffs'
import { type RefObject, useEffect, useLayoutEffect, useMemo, useRef } from 'react'
import { useShownCommentStore } from '../../sessions/drafts/shown-comment-store'
import type { DiffComments } from '../comments/diff-comments'
import { nameCommentButton } from './diff-access'
import { useDiffScroller } from './diff-scroller'
import type { FileDiffRenderer } from './file-diff-renderer'
import { goOnceDrawn } from './go-once-drawn'
import { followLineKeys, type LineKeys, lineSelector, offerLines } from './line-keys'
import type { ParsedFileDiff } from './patch-file-diff'

type Drawing = { container: HTMLElement; renderer: RefObject<FileDiffRenderer | null>; comments: DiffComments | null }

/** Lines are chosen by drawing over their numbers, or with the keys. Answers what the viewer must know for that. */
export function useCommentableLines({ container, renderer, comments }: Drawing) {
  const latest = useRef(comments)
  const keys = useRef<LineKeys | null>(null)
  const canComment = comments !== null
  useLayoutEffect(() => {
    latest.current = comments
  })
  useLayoutEffect(() => {
    if (!canComment) return
    const own = (keys.current = followLineKeys(container, {
      select: (range) => renderer.current?.setSelectedLines(range, { notify: false }),
      comment: (range, text, goBack) => latest.current?.begin(range, { text, goBack }),
    }))
    container.addEventListener('touchend', takeTap)
    const takePress = (event: PointerEvent) => {
      if (isSecondPress(event)) {
        event.stopPropagation()
        // No press of the mouse follows then, which is what moves the focus.
        event.preventDefault()
      } else if (findNumber(event)?.matches('[data-column-number]') && event.button === 0 && !event.shiftKey) {
        // Otherwise the component would let go of a chosen line at a press on its number, or on the same number of the other side.
        renderer.current?.setSelectedLines(null, { notify: false })
      }
    }
    container.addEventListener('pointerdown', takePress, { capture: true })
    // A finger that began on a line's number only scrolled.
    const dropDrawnLines = () => markLines(renderer.current, latest.current?.selected ?? null)
    container.addEventListener('pointercancel', dropDrawnLines)
    return () => {
      container.removeEventListener('touchend', takeTap)
      container.removeEventListener('pointerdown', takePress, { capture: true })
      container.removeEventListener('pointercancel', dropDrawnLines)
      own.end()
    }
  }, [canComment, container, renderer])

  return useMemo(() => {
    if (!canComment) return { options: {}, takeDrawnLines: () => {} }
    const options: Partial<FileDiffOptions<undefined, undefined>> = {
      enableLineSelection: true,
      enableGutterUtility: true,
      // The end of every choice of lines is told below. Without this the button could not be drawn over lines.
      onGutterUtilityClick: () => {},
      onLineEnter: () => nameCommentButton(container),
      onLineSelectionEnd: (range) => {
        // A finger enters no line before.
        nameCommentButton(container)
        if (range) latest.current?.begin(range)
      },
    }
    const takeDrawnLines = () => {
      offerLines(container)
      keys.current?.keepFocus()
    }
    return { options, takeDrawnLines }
  }, [canComment, container])
}

/** In milliseconds. */
const doubleClickTime = 500
let lastPress = { at: -Infinity, x: 0, y: 0, wasOnNumber: false }

/**
 * Some click twice everywhere. The second press would take the focus from the field that the first has opened, wherever the lines have
 * moved by then.
 */
function isSecondPress(event: PointerEvent): boolean {
  const { timeStamp: at, clientX: x, clientY: y, shiftKey } = event
  const isNear = Math.hypot(x - lastPress.x, y - lastPress.y) < 4
  const isSecond = lastPress.wasOnNumber && at - lastPress.at < doubleClickTime && isNear && !shiftKey
  lastPress = { at, x, y, wasOnNumber: isSecond || findNumber(event) !== null }
  return isSecond
}

/** The button for a comment stands beside the number. */
function findNumber(event: Event): Element | null {
  const [target] = event.composedPath()
  return target instanceof Element ? target.closest('[data-column-number], [data-utility-button]') : null
}

function takeTap(event: TouchEvent): void {
  const [target] = event.composedPath()
  // The end of a scroll can't be cancelled.
  if (!event.cancelable || !(target instanceof Element)) return
  // After a finger has gone, browsers press a mouse button for it at the same place. By then a field has opened there, and would
  // lose the focus.
  if (findNumber(event)) event.preventDefault()
  // A line shows its button to the mouse that is over it: a tap counts as that.
  else if (target.closest(lineSelector))
    target.dispatchEvent(new PointerEvent('pointermove', { pointerType: 'mouse', bubbles: true, composed: true }))
}

function markLines(drawn: FileDiffRenderer | null, selected: DiffComments['selected']): void {
  const isDrawn = selected && drawn?.getLineIndex(selected.start, selected.side) && drawn.getLineIndex(selected.end, selected.side)
  drawn?.setSelectedLines(isDrawn ? selected : null, { notify: false })
  drawn?.showSelectedSide(isDrawn ? selected.side : undefined)
}

/** Marks the lines that somebody writes about, and goes to those of a comment that somebody looks for. */
export function useMarkedLines({ renderer, comments }: Omit<Drawing, 'container'>, fileDiff: ParsedFileDiff): void {
  const { element, steadyScroll } = useDiffScroller()
  const selected = comments?.selected ?? null
  useLayoutEffect(() => markLines(renderer.current, selected), [selected, fileDiff, renderer])

  const notes = comments?.notes
  useLayoutEffect(() => {
    // A comment is never folded away with its line.
    for (const { lineNumber, side } of notes ?? []) renderer.current?.revealLine(lineNumber, side)
  }, [notes, fileDiff, renderer])

  const wanted = useShownCommentStore((state) => comments?.notes.find(({ id }) => id === state.id))
  useEffect(() => {
    const area = element.current
    if (!area || !wanted) return
    const goThere = () => {
      const place = renderer.current?.findPlace(wanted.lineNumber, wanted.side)
      // Once it is there, the comment itself comes into view.
      if (place && !place.element) {
        steadyScroll.leave(() => {
          area.scrollTop += place.top - area.getBoundingClientRect().top - area.clientHeight / 3
        })
      }
      return Boolean(place?.element)
    }
    let stop = () => {}
    // The list goes to the file first.
    const frame = requestAnimationFrame(() => {
      if (!goThere()) stop = goOnceDrawn(area, steadyScroll, goThere)
    })
    return () => {
      cancelAnimationFrame(frame)
      stop()
    }
  }, [wanted, element, steadyScroll, renderer])
}
