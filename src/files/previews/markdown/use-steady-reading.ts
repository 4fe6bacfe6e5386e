import { useLayoutEffect } from 'react'
import { findFirst } from '../../../lib/find-first'
import { placeOf } from './find-read-line'

/** In milliseconds. By then the new text is drawn. */
const drawingTime = 1_000

/** What somebody reads stays where it is when others write above it: the elements of a document are used anew, so no browser can tell. */
export function useSteadyReading(area: HTMLElement | null, text: string): void {
  useLayoutEffect(() => {
    // At its beginning a document is read from there.
    if (!area || area.scrollTop === 0) return
    let blocks = listBlocksInSight(area)
    const settle = () => {
      const block = blocks.find(({ id }) => findBlocks(area, id).length === 1)
      if (block) area.scrollTop += placeOf(findBlocks(area, block.id)[0]!).top - block.top
    }
    const follow = () => (blocks = listBlocksInSight(area))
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

const findBlocks = (area: HTMLElement, id: string) => area.querySelectorAll(`[data-md-id="${CSS.escape(id)}"]`)

function listBlocksInSight(area: HTMLElement): { id: string; top: number }[] {
  const { top: start, bottom: end } = area.getBoundingClientRect()
  const blocks = area.querySelectorAll('[data-md-id]')
  const places: { id: string; top: number }[] = []
  for (let index = findFirst(blocks, (block) => placeOf(block).bottom > start); index < blocks.length; index++) {
    const { top } = placeOf(blocks[index]!)
    if (top >= end) break
    places.push({ id: blocks[index]!.getAttribute('data-md-id')!, top })
  }
  return places
}
