/*
 * Connects a strip of tabs to the shared pointer sorting, and renders nothing itself. A press that
 * becomes a drag is lifted among the tabs found for `ids`, and its end goes to the handlers, which
 * are read from their ref when they are called.
 */
import { useEffect, useEffectEvent, type RefObject } from 'react'
import { watchDrags, type Point } from '../sorting/drag-gesture'
import { beginSortDrag, type DragOut } from '../sorting/lifted-item'
import { findTabElement, tabIdOfTarget } from './sortable-tab-item'

export type TabDragHandlers = {
  onReorder?: (draggedId: string, overId: string) => void
  onTabDragOut?: (id: string, isOutside: (point: Point) => boolean) => DragOut | null
}

type TabSortingProps = { ids: readonly string[]; listRef: RefObject<HTMLElement | null>; handlersRef: RefObject<TabDragHandlers> }

/** Stands beside a strip and lets its tabs be sorted with mouse, pen and finger. */
export function TabSorting({ ids, listRef, handlersRef }: TabSortingProps) {
  // Reads the latest `ids` without being a dependency: if the effect ran again when tabs change,
  // its cleanup would give up the drag.
  const listItems = useEffectEvent(() =>
    ids.flatMap((id) => {
      const element = findTabElement(listRef.current, id)
      return element ? { id, element } : []
    }),
  )
  useEffect(() => {
    const list = listRef.current
    if (!list) return undefined
    return watchDrags(list, (pressed, start) => {
      // Measured once as the drag begins, so `isOutside` judges by where the strip was then.
      const view = list.getBoundingClientRect()
      return beginSortDrag(list, {
        // Tabs may come and go during a drag.
        listItems: () => listItems(),
        draggedId: tabIdOfTarget(pressed),
        axis: 'x',
        start,
        dragOut: (id) => handlersRef.current.onTabDragOut?.(id, (point) => isOutside(view, point)),
        onSort: (id, overId) => handlersRef.current.onReorder?.(id, overId),
      })
    })
  }, [listRef, handlersRef])
  return null
}

const outsideMargin = 24

/**
 * Only above and below is there a margin: for a strip from 100 to 140, a `y` of 76 is still inside
 * and 75 is not.
 */
function isOutside({ left, right, top, bottom }: DOMRect, { x, y }: Point): boolean {
  return x < left || x > right || y < top - outsideMargin || y > bottom + outsideMargin
}
