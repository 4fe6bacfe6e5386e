import { useLayoutEffect, type RefObject } from 'react'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useLayoutViews } from '../../shell/layout-views'
import { useIsWorkStatusOpen, useWorkStatusView } from '../../shell/work-status-view'
import { ErrorBoundary } from '../../ui/error-boundary'
import { LateView } from '../../ui/late-view'
import { useIsStartOver } from '../start-up/late-code'

/** In a narrower area (px) the panel would take from the chat what its lines need. */
const leastWidthBeside = 1040

/** Decides by the width of this area whether the panel finds room beside the chat. */
export function useWorkStatusRoom(area: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const element = area.current
    if (!element) return undefined
    const measure = () => {
      const isFloating = element.clientWidth < leastWidthBeside
      if (isFloating !== useWorkStatusView.getState().isFloating) useWorkStatusView.setState({ isFloating, isFloatingOpen: false })
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element)
    return () => observer.disconnect()
  }, [area])
}

/** The work-status panel at the end of the chat, or over it. It is fetched after the start, but its column is there at once. */
export function WorkStatusPlace() {
  const load = useLayoutViews((state) => state.workStatus)
  const hasSession = useSessionUiStore((state) => state.currentSessionId !== null)
  const isFloating = useWorkStatusView((state) => state.isFloating)
  const isOpen = useIsWorkStatusOpen()
  const isStartOver = useIsStartOver()
  if (!load || !hasSession || !isOpen) return null
  const panel = isStartOver && <ErrorBoundary><LateView load={load} props={{}} /></ErrorBoundary>
  return isFloating ? panel : <div className="w-68 shrink-0">{panel}</div>
}
