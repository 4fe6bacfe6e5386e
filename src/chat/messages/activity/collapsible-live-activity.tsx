import { findTranscriptScroller, findViewEnd, holdElementPosition } from '../../transcript/scroll/hold-position'
import { CollapsibleBlock, type CollapsibleBlockProps } from '../parts/collapsible-block'

type CollapsibleLiveActivityProps = Pick<CollapsibleBlockProps, 'id' | 'expanded' | 'animateOnMount' | 'children'> & {
  /** When it closes, that is because the turn has ended and not because the user has asked for it. */
  closesByItself: boolean
}

/** The part of a turn that folds away. */
export function CollapsibleLiveActivity({ closesByItself, ...props }: CollapsibleLiveActivityProps) {
  return <CollapsibleBlock data-live-activity-content="true" closeInPlace={closesByItself ? keepAnswer : closeAboveReader} {...props} />
}

/** Between a turn's work and its answer. */
export function ActivityDivider() {
  return (
    <div aria-hidden="true" className="py-2">
      <div className="h-px bg-(--chat-divider)" />
    </div>
  )
}

/** A reader who is past the block's top reads what follows it. That stays where it is, and there is nothing to watch. */
function closeAboveReader(block: HTMLElement, close: () => void): (() => void) | null {
  const scroller = findTranscriptScroller(block)
  const anchor = block.nextElementSibling
  if (!scroller || !anchor || block.getBoundingClientRect().top >= scroller.getBoundingClientRect().top) return null
  const { top } = anchor.getBoundingClientRect()
  close()
  return holdElementPosition(scroller, anchor, top)
}

/**
 * An answer that fills most of the view is being read: it keeps its place, and what is above the block comes down to it. Whoever
 * has scrolled back further reads what is above, which the transcript keeps in its place by itself.
 */
function keepAnswer(block: HTMLElement, close: () => void): (() => void) | null {
  const undo = closeAboveReader(block, close)
  const scroller = findTranscriptScroller(block)
  const answer = block.nextElementSibling
  if (undo || !scroller || !answer) return undo
  const { top } = answer.getBoundingClientRect()
  if (top < (scroller.getBoundingClientRect().top + findViewEnd(scroller)) / 2) holdElementPosition(scroller, answer, top)
  return null
}
