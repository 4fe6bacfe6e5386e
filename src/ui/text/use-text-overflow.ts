import { type RefObject, useLayoutEffect, useState } from 'react'

/** By how many pixels a line of text is wider than its element; 0 while it fits, or while nobody asks. */
export function useTextOverflow(ref: RefObject<HTMLElement | null>, text: string | undefined, isEnabled = true): number {
  const [overflow, setOverflow] = useState(0)
  useLayoutEffect(() => {
    const element = ref.current
    if (!isEnabled || !element || !text) return
    const observer = new ResizeObserver(() => setOverflow(element.scrollWidth - element.clientWidth))
    observer.observe(element)
    return () => observer.disconnect()
  }, [ref, text, isEnabled])
  return isEnabled && text && overflow > 1 ? overflow : 0
}
