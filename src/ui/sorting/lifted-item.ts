import type { Drag, Point } from './drag-gesture'

// Taking an item out of its row or column: its neighbours make room as it passes them. Places are counted as they lie on the
// screen, from left to right or from top to bottom, so the direction of the text does not matter.

type Axis = 'x' | 'y'

export type SortableItem = { id: string; element: HTMLElement }

export type LiftedItem = {
  element: HTMLElement
  /** Where on the screen it lay. */
  start: number
  /** `travel`: in pixels, from where it lay. `isFarAway`: it is held where it would fall back into its own place. */
  follow(travel: number, isFarAway: boolean): void
  /** Goes on by that many places. Answers the number of the new one, from 1. */
  step(by: number): number
  /** Ends it. Answers the item whose place it took; null for its own. */
  putDown(): string | null
}

export function liftItem(unsorted: readonly SortableItem[], liftedId: string | null, axis: Axis): LiftedItem | null {
  const items = unsorted.map((item) => ({ ...item, ...measure(item.element, axis) })).sort((one, other) => one.start - other.start)
  const from = items.findIndex(({ id }) => id === liftedId)
  const lifted = items[from]
  if (!lifted) return null
  const room = lifted.end - lifted.start + (items[1] ? items[1].start - items[0]!.end : 0)
  let to = from
  for (const { element } of items) element.dataset.sorting = element === lifted.element ? 'dragged' : 'other'

  function place(ownShift: number): void {
    items.forEach(({ element }, index) => {
      const isPassed = index >= Math.min(from, to) && index <= Math.max(from, to)
      const shift = index === from ? ownShift : isPassed ? Math.sign(from - to) * room : 0
      element.style.translate = axis === 'x' ? `${shift}px` : `0 ${shift}px`
    })
  }

  return {
    element: lifted.element,
    start: lifted.start,
    follow(travel, isFarAway) {
      const distances = items.map((item) => Math.abs(middleOf(item) - middleOf(lifted) - travel))
      to = isFarAway ? from : distances.indexOf(Math.min(...distances))
      // Beyond the last item it would make the list longer, and that would scroll without end.
      place(Math.max(items[0]!.start - lifted.start, Math.min(items.at(-1)!.end - lifted.end, travel)))
    },
    step(by) {
      to = Math.max(0, Math.min(items.length - 1, to + by))
      place(to < from ? items[to]!.start - lifted.start : items[to]!.end - lifted.end)
      lifted.element.scrollIntoView({ block: 'nearest' })
      return to + 1
    },
    putDown() {
      for (const { element } of items) {
        delete element.dataset.sorting
        element.style.translate = ''
      }
      return to === from ? null : items[to]!.id
    },
  }
}

/** What the owner of a list does with an item that is dragged out of it. */
export type DragOut = {
  cancel: () => void
  /** Answers whether the item went somewhere else, so that it has no new place in the list. */
  finish: () => boolean
}

type SortDragOptions = {
  listItems: () => SortableItem[]
  draggedId: string | null
  axis: Axis
  start: Point
  dragOut?: (id: string) => DragOut | null | undefined
  onSort?: (id: string, overId: string) => void
}

/** Sorts by pointer. `area` is what scrolls. Other items may come and go meanwhile. */
export function beginSortDrag(area: HTMLElement, { listItems, draggedId, axis, start, dragOut, onSort }: SortDragOptions): Drag | null {
  let lifted = liftItem(listItems(), draggedId, axis)
  if (!lifted || draggedId === null) return null
  const scrolled = () => (axis === 'x' ? area.scrollLeft : area.scrollTop)
  let scrolledBefore = scrolled()
  const grip = start[axis] - lifted.start
  let held = start
  const across = axis === 'x' ? 'y' : 'x'
  const view = measure(area, across)
  const out = dragOut?.(draggedId)

  function move(point: Point): void {
    held = point
    if (!lifted) return
    const isFarAway = point[across] < view.start - farAway || point[across] > view.end + farAway
    lifted.follow(point[axis] - grip - lifted.start + scrolled() - scrolledBefore, isFarAway)
  }
  const changes = new MutationObserver(() => {
    lifted?.putDown()
    lifted = liftItem(listItems(), draggedId, axis)
    scrolledBefore = scrolled()
    move(held)
  })
  changes.observe(lifted.element.parentElement!, { childList: true })
  return {
    axis,
    move,
    end(isDropped) {
      changes.disconnect()
      const overId = lifted?.putDown() ?? null
      // The item may have gone itself.
      if (!isDropped || !lifted) out?.cancel()
      else if (!out?.finish() && overId !== null) onSort?.(draggedId, overId)
    },
  }
}

/** In pixels: somebody who lets go of an item this far out has thought better of it. */
const farAway = 60

function measure(element: HTMLElement, axis: Axis) {
  const { left, right, top, bottom } = element.getBoundingClientRect()
  return axis === 'x' ? { start: left, end: right } : { start: top, end: bottom }
}

const middleOf = ({ start, end }: { start: number; end: number }) => (start + end) / 2
