import { type RefObject, useLayoutEffect } from 'react'
import { flushSync } from 'react-dom'

/**
 * Tells whether a clamped box holds more than it shows, before the paint and whenever that may have changed. `report` must be stable.
 * `isShortened`: a box that is cut shows two lines, and one more while it isn't.
 */
export function useTruncation(
  boxRef: RefObject<HTMLElement | null>,
  isClamped: boolean,
  report: (isCut: boolean) => void,
  isShortened = false,
): void {
  useLayoutEffect(() => {
    const box = boxRef.current
    if (!box || !isClamped) return undefined
    let wasCut = false
    let width = 0
    const isCut = () => {
      width = box.clientWidth
      const { scrollHeight, clientHeight } = box
      const shownElse = isShortened && wasCut ? clientHeight / 2 : 0
      // A block of code has lost its lines there, even where its words fit.
      wasCut = scrollHeight > clientHeight + shownElse + 1 || box.querySelector('pre') !== null
      return wasCut
    }
    const measure = () => report(isCut())
    const sizes = new ResizeObserver(() => {
      // Cutting changes the height alone. Where a line is higher than others, as a table is, the answer would change back and forth for ever.
      if (!isShortened || !wasCut || box.clientWidth !== width) measure()
    })
    const changes = new MutationObserver(measure)
    sizes.observe(box)
    changes.observe(box, { childList: true, subtree: true })
    let isWatched = true
    // Once all rows are filled: asked now, the browser would lay the page out for each prompt.
    queueMicrotask(() => isWatched && isCut() && flushSync(() => report(true)))
    return () => {
      isWatched = false
      sizes.disconnect()
      changes.disconnect()
      report(false)
    }
  }, [boxRef, isClamped, report, isShortened])
}
