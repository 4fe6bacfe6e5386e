// For rows that know better than the transcript which element the reader is looking at.

type Hold = (element: Element, top: number) => () => void

const holds = new WeakMap<Element, Hold>()

/** Whoever moves a scroller enters here how it holds an element. */
export function enterPositionHold(scroller: Element, hold: Hold): void {
  holds.set(scroller, hold)
}

export function findTranscriptScroller(element: Element): HTMLElement | null {
  return element.closest<HTMLElement>('[data-scrollbar="chat"]')
}

/** Where what is in sight ends: the composer floats over the last part of the view. */
export function findViewEnd(scroller: Element): number {
  return scroller.getBoundingClientRect().bottom - (parseFloat(getComputedStyle(scroller).scrollPaddingBottom) || 0)
}

/**
 * Keeps the element's top at this height of the window while the layout changes, unless the reader scrolls or the view
 * follows the end. Answers how to let go sooner.
 */
export function holdElementPosition(scroller: Element, element: Element, top: number): () => void {
  return holds.get(scroller)?.(element, top) ?? (() => {})
}
