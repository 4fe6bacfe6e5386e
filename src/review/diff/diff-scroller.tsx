/*
 * Gives all diffs in one scroll area the same helpers through a context. They are created with the
 * provider, begin once the scroll element is there, and end when the provider goes or gets another
 * element ref.
 */
import { createContext, useContext, useLayoutEffect, useState, type ReactNode, type RefObject } from 'react'
import { createLineWindow, type LineWindow } from './line-window'
import { createNearWatch, type NearWatch } from './near-watch'
import { createSteadyScroll, type SteadyScroll } from './steady-scroll'

export type DiffScroller = {
  lineWindow: LineWindow
  element: RefObject<HTMLElement | null>
  nearWatch: NearWatch
  steadyScroll: SteadyScroll
}

const DiffScrollerContext = createContext<DiffScroller | null>(null)

export function useDiffScroller(): DiffScroller {
  const scroller = useContext(DiffScrollerContext)
  if (!scroller) throw new Error('Diffs are drawn inside a DiffScrollerProvider.')
  return scroller
}

/** Around a scroll area, whose only child holds the diffs. */
export function DiffScrollerProvider({ element, children }: { element: RefObject<HTMLElement | null>; children: ReactNode }) {
  // Kept in state, so its identity is stable: viewers have these helpers among their effects'
  // dependencies, and new ones would make them discard their renderers. The line window uses the
  // very watch that is begun below.
  const [scroller] = useState<DiffScroller>(() => {
    const nearWatch = createNearWatch()
    return { lineWindow: createLineWindow(nearWatch), element, nearWatch, steadyScroll: createSteadyScroll() }
  })
  // Layout effects of children run first, so diffs mounted together with the provider already use
  // the helpers before they begin.
  useLayoutEffect(() => {
    if (!element.current) return
    const { lineWindow, nearWatch, steadyScroll } = scroller
    lineWindow.begin(element.current)
    nearWatch.begin(element.current)
    steadyScroll.begin(element.current)
    return () => {
      lineWindow.end()
      nearWatch.end()
      steadyScroll.end()
    }
  }, [scroller, element])
  return <DiffScrollerContext value={scroller}>{children}</DiffScrollerContext>
}
