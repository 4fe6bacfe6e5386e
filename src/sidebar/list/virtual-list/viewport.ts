import { useMemo, useSyncExternalStore } from 'react'
import { useSidebarViewStore } from '../../../shell/sidebar-view-store'
import { rowIndexAt } from './row-places'

/** When a list last scrolled. */
let scrolledAt = -Infinity

/** What part of the list shows. It is noted when it changes: asking the element while rows are drawn would lay out the page. */
function followViewport(element: HTMLElement | null) {
  const viewport = { top: 0, height: window.innerHeight }
  const subscribe = (wake: () => void) => {
    if (!element) return () => {}
    const scrolled = () => {
      viewport.top = element.scrollTop
      scrolledAt = performance.now()
      wake()
    }
    const sizes = new ResizeObserver(() => {
      viewport.top = element.scrollTop
      viewport.height = element.clientHeight || viewport.height
      wake()
    })
    sizes.observe(element)
    element.addEventListener('scroll', scrolled, { passive: true })
    // What a search finds shows from its beginning. Before it is drawn, so that no rows are mounted for the old place.
    const stopSearches = useSidebarViewStore.subscribe(({ searchQuery }, previous) => {
      if (searchQuery && searchQuery !== previous.searchQuery && viewport.top > 0) viewport.top = element.scrollTop = 0
    })
    return () => {
      sizes.disconnect()
      element.removeEventListener('scroll', scrolled)
      stopSearches()
    }
  }
  return { viewport, subscribe }
}

/** Half a header: the one that sticks would hide the next one, and the rows below seem to be of its section. */
const coveredHeader = 16

/** The first and the last row in sight, and the one by which the header is chosen. Scrolling wakes the view only when they are other ones. */
export function useVisibleRange(starts: Float64Array, scrollElement: HTMLElement | null): [first: number, last: number, leading: number] {
  const { viewport, subscribe } = useMemo(() => followViewport(scrollElement), [scrollElement])
  const range = useSyncExternalStore(subscribe, () => {
    // A list that became shorter is about to be scrolled back.
    const top = Math.max(0, Math.min(viewport.top, starts.at(-1)! - viewport.height))
    return [top, top + viewport.height, top + coveredHeader].map((offset) => rowIndexAt(starts, offset)).join(' ')
  })
  return range.split(' ').map(Number) as [number, number, number]
}

const restTime = 120

/** For the pointer entering a row. One that only scrolls by under it is not visited. */
export function whenPointerStays(row: Element, visit: () => void): void {
  if (performance.now() - scrolledAt >= restTime) visit()
  else setTimeout(() => row.matches(':hover') && whenPointerStays(row, visit), restTime)
}
