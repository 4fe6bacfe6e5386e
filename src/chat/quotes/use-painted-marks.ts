/*
 * Resolves the anchor of each mark to a DOM range in its message and highlights those ranges, with
 * the focused one in a second highlight. Mutations in the container schedule a new pass, which
 * rebuilds the map in place; this causes no render, so readers must look ranges up when they need
 * them.
 */
import { useEffect, useId, useState } from 'react'
import type { ContextMark } from './context-marks'
import { findMessageElement, messageAround, resolveQuoteAnchorRange } from '../../kit/quotes/quote-ranges'
import { setHighlight } from '../../kit/quotes/text-highlights'

/** Keeps the marks painted while their messages come, go and change. Answers their ranges by id, in a map that is kept up to date. */
export function usePaintedMarks(
  container: HTMLElement | null,
  marks: readonly ContextMark[],
  focusedId: string | null,
): ReadonlyMap<string, Range> {
  const owner = useId()
  const [ranges] = useState(() => new Map<string, Range>())
  useEffect(() => {
    if (!container || marks.length === 0) return undefined
    let frame = 0
    const show = () => {
      const focused = focusedId && ranges.get(focusedId)
      setHighlight('mv-comment-mark', owner, [...ranges.values()])
      setHighlight('mv-comment-focus', owner, focused ? [focused] : [])
    }
    // Ranges are resolved from scratch, since changed text may have moved them. A mark whose
    // message or passage isn't found has no entry.
    const paint = () => {
      frame = 0
      ranges.clear()
      for (const { id, messageId, anchor } of marks) {
        const message = findMessageElement(container, messageId)
        const range = message && resolveQuoteAnchorRange(anchor, message)
        if (range) ranges.set(id, range)
      }
      show()
    }
    const marked = new Set(marks.map(({ messageId }) => messageId))
    // A change outside any message, such as a row added to the list, may bring a marked message
    // back and therefore counts.
    const concernsMarks = ({ target }: MutationRecord) => {
      const messageId = messageAround(target)?.dataset.messageId
      return messageId === undefined || marked.has(messageId)
    }
    // A frame that is already waiting covers later changes.
    const observer = new MutationObserver((changes) => {
      if (frame === 0 && changes.some(concernsMarks)) frame = requestAnimationFrame(paint)
    })
    observer.observe(container, { childList: true, characterData: true, subtree: true })
    paint()
    return () => {
      observer.disconnect()
      cancelAnimationFrame(frame)
      ranges.clear()
      show()
    }
  }, [container, marks, focusedId, owner, ranges])
  return ranges
}
