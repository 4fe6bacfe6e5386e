import { type RefObject, useEffect } from 'react'

/** Whether the browser itself keeps what is being read in its place. Safari doesn't. */
const holdsReader = typeof CSS !== 'undefined' && CSS.supports('overflow-anchor', 'auto')

/** Whoever writes or reads in the view goes on at the same place, though others answer above. */
export function useHeldField(view: RefObject<HTMLElement | null>, isShown: boolean): void {
  useEffect(() => {
    const element = view.current
    const area = element?.closest('.overlay-scrollbar-container')
    if (!element || !area) return undefined
    let held: { part: Element; top: number; isField: boolean } | null = null
    const topOf = (part: Element) => part.getBoundingClientRect().top - area.getBoundingClientRect().top
    /** The first that begins in sight. */
    const findRead = () => {
      const { top, left, width } = area.getBoundingClientRect()
      for (let y = 1; y < area.clientHeight; y += 20) {
        const part = document.elementFromPoint(left + width / 2, top + y)
        if (part && element.contains(part) && topOf(part) >= 0) return part
      }
      return null
    }
    const note = () => {
      const field = document.activeElement
      const isField = field !== null && field.matches('textarea') && element.contains(field)
      // Out of sight, something else is being read.
      if (isField && topOf(field) >= 0 && topOf(field) <= area.clientHeight) held = { part: field, top: topOf(field), isField }
      else {
        const part = holdsReader || area.scrollTop === 0 ? null : findRead()
        held = part && { part, top: topOf(part), isField: false }
      }
    }
    const growth = new ResizeObserver(() => {
      if (held && (held.isField ? held.part === document.activeElement : held.part.isConnected)) {
        area.scrollTop += topOf(held.part) - held.top
      }
      note()
    })
    growth.observe(element)
    element.addEventListener('focusin', note)
    area.addEventListener('scroll', note, { passive: true })
    return () => {
      growth.disconnect()
      element.removeEventListener('focusin', note)
      area.removeEventListener('scroll', note)
    }
  }, [view, isShown])
}
