import {
  closestCenter,
  DndContext,
  DragOverlay,
  PointerSensor,
  TouchSensor,
  useSensor,
  useSensors,
  type ClientRect,
  type DragEndEvent,
  type PointerSensorOptions,
} from '@dnd-kit/core'
import { restrictToHorizontalAxis } from '@dnd-kit/modifiers'
import { horizontalListSortingStrategy, SortableContext, useSortable, type SortingStrategy } from '@dnd-kit/sortable'
import { CSS } from '@dnd-kit/utilities'
import { useEffect, useRef, type PointerEvent, type ReactNode, type RefObject } from 'react'
import type { TextDirection } from '../i18n/locales'
import { mergeClassNames } from './class-names'

type Point = { x: number; y: number }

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

type TabDragAreaProps = {
  ids: string[]
  direction: TextDirection
  listRef: RefObject<HTMLElement | null>
  handlersRef: RefObject<TabDragHandlers>
  children: ReactNode
}

/** Lets the tabs in it be sorted with mouse, pen and finger. */
export function TabDragArea({ ids, direction, listRef, handlersRef, children }: TabDragAreaProps) {
  const controllerRef = useRef<TabDragOutController | null>(null)
  const sensors = useSensors(
    useSensor(MouseAndPenSensor, { activationConstraint: { distance: 8 } }),
    useSensor(TouchSensor, { activationConstraint: { delay: 200, tolerance: 6 } }),
  )
  const giveUp = () => {
    controllerRef.current?.cancel()
    controllerRef.current = null
  }
  useEffect(() => giveUp, [])

  const start = (id: string) => {
    giveUp()
    const rectangle = listRef.current?.getBoundingClientRect()
    if (rectangle) controllerRef.current = handlersRef.current.onTabDragOut?.(id, (point) => isOutside(rectangle, point)) ?? null
  }
  const end = ({ active, over }: DragEndEvent) => {
    // A finger that rested even longer got the tab's menu, and wanted that.
    if (document.documentElement.classList.contains('mv-menu-open')) return giveUp()
    const controller = controllerRef.current
    controllerRef.current = null
    if (controller?.finish() || !over || over.id === active.id) return
    handlersRef.current.onReorder?.(String(active.id), String(over.id))
  }

  return (
    <DndContext
      sensors={sensors}
      collisionDetection={closestCenter}
      modifiers={[restrictToHorizontalAxis]}
      autoScroll={{ threshold: { x: 0.1, y: 0 } }}
      accessibility={{ announcements: silence }}
      onDragStart={({ active }) => start(String(active.id))}
      onDragEnd={end}
      onDragCancel={giveUp}
    >
      <SortableContext items={ids} strategy={direction === 'rtl' ? rightToLeftSortingStrategy : horizontalListSortingStrategy}>
        {children}
      </SortableContext>
      <DragOverlay dropAnimation={null} />
    </DndContext>
  )
}

/** Who can't see a tab being dragged moves it with the keyboard, and the strip says where it went. */
const nothing = () => undefined
const silence = { onDragStart: nothing, onDragOver: nothing, onDragEnd: nothing, onDragCancel: nothing }

/** A finger first scrolls the strip; it has a sensor of its own that waits. */
class MouseAndPenSensor extends PointerSensor {
  static override activators = PointerSensor.activators.map(({ eventName, handler }) => ({
    eventName,
    handler: (event: PointerEvent, options: PointerSensorOptions) => event.pointerType !== 'touch' && handler(event, options),
  }))
}

const outsideMargin = 24

function isOutside({ left, right, top, bottom }: DOMRect, { x, y }: Point): boolean {
  return x < left || x > right || y < top - outsideMargin || y > bottom + outsideMargin
}

/** The strategy for lists that run to the right, seen in a mirror. */
const rightToLeftSortingStrategy: SortingStrategy = ({ rects, activeNodeRect, ...args }) => {
  const move = horizontalListSortingStrategy({ ...args, rects: rects.map(mirror), activeNodeRect: activeNodeRect && mirror(activeNodeRect) })
  return move && { ...move, x: -move.x }
}

function mirror(rect: ClientRect): ClientRect {
  return rect && { ...rect, left: -rect.right, right: -rect.left }
}

type SortableTabProps = { id: string; className?: string; children: ReactNode }

/** The element around a tab that can be dragged. */
export function SortableTab({ id, className, children }: SortableTabProps) {
  const { setNodeRef, listeners, transform, transition, isDragging, isSorting } = useSortable({ id })
  return (
    <div
      ref={setNodeRef}
      data-sortable-tab-id={id}
      data-sorting={isSorting || undefined}
      className={mergeClassNames(className, isDragging && 'z-10 opacity-50')}
      style={{ transform: CSS.Translate.toString(transform), transition }}
      {...listeners}
    >
      {children}
    </div>
  )
}
