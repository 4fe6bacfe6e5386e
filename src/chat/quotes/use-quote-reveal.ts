import { useEffect, useEffectEvent, useId } from 'react'
import { translateNow } from '../../i18n/translate-now'
import type { QuoteAnchor } from '../../sync/comment-draft-storage'
import { toast } from '../../ui/toast'
import type { HistoryPager } from '../transcript/scroll/history-pager'
import { holdElementPosition } from '../transcript/scroll/hold-position'
import { findTextElement } from '../transcript/scroll/place-marks'
import type { TranscriptModel } from '../transcript/turns/transcript-model'
import type { ContextMarkPublisher } from './context-marks'
import { findMessageElement, resolveQuoteAnchorRange } from '../../kit/quotes/quote-ranges'
import { findQuoteSource } from './quote-source'
import { setHighlight } from '../../kit/quotes/text-highlights'

export type QuotedTranscript = { model: TranscriptModel; pager: HistoryPager; scrollToMessage(messageId: string): void }

const flashTime = 1_600
/** A row that the list has just mounted may take some frames to show its text. */
const mostFrames = 30

/** Brings a quoted passage into view and flashes it, when a chip or a sent quote asks for its source. */
export function useQuoteReveal(publisher: ContextMarkPublisher, container: HTMLElement | null, transcript: QuotedTranscript): void {
  const owner = useId()
  const { pager } = transcript
  const scrollTo = useEffectEvent(transcript.scrollToMessage)
  const isLoaded = useEffectEvent((messageId: string) => transcript.model.entryIndexByMessageId.has(messageId))
  const findSource = useEffectEvent((messageId: string, anchor: QuoteAnchor) => findQuoteSource(transcript.model, messageId, anchor))
  useEffect(() => {
    if (!container) return undefined
    let frame = 0
    let timer = 0
    let wanted: QuoteAnchor | null = null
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
    const reveal = async (messageId: string, anchor: QuoteAnchor) => {
      wanted = anchor
      // Words may be said twice: they decide only where the message itself is nowhere in the history.
      await pager.loadUntil(() => wanted !== anchor || isLoaded(messageId))
      // The last page may not be drawn yet.
      await new Promise(requestAnimationFrame)
      if (wanted !== anchor) return
      cancelAnimationFrame(frame)
      const sourceId = findSource(messageId, anchor)
      const failure = pager.state.getState().hasFailed ? 'chat.history.loadFailed' : 'chat.transcript.messageNotFound'
      if (!sourceId) return void toast.error(translateNow(failure))
      scrollTo(sourceId)
      lookFor(sourceId, anchor, 0)
    }
    publisher.setRevealHandler((messageId, anchor) => void reveal(messageId, anchor))
    return () => {
      wanted = null
      publisher.setRevealHandler(null)
      cancelAnimationFrame(frame)
      flash([])
    }
  }, [publisher, container, pager, owner])
}

/** The transcript does the scrolling: it is told where the text must stand for the passage to be in the middle. */
function centerRange(container: HTMLElement, message: Element, range: Range): void {
  const view = container.getBoundingClientRect()
  const passage = range.getBoundingClientRect()
  const wanted = view.top + Math.max(50, (view.height - passage.height) / 2 - 50)
  const text = findTextElement(range, message)
  holdElementPosition(container, text, text.getBoundingClientRect().top + wanted - passage.top)
}
