import { findTranscriptScroller, holdElementPosition } from '../../transcript/scroll/hold-position'

/** To be called before a block opens whose button is below it: else the button would keep its place and push the block's top away. */
export function growDownwards(block: Element | null): void {
  const scroller = block && findTranscriptScroller(block)
  if (scroller) holdElementPosition(scroller, block, block.getBoundingClientRect().top)
}
