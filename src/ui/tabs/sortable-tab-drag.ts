import { useEffect, type RefObject } from 'react'
import { watchDrags, type Drag, type Point } from '../sorting/drag-gesture'
import { beginSortDrag, type DragOut } from '../sorting/lifted-item'
import { findTabElement, tabIdOfTarget } from './sortable-tab-item'

export type TabDragHandlers = {
  onReorder?: (draggedId: string, overId: string) => void
  onTabDragOut?: (id: string, isOutside: (point: Point) => boolean) => DragOut | null
}

type TabSortingProps = { ids: readonly string[]; listRef: RefObject<HTMLElement | null>; handlersRef: RefObject<TabDragHandlers> }

/** Stands beside a strip and lets its tabs be sorted with mouse, pen and finger. A tab that comes or goes ends a drag. */
export function TabSorting({ ids, listRef, handlersRef }: TabSortingProps) {
  const idsText = JSON.stringify(ids)
  useEffect(() => {
    const list = listRef.current
    if (!list) return undefined
    const sortableIds = JSON.parse(idsText) as string[]
    return watchDrags(list, (pressed, start) => beginTabDrag(list, sortableIds, pressed, start, handlersRef))
  }, [idsText, listRef, handlersRef])
  return null
}

function beginTabDrag(list: HTMLElement, ids: string[], pressed: Element, start: Point, handlers: RefObject<TabDragHandlers>): Drag | null {
  const items = ids.flatMap((id) => {
    const element = findTabElement(list, id)
    return element ? { id, element } : []
  })
  const view = list.getBoundingClientRect()
  return beginSortDrag(list, {
    items,
    draggedId: tabIdOfTarget(pressed),
    axis: 'x',
    start,
    dragOut: (id) => handlers.current.onTabDragOut?.(id, (point) => isOutside(view, point)),
    onSort: (id, overId) => handlers.current.onReorder?.(id, overId),
  })
}

const outsideMargin = 24

function isOutside({ left, right, top, bottom }: DOMRect, { x, y }: Point): boolean {
  return x < left || x > right || y < top - outsideMargin || y > bottom + outsideMargin
}
