import { useDraggable } from '@dnd-kit/core'
import { memo } from 'react'
import { countStreamMetric } from '../../lib/stream-metrics'
import type { SessionRow } from '../model/sidebar-row'
import type { SessionDragData } from './drag-data'
import { directoryOfRow } from './row-facts'
import { titleOf } from './session-actions'
import { SidebarSessionNode } from './session-node'

/** One session in the list. This much is drawn again with every drag and every folder that comes; the row inside is not. */
export const SidebarTreeItem = memo(function SidebarTreeItem({ row }: { row: SessionRow }) {
  countStreamMetric('ui.sidebar_tree_item.render')
  const { session } = row.node
  const data: SessionDragData = {
    type: 'session',
    sessionId: session.id,
    ownerKey: row.ownerKey,
    sessionDirectory: directoryOfRow(row),
    sessionTitle: titleOf(session),
    archivedBucket: row.archived,
  }
  const { setNodeRef, listeners, isDragging } = useDraggable({ id: `session-drag:${row.key}`, data, disabled: row.archived })
  return (
    // Keys move a session through its menu: on the row they open it.
    <div ref={setNodeRef} className={isDragging ? 'touch-pan-y opacity-30' : 'touch-pan-y'} {...listeners} onKeyDown={undefined}>
      <SidebarSessionNode row={row} />
    </div>
  )
})
