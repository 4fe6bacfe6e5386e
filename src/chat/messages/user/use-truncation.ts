import { type RefObject, useLayoutEffect } from 'react'

/** Tells whether a clamped box holds more than it shows, at once and whenever that may have changed. `report` must be stable. */
export function useTruncation(boxRef: RefObject<HTMLElement | null>, isClamped: boolean, report: (isCut: boolean) => void): void {
  useLayoutEffect(() => {
    const box = boxRef.current
    if (!box || !isClamped) return undefined
    // A block of code has lost its lines there, even where its words fit.
    const measure = () => report(box.scrollHeight > box.clientHeight + 1 || box.querySelector('pre') !== null)
    const sizes = new ResizeObserver(measure)
    const changes = new MutationObserver(measure)
    sizes.observe(box)
    changes.observe(box, { childList: true, subtree: true })
    measure()
    return () => {
      sizes.disconnect()
      changes.disconnect()
      report(false)
    }
  }, [boxRef, isClamped, report])
}
