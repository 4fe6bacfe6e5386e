/*
 * Sorts the elements in a list by pointer or keys, and reports two ids: the moved item and the one
 * whose place it took. Both ways lift an item and shift its neighbours with inline styles, so the
 * DOM keeps its order until the owner renders a new one. Pointer drags are watched from mount to
 * unmount, while keys keep their item in `heldRef` between presses. Each lift has to end with its
 * putDown, which clears those styles.
 */
import { useEffect, useLayoutEffect, useRef, useState, type ComponentProps, type KeyboardEvent } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { mergeClassNames } from '../class-names'
import { Icon } from '../icons/icon'
import { dragHandle, watchDrags } from './drag-gesture'
import { beginSortDrag, liftItem, type DragOut, type LiftedItem, type SortableItem } from './lifted-item'

/**
 * An `onKeyDown` or `onBlur` passed here replaces the list's own, as the props are spread after
 * them.
 */
type SortableListProps = ComponentProps<'div'> & {
  ids: readonly string[]
  /** Names an item to screen readers while it moves. */
  labelOf: (id: string) => string
  onSort: (id: string, overId: string) => void
  dragOut?: (id: string) => DragOut | null
}

/**
 * A column, or a row where the screen is narrow, that can be sorted. Each item carries `data-sortable` with its id, and is taken by
 * its `SortHandle`, or anywhere when it has none. Others may come and go while one is held.
 */
export function SortableList({ ids, labelOf, onSort, dragOut, children, ...props }: SortableListProps) {
  const { t } = useI18n()
  const listRef = useRef<HTMLDivElement>(null)
  // The effect that watches drags runs once, so it reads the newest callbacks from here. A drag
  // keeps those it began with.
  const ownerRef = useRef({ onSort, dragOut })
  useEffect(() => {
    ownerRef.current = { onSort, dragOut }
  })
  /** What is held with the keys. */
  const heldRef = useRef<{ id: string; lifted: LiftedItem; steps: number } | null>(null)
  const [announcement, setAnnouncement] = useState('')
  // Compared by content, so a new array with the same ids doesn't lift the held item again.
  const idsText = JSON.stringify(ids)

  useEffect(() => {
    const list = listRef.current!
    const area = findScrollArea(list)
    // Watches what scrolls, so that a drag at its edge can scroll it. Presses beside the list
    // therefore arrive too and are turned down.
    const stop = watchDrags(area, (pressed, start) => {
      const row = list.contains(pressed) ? pressed.closest<HTMLElement>('[data-sortable]') : null
      if (!row || (row.querySelector(dragHandle) && !pressed.closest(dragHandle))) return null
      const axis = axisOf(listItems(list))
      return beginSortDrag(area, { listItems: () => listItems(list), draggedId: row.dataset.sortable!, axis, start, ...ownerRef.current })
    })
    return () => {
      stop()
      heldRef.current?.lifted.putDown()
      heldRef.current = null
    }
  }, [])

  // New ids make the measured places stale. The old shifts go first, or they would be measured as
  // well; then the item is lifted again and moved on by its `steps`. If it is gone, nothing is
  // held any more.
  useLayoutEffect(() => {
    const held = heldRef.current
    if (!held) return
    held.lifted.putDown()
    const items = listItems(listRef.current!)
    const lifted = liftItem(items, held.id, axisOf(items))
    lifted?.step(held.steps)
    heldRef.current = lifted && { ...held, lifted }
  }, [idsText])

  const tellPlace = (id: string, position: number) => {
    setAnnouncement(t('contextRail.configure.position', { label: labelOf(id), position, count: ids.length }))
  }

  function putDown(isDropped: boolean): void {
    const held = heldRef.current
    if (!held) return
    // Cleared before `onSort`, so that a blur or new ids that follow find nothing to put down.
    heldRef.current = null
    const overId = held.lifted.putDown()
    if (!isDropped) setAnnouncement(t('contextRail.configure.dragCancelled'))
    else if (overId !== null) onSort(held.id, overId)
  }

  /** Space takes and drops what has a handle. With Alt and Shift the arrows move an item at once, as they do with tabs. */
  function handleKeys(event: KeyboardEvent<HTMLElement>): void {
    const target = event.target as HTMLElement
    const id = target.closest<HTMLElement>('[data-sortable]')?.dataset.sortable
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key] as 1 | -1 | undefined
    const isHeld = heldRef.current !== null
    const isGrip = target.matches(dragHandle) && [' ', 'Enter'].includes(event.key)
    const isMove = event.altKey && event.shiftKey && step !== undefined
    // Tab passes through even while an item is held: the focus leaves, and the blur gives the move
    // up.
    if (id === undefined || (!isHeld && !isGrip && !isMove) || event.key === 'Tab') return
    event.preventDefault()
    event.stopPropagation()
    // A key kept down would take and drop the item in turn.
    if (event.repeat && isGrip) return
    if (isHeld && (isGrip || event.key === 'Escape')) return putDown(isGrip)
    const items = listItems(listRef.current!)
    const lifted = heldRef.current?.lifted ?? liftItem(items, id, axisOf(items))
    if (!lifted) return
    const position = step ? lifted.step(step) : ids.indexOf(id) + 1
    // Counted from the item's place in `ids`: the second item moved to position 4 has 4 - 1 - 1 =
    // 2 steps.
    heldRef.current = { id, lifted, steps: position - 1 - ids.indexOf(id) }
    if (isGrip || step) tellPlace(id, position)
    // Without a hold, one press lifts, moves and drops. At the end of the list the place stays the
    // same, and `onSort` isn't called.
    if (!isHeld && isMove) putDown(true)
  }

  return (
    <>
      <div ref={listRef} onKeyDown={handleKeys} onBlur={() => putDown(false)} {...props}>
        {children}
      </div>
      <span role="status" className="sr-only">
        {announcement}
      </span>
    </>
  )
}

/** Takes hold of the item that it lies in. */
export function SortHandle({ label, className }: { label: string; className?: string }) {
  const { t } = useI18n()
  return (
    <button
      type="button"
      aria-label={label}
      aria-description={t('contextRail.configure.dragInstructions')}
      data-sort-handle
      className={mergeClassNames(
        'grid size-6 pointer-coarse:size-touch shrink-0 cursor-grab touch-none place-items-center rounded-md text-muted-foreground',
        'hover:bg-hover hover:text-foreground active:cursor-grabbing active:bg-active',
        className,
      )}
    >
      <Icon name="draggable" className="size-3.5" />
    </button>
  )
}

function listItems(list: HTMLElement): SortableItem[] {
  return [...list.querySelectorAll<HTMLElement>('[data-sortable]')].map((element) => ({ id: element.dataset.sortable!, element }))
}

/**
 * Two items at the same height make a row. With fewer than two it counts as a column.
 */
function axisOf([first, second]: SortableItem[]): 'x' | 'y' {
  return first && second && first.element.offsetTop === second.element.offsetTop ? 'x' : 'y'
}

/** The list itself, or what scrolls around it. */
function findScrollArea(list: HTMLElement): HTMLElement {
  for (let element: HTMLElement | null = list; element; element = element.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(element).overflowY)) return element
  }
  return list
}
