/**
 * Whether anything of the element between these two heights of the window can be seen: the panel around it may have been closed, and what
 * scrolls may lie in something else that does.
 */
export function isSeen(element: Element, { top, bottom }: { top: number; bottom: number }): boolean {
  for (let around: Element | null = element; around; around = around.parentElement) {
    const isCut = around.scrollHeight > around.clientHeight && getComputedStyle(around).overflowY !== 'visible'
    const edges = isCut && around.getBoundingClientRect()
    if (edges && (bottom < edges.top || top > edges.bottom)) return false
  }
  return element.checkVisibility({ visibilityProperty: true })
}
