import { useLayoutEffect, useReducer, type RefObject } from 'react'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useLayoutViews } from '../../shell/layout-views'
import { useUIStore } from '../../shell/ui-store'
import { useIsWorkStatusOpen, useWorkStatusView } from '../../shell/work-status-view'
import { ErrorBoundary } from '../../ui/error-boundary'
import { LateView } from '../../ui/late-view'
import { isLayoutTransitionActive, onLayoutTransitionStart } from '../../ui/layout-transition'
import { useIsStartOver } from '../start-up/late-code'

/** In a narrower area (px) the panel would take from the chat what its lines need. */
const leastWidthBeside = 1040

/**
 * Decides by the width of this area whether the panel finds room beside the chat. Over the draft of a new session it always
 * floats: that screen stays calm until somebody asks. Answers whether that is decided, which it is before the first picture.
 */
export function useWorkStatusRoom(area: RefObject<HTMLElement | null>): boolean {
  const [isDecided, decide] = useReducer(() => true, false)
  useLayoutEffect(() => {
    const element = area.current
    if (!element) return undefined
    let width = 0
    const place = () => {
      const isFloating = width < leastWidthBeside || useSessionUiStore.getState().currentSessionId === null
      if (isFloating !== useWorkStatusView.getState().isFloating) useWorkStatusView.setState({ isFloating, isFloatingOpen: false })
    }
    const measure = () => {
      width = widthAtRest(element)
      place()
    }
    measure()
    decide()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    const stops = [
      onLayoutTransitionStart(measure),
      useSessionUiStore.subscribe((state, last) => state.currentSessionId !== last.currentSessionId && place()),
    ]
    return () => {
      observer.disconnect()
      for (const stop of stops) stop()
    }
  }, [area])
  return isDecided
}

/**
 * How wide the area will be when the sidebar and the panels beside it have opened or closed: the column moves together with
 * them, so that the chat makes one way and not there and back.
 */
function widthAtRest(area: HTMLElement): number {
  if (!isLayoutTransitionActive()) return area.clientWidth
  return document.getAnimations().reduce((width, { effect }) => {
    const { target = null } = effect instanceof KeyframeEffect ? effect : {}
    // A panel that lies over the chat takes no room that it could give back.
    if (!target?.matches('.mv-zone, .mv-sidebar-frame') || getComputedStyle(target).position === 'absolute') return width
    const end = Number.parseFloat(String((effect as KeyframeEffect).getKeyframes().at(-1)?.width))
    return Number.isNaN(end) ? width : width + target.clientWidth - end
  }, area.clientWidth)
}

/** The work-status panel at the end of the chat, or over it. It is fetched after the start, but its column is there at once. */
export function WorkStatusPlace() {
  const load = useLayoutViews((state) => state.workStatus)
  const isFloating = useWorkStatusView((state) => state.isFloating)
  const isDocked = useUIStore((state) => state.workStatusPanelEnabled)
  const isOpen = useIsWorkStatusOpen()
  const isStartOver = useIsStartOver()
  if (!load) return null
  const panel = isOpen && isStartOver && (
    <ErrorBoundary>
      <LateView load={load} props={{}} />
    </ErrorBoundary>
  )
  return (
    <>
      {isDocked && (
        <div className="mv-status-column" data-open={!isFloating || undefined}>
          <div className="h-full w-68">{!isFloating && panel}</div>
        </div>
      )}
      {isFloating && panel}
    </>
  )
}
