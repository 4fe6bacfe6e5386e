import { type RefObject, useEffect } from 'react'

/** Whoever writes in the view goes on at the same place, though others answer above. */
export function useHeldField(view: RefObject<HTMLElement | null>, isShown: boolean): void {
  useEffect(() => {
    const element = view.current
    const area = element?.closest('.overlay-scrollbar-container')
    if (!element || !area) return undefined
    let held: { field: Element; top: number } | null = null
    const topOf = (field: Element) => field.getBoundingClientRect().top - area.getBoundingClientRect().top
    const note = () => {
      const field = document.activeElement
      held = field?.matches('textarea') && element.contains(field) ? { field, top: topOf(field) } : null
      // Then something else is being read.
      if (held && (held.top < 0 || held.top > area.clientHeight)) held = null
    }
    const growth = new ResizeObserver(() => {
      if (held && held.field === document.activeElement) area.scrollTop += topOf(held.field) - held.top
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
