import { useDraggable, useDroppable } from '@dnd-kit/core'
import type { ReactNode } from 'react'
import { mergeClassNames } from '../../ui/class-names'
import { useSharedRef } from '../../ui/shared-ref'
import { useCanReorder, type MovableKind } from './reordering'

type SortableHeaderProps = {
  rowKey: string
  kind: MovableKind
  /** Headers with the same one can change places. */
  peerGroup: string
  children: ReactNode
}

/** A header that can be dragged. The rows between headers stay where they are: the one whose place it takes is marked. */
export function SortableHeader({ rowKey: id, kind, peerGroup, children }: SortableHeaderProps) {
  const options = { id, disabled: !useCanReorder(kind), data: { peerGroup } }
  const { setNodeRef: setDragged, listeners, transform, isDragging } = useDraggable(options)
  const { setNodeRef: setTarget, isOver } = useDroppable(options)
  return (
    <div
      ref={useSharedRef(setDragged, setTarget)}
      className={mergeClassNames(
        'touch-pan-y rounded-md',
        isDragging ? 'pointer-events-none bg-elevated opacity-85 shadow-popup' : isOver && 'bg-primary/15 inset-ring inset-ring-primary',
      )}
      style={{ transform: transform ? `translateY(${transform.y}px)` : undefined }}
      {...listeners}
    >
      {children}
    </div>
  )
}
