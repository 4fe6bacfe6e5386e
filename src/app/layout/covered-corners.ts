import { useLayoutEffect, type RefObject } from 'react'
import { flushSync } from 'react-dom'
import { useLayoutViews } from '../../shell/layout-views'
import { useUIStore } from '../../shell/ui-store'
import { usePanelDirectory } from '../panels/panel-directory'
import { useHasRail } from '../panels/rail/rail-surfaces'
import { useLayoutStore } from './layout-store'

/** Follows how wide the buttons over a corner of the window are. */
export function useCornerWidth(ref: RefObject<HTMLElement | null>, corner: 'startButtonsWidth' | 'endButtonsWidth'): void {
  useLayoutEffect(() => {
    const element = ref.current
    if (!element) return undefined
    // The observer tells the first width, too, before the page is painted: asking here would have the page laid out once more.
    const observer = new ResizeObserver(() => {
      const width = Math.ceil(Math.max(element.getBoundingClientRect().width, element.scrollWidth))
      if (useLayoutStore.getState()[corner] === width) return
      // What keeps clear of them would begin below them, and jump aside in the next picture.
      flushSync(() => useLayoutStore.setState({ [corner]: width }))
    })
    observer.observe(element)
    return () => observer.disconnect()
  }, [ref, corner])
}

const railWidth = 44

/**
 * How much of the top row, beside sidebar and rail, lies below buttons (px). A variable for style sheets would be simpler, but
 * each of its changes would cost a look at every element of the chat.
 */
export function useCoveredCorners(): { start: number; end: number } {
  const hasSidebar = useLayoutViews((state) => state.sidebar !== null)
  const isOverSidebar = useUIStore((state) => state.isSidebarOpen && !state.isMobile) && hasSidebar
  const hasRail = useHasRail(usePanelDirectory())
  const start = useLayoutStore(({ startButtonsWidth }) => (isOverSidebar ? 0 : startButtonsWidth))
  const end = useLayoutStore(({ endButtonsWidth }) => Math.max(0, endButtonsWidth - (hasRail ? railWidth : 0)))
  return { start, end }
}
