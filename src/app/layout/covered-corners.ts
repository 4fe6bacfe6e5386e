import { useLayoutEffect, type RefObject } from 'react'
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
    const publish = () => {
      const width = Math.ceil(Math.max(element.getBoundingClientRect().width, element.scrollWidth))
      useLayoutStore.setState((state) => (state[corner] === width ? state : { [corner]: width }))
    }
    publish()
    const observer = new ResizeObserver(publish)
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
  const { startButtonsWidth, endButtonsWidth } = useLayoutStore()
  const hasSidebar = useLayoutViews((state) => state.sidebar !== null)
  const isOverSidebar = useUIStore((state) => state.isSidebarOpen && !state.isMobile) && hasSidebar
  const hasRail = useHasRail(usePanelDirectory())
  return { start: isOverSidebar ? 0 : startButtonsWidth, end: Math.max(0, endButtonsWidth - (hasRail ? railWidth : 0)) }
}
