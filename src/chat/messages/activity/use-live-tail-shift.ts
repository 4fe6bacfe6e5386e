import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'
import { prefersReducedMotion } from '../../../ui/layout-transition'
import { foldTiming } from '../parts/collapsible-block'

type Tail = { element: HTMLElement; offset: number; hiddenRows: number }

const groupAround = (rows: Element) => rows.closest<HTMLElement>('[data-live-turn-activity]')

/** When rows leave at the top, the others glide up instead of jumping. `rowCount` says when it is worth measuring. */
export function useLiveTailShift(
  containerRef: RefObject<HTMLElement | null>,
  hiddenRows: number,
  rowCount: number,
  enabled: boolean,
): void {
  const last = useRef<Tail | null>(null)
  const paintedHeight = useRef(0)
  useEffect(() => {
    const group = enabled && containerRef.current && groupAround(containerRef.current)
    if (!group) return undefined
    const observer = new ResizeObserver(() => (paintedHeight.current = group.offsetHeight))
    observer.observe(group)
    return () => observer.disconnect()
  }, [containerRef, enabled])

  useLayoutEffect(() => {
    const container = enabled ? containerRef.current : null
    const element = container?.lastElementChild
    const previous = last.current
    last.current = null
    if (!container || !(element instanceof HTMLElement)) return
    const offsetOf = (child: Element) => child.getBoundingClientRect().top - container.getBoundingClientRect().top
    last.current = { element, offset: offsetOf(element), hiddenRows }

    if (!previous?.element.isConnected || hiddenRows <= previous.hiddenRows || prefersReducedMotion()) return
    const distance = previous.offset - offsetOf(previous.element)
    if (distance <= 0.5) return
    // A glide that is not over yet goes into the new one.
    const rest = new DOMMatrix(getComputedStyle(container).transform).m42
    for (const animation of container.getAnimations()) animation.cancel()
    container.animate({ transform: [`translateY(${distance + rest}px)`, 'none'] }, foldTiming)
    // More may leave than comes, and a view that follows the end would jump back by the difference.
    const lostHeight = paintedHeight.current - (groupAround(container)?.offsetHeight ?? Infinity)
    if (lostHeight > 0.5) container.animate({ paddingBottom: [`${lostHeight}px`, '0px'] }, foldTiming)
  }, [containerRef, hiddenRows, rowCount, enabled])
}
