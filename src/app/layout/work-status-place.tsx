import { useLayoutEffect, useReducer, type RefObject } from 'react'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useLayoutViews } from '../../shell/layout-views'
import { useUIStore } from '../../shell/ui-store'
import { useIsWorkStatusOpen, useWorkStatusView } from '../../shell/work-status-view'
import { ErrorBoundary } from '../../ui/error-boundary'
import { LateView } from '../../ui/late-view'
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
    let width = element.clientWidth
    const place = () => {
      const isFloating = width < leastWidthBeside || useSessionUiStore.getState().currentSessionId === null
      if (isFloating !== useWorkStatusView.getState().isFloating) useWorkStatusView.setState({ isFloating, isFloatingOpen: false })
    }
    place()
    decide()
    const observer = new ResizeObserver(() => {
      width = element.clientWidth
      place()
    })
    observer.observe(element)
    const stop = useSessionUiStore.subscribe((state, last) => state.currentSessionId !== last.currentSessionId && place())
    return () => {
      observer.disconnect()
      stop()
    }
  }, [area])
  return isDecided
}

/** The work-status panel at the end of the chat, or over it. It is fetched after the start, but its column is there at once. */
export function WorkStatusPlace() {
  const load = useLayoutViews((state) => state.workStatus)
  const isFloating = useWorkStatusView((state) => state.isFloating)
  const isDocked = useUIStore((state) => state.workStatusPanelEnabled)
  const isOpen = useIsWorkStatusOpen()
  const isStartOver = useIsStartOver()
  if (!load) return null
  const panel = isOpen && isStartOver && <ErrorBoundary><LateView load={load} props={{}} /></ErrorBoundary>
  if (isFloating) return panel
  return isDocked && <div className="w-68 shrink-0">{panel}</div>
}
