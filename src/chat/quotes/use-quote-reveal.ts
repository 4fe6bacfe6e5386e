import { useEffect, useEffectEvent, useId } from 'react'
import type { QuoteAnchor } from '../../sync/comment-draft-storage'
import { holdElementPosition } from '../transcript/scroll/hold-position'
import type { ContextMarkPublisher } from './context-marks'
import { findMessageElement, resolveQuoteAnchorRange } from './quote-ranges'
import { setHighlight } from './text-highlights'

/** Answers whether it has scrolled. */
export type ScrollToMessage = (messageId: string, options: { behavior: 'auto' }) => boolean

const flashTime = 1_600
/** A row that the list has just mounted may take some frames to show its text. */
const mostFrames = 30

/** Brings a quoted passage into view and flashes it, when a chip or a sent quote asks for its source. */
export function useQuoteReveal(publisher: ContextMarkPublisher, container: HTMLElement | null, scrollToMessage: ScrollToMessage): void {
  const owner = useId()
  const scrollTo = useEffectEvent((messageId: string) => scrollToMessage(messageId, { behavior: 'auto' }))
  useEffect(() => {
    if (!container) return undefined
    let frame = 0
    let timer = 0
    const flash = (ranges: Range[]) => {
      clearTimeout(timer)
      setHighlight('mv-comment-mark', owner, ranges)
      setHighlight('mv-comment-focus', owner, ranges)
      if (ranges.length > 0) timer = window.setTimeout(() => flash([]), flashTime)
    }
    const lookFor = (messageId: string, anchor: QuoteAnchor, frames: number) => {
      frame = requestAnimationFrame(() => {
        const message = findMessageElement(container, messageId)
        const range = message && resolveQuoteAnchorRange(anchor, message)
        if (!range) return void (frames < mostFrames && lookFor(messageId, anchor, frames + 1))
        centerRange(container, message, range)
        flash([range])
      })
    }
    publisher.setRevealHandler((messageId, anchor) => {
      cancelAnimationFrame(frame)
      const wasRendered = findMessageElement(container, messageId) !== null
      if (scrollTo(messageId) || wasRendered) lookFor(messageId, anchor, 0)
    })
    return () => {
      publisher.setRevealHandler(null)
      cancelAnimationFrame(frame)
      flash([])
    }
  }, [publisher, container, owner])
}

/** The transcript does the scrolling: it is told where the message must stand for the passage to be in the middle. */
function centerRange(container: HTMLElement, message: Element, range: Range): void {
  const view = container.getBoundingClientRect()
  const passage = range.getBoundingClientRect()
  const wanted = view.top + Math.max(50, (view.height - passage.height) / 2 - 50)
  holdElementPosition(container, message, message.getBoundingClientRect().top + wanted - passage.top)
}
