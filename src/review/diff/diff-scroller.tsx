import { Virtualizer } from '@pierre/diffs'
import { createContext, useContext, useLayoutEffect, useState, type ReactNode, type RefObject } from 'react'
import { createNearWatch, type NearWatch } from './near-watch'
import { createSteadyScroll, type SteadyScroll } from './steady-scroll'

export type DiffScroller = {
  /** Tells every diff in the scroll area which of its lines are near the screen. */
  virtualizer: Virtualizer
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
  const [scroller] = useState<DiffScroller>(() => ({ virtualizer: new Virtualizer(), element, nearWatch: createNearWatch(), steadyScroll: createSteadyScroll() }))
  useLayoutEffect(() => {
    if (!element.current) return
    const { virtualizer, nearWatch, steadyScroll } = scroller
    virtualizer.setup(element.current)
    nearWatch.begin(element.current)
    steadyScroll.begin(element.current)
    return () => {
      virtualizer.cleanUp()
      nearWatch.end()
      steadyScroll.end()
    }
  }, [scroller, element])
  return <DiffScrollerContext value={scroller}>{children}</DiffScrollerContext>
}
