import { useEffect, type RefObject } from 'react'
import { watchDrags, type Drag, type Point } from '../sorting/drag-gesture'
import { findTabElement, tabIdOfTarget } from './sortable-tab-item'

/** What the owner of a strip does with a tab that is dragged out of it. */
export type TabDragOutController = {
  cancel: () => void
  /** Answers whether the tab went somewhere else, so that it has no new place in the strip. */
  finish: () => boolean
}

export type TabDragHandlers = {
  onReorder?: (draggedId: string, overId: string) => void
  onTabDragOut?: (id: string, isOutside: (point: Point) => boolean) => TabDragOutController | null
}

type TabSortingProps = { ids: readonly string[]; listRef: RefObject<HTMLElement | null>; handlersRef: RefObject<TabDragHandlers> }

/** Stands beside a strip and lets its tabs be sorted with mouse, pen and finger. A tab that comes or goes ends a drag. */
export function TabSorting({ ids, listRef, handlersRef }: TabSortingProps) {
  const idsText = JSON.stringify(ids)
  useEffect(() => {
    const list = listRef.current
    if (!list) return undefined
    const sortableIds = JSON.parse(idsText) as string[]
    return watchDrags(list, { axis: 'x', begin: (pressed, start) => beginTabDrag(list, sortableIds, pressed, start, handlersRef) })
  }, [idsText, listRef, handlersRef])
  return null
}

/** Tabs are taken from left to right as they lie on the screen, so the direction of the text does not matter. */
function beginTabDrag(list: HTMLElement, ids: string[], pressed: Element, start: Point, handlers: RefObject<TabDragHandlers>): Drag | null {
  const tabs = ids.flatMap((id) => {
    const element = findTabElement(list, id)
    return element ? { id, element, box: element.getBoundingClientRect() } : []
  }).sort((one, other) => one.box.left - other.box.left)
  const from = tabs.findIndex(({ id }) => id === tabIdOfTarget(pressed))
  const dragged = tabs[from]
  if (!dragged) return null

  const { scrollLeft } = list
  const view = list.getBoundingClientRect()
  const dragOut = handlers.current.onTabDragOut?.(dragged.id, (point) => isOutside(view, point))
  const room = dragged.box.width + (tabs[1] ? tabs[1].box.left - tabs[0]!.box.right : 0)
  let to = from
  for (const { element } of tabs) element.dataset.sorting = element === dragged.element ? 'dragged' : 'other'

  return {
    move({ x, y }) {
      const travel = x - start.x + list.scrollLeft - scrollLeft
      const distances = tabs.map(({ box }) => Math.abs(middleOf(box) - middleOf(dragged.box) - travel))
      const isFarAway = y < view.top - farAway || y > view.bottom + farAway
      to = isFarAway ? from : distances.indexOf(Math.min(...distances))
      // Beyond the last tab it would make the strip longer, and that would scroll without end.
      const ownShift = Math.max(tabs[0]!.box.left - dragged.box.left, Math.min(tabs.at(-1)!.box.right - dragged.box.right, travel))
      tabs.forEach(({ element }, index) => {
        const isPassed = index >= Math.min(from, to) && index <= Math.max(from, to)
        element.style.translate = `${index === from ? ownShift : isPassed ? Math.sign(from - to) * room : 0}px`
      })
    },
    end(isDropped) {
      for (const { element } of tabs) {
        delete element.dataset.sorting
        element.style.translate = ''
      }
      if (!isDropped) dragOut?.cancel()
      else if (!dragOut?.finish() && to !== from) handlers.current.onReorder?.(dragged.id, tabs[to]!.id)
    },
  }
}

const middleOf = ({ left, width }: DOMRect) => left + width / 2

const outsideMargin = 24
/** Who lets go of a tab down there has thought better of it. */
const farAway = 60

function isOutside({ left, right, top, bottom }: DOMRect, { x, y }: Point): boolean {
  return x < left || x > right || y < top - outsideMargin || y > bottom + outsideMargin
}
