/** Lines that are scrolled sideways stay as they are where that isn't needed. */
export function bringIntoView(element: HTMLElement, block: 'nearest' | 'center'): void {
  const { top, bottom } = element.getBoundingClientRect()
  const seen = findScroller(element)?.getBoundingClientRect() ?? { top: 0, bottom: innerHeight }
  if (top < seen.top || bottom > seen.bottom) element.scrollIntoView({ block })
}

/** A window shows less than its height where toolbars, or the keyboard of a phone, lie around what scrolls. */
function findScroller({ parentElement }: Element): Element | null {
  if (!parentElement || ['auto', 'scroll'].includes(getComputedStyle(parentElement).overflowY)) return parentElement
  return findScroller(parentElement)
}
