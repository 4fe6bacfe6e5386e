import { useLayoutEffect } from 'react'
import { findFirst } from '../../../lib/find-first'
import { placeOf } from './read-line'

/** In milliseconds. By then the new text is drawn. */
const drawingTime = 1_000

/** A long block may itself be what others write in. */
const partNames = 'li, tr, [data-md-code-lines] > span'

/** `find` answers what says the same by now. */
type Place = { top: number; find: () => ArrayLike<Element> }

/** What somebody reads stays where it is when others write above it. Few browsers see to that where a block is drawn anew, some nowhere. */
export function useSteadyReading(area: HTMLElement | null, text: string): void {
  useLayoutEffect(() => {
    // At its beginning a document is read from there.
    if (!area || area.scrollTop === 0) return
    let places = listPlacesInSight(area)
    const settle = () => {
      for (const { top, find } of places) {
        const found = find()
        if (found.length === 1) return void (area.scrollTop += placeOf(found[0]!).top - top)
      }
    }
    const follow = () => (places = listPlacesInSight(area))
    const observer = new MutationObserver(settle)
    observer.observe(area, { childList: true, subtree: true })
    area.addEventListener('scroll', follow, { passive: true })
    const stop = () => {
      observer.disconnect()
      area.removeEventListener('scroll', follow)
    }
    const timer = setTimeout(stop, drawingTime)
    return () => {
      clearTimeout(timer)
      stop()
    }
  }, [area, text])
}

function listPlacesInSight(area: HTMLElement): Place[] {
  return listInSight(area, area.querySelectorAll('[data-md-id]')).flatMap(({ element: block, top }) => {
    const name = `[data-md-id="${CSS.escape(block.getAttribute('data-md-id')!)}"]`
    const parts = listInSight(area, block.querySelectorAll(partNames)).map(({ element: { textContent }, top }) => {
      return { top, find: () => [...area.querySelectorAll(partNames)].filter((part) => part.textContent === textContent) }
    })
    return [{ top, find: () => area.querySelectorAll(name) }, ...parts]
  })
}

function listInSight(area: HTMLElement, elements: ArrayLike<Element>): { element: Element; top: number }[] {
  const { top: start, bottom: end } = area.getBoundingClientRect()
  const inSight: { element: Element; top: number }[] = []
  for (let index = findFirst(elements, (element) => placeOf(element).bottom > start); index < elements.length; index++) {
    const element = elements[index]!
    const { top, bottom } = placeOf(element)
    if (top >= end) break
    // Comments are blocks, too, and have no place.
    if (bottom > start) inSight.push({ element, top })
  }
  return inSight
}
