import { type RefObject, useLayoutEffect, useState } from 'react'

/** Two sides that are narrower can't be read. */
export const leastForLayouts = 480

/** How wide an element is. 0 until it is measured; one that is hidden keeps its width. */
export function useWidth(element: RefObject<HTMLElement | null>): number {
  const [width, setWidth] = useState(0)
  useLayoutEffect(() => {
    if (!element.current) return
    const measure = () => element.current!.clientWidth > 0 && setWidth(element.current!.clientWidth)
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(element.current)
    return () => observer.disconnect()
  }, [element])
  return width
}
