/*
 * Runs drag and drop for the sidebar list. The sensors decide when a press becomes a drag,
 * findTargets narrows where it can land, and handleSidebarDragEnd files a session or moves a row.
 * During a drag the row key goes to the parent and a session's title is kept for the overlay; drop
 * and cancel clear both. Aiming and dropping both ask readSessionDrop, so they agree on which
 * folders accept a session.
 */
import {
  closestCenter, DndContext, DragOverlay, MouseSensor, pointerWithin, TouchSensor, useSensor, useSensors, type CollisionDetection,
  type DragEndEvent, type DragStartEvent,
} from '@dnd-kit/core'
import { useState, type ReactNode } from 'react'
import { createPortal } from 'react-dom'
import { Icon } from '../../ui/icon'
import type { SidebarRowModel } from '../model/sidebar-row'
import { readDraggedSession, readSessionDrop } from '../rows/drag-data'
import { fileSessions } from '../rows/folder-moves'
import { moveRow } from './reordering'

type ListDragProps = { model: SidebarRowModel; onDraggedKeyChange(rowKey: string | null): void; children: ReactNode }

/**
 * The mouse has to travel 8 pixels before a drag begins, so a plain click still reaches the row.
 */
const mouse = { activationConstraint: { distance: 8 } }
/**
 * A finger has to rest for 200 ms and stray no more than 6 pixels, so a quick swipe still scrolls
 * the list.
 */
const touch = { activationConstraint: { delay: 200, tolerance: 6 } }

/** The kit would read out ids, in English, and explain keys that do something else here. */
const silent = () => undefined
const accessibility = {
  announcements: { onDragStart: silent, onDragOver: silent, onDragEnd: silent, onDragCancel: silent },
  screenReaderInstructions: { draggable: '' },
}

/** A session goes into the folder under the pointer, a header to the nearest of its kind. */
const findTargets: CollisionDetection = (args) => {
  const dragged = args.active.data.current
  const isSession = readDraggedSession(dragged) !== null
  const droppableContainers = args.droppableContainers.filter(({ data: { current: target } }) => {
    return isSession ? readSessionDrop(dragged, target) !== null : target?.peerGroup === dragged?.peerGroup
  })
  // Outside all folders pointerWithin finds nothing, so a session released there stays where it
  // was. For a header, closestCenter finds the nearest peer even when the pointer is not over it.
  return (isSession ? pointerWithin : closestCenter)({ ...args, droppableContainers })
}

/** Dragging in the list: sessions into folders, projects and groups into another order. */
export function ListDragContext({ model, onDraggedKeyChange, children }: ListDragProps) {
  const sensors = useSensors(useSensor(MouseSensor, mouse), useSensor(TouchSensor, touch))
  const [sessionTitle, setSessionTitle] = useState<string | null>(null)

  const start = ({ active }: DragStartEvent) => {
    // The parent expects a bare row key: session-drag:abc is reported as abc, and an id without
    // the prefix passes unchanged.
    onDraggedKeyChange(String(active.id).replace(/^session-drag:/, ''))
    // Stays null for a header, which therefore gets no overlay.
    setSessionTitle(readDraggedSession(active.data.current)?.sessionTitle ?? null)
  }
  const stop = () => {
    onDraggedKeyChange(null)
    setSessionTitle(null)
  }
  return (
    <DndContext
      {...{ sensors, accessibility }}
      collisionDetection={findTargets}
      onDragStart={start}
      onDragCancel={stop}
      onDragEnd={(event) => {
        // The drag state is cleared before the drop is handled, so it is gone even if the handling
        // fails.
        stop()
        handleSidebarDragEnd(model, event)
      }}
    >
      {children}
      {sessionTitle !== null && createPortal(<DraggedSession title={sessionTitle} />, document.body)}
    </DndContext>
  )
}

function DraggedSession({ title }: { title: string }) {
  return (
    <DragOverlay dropAnimation={null} className="pointer-events-none">
      <div className="flex h-8 items-center gap-2 rounded-md bg-elevated px-2 opacity-85 shadow-popup">
        <Icon name="sticky-note" className="size-3.5 text-muted-foreground" />
        <bdi className="truncate">{title}</bdi>
      </div>
    </DragOverlay>
  )
}

function handleSidebarDragEnd(model: SidebarRowModel, { active, over }: DragEndEvent): void {
  if (!over) return
  const drop = readSessionDrop(active.data.current, over.data.current)
  if (drop) {
    const { folderId, scopeKey, ownerKey } = drop.folder
    // A folder is found by its id and its scope together; the id alone is not enough to match.
    const target = model.folderDropTargets.find((entry) => entry.folderId === folderId && entry.scopeKey === scopeKey)
    const authority = model.folderAuthorityByOwner.get(ownerKey)
    // When the target is disabled or the owner's authority is not complete, the drop ends without
    // a change. It must not go on to the row move below, which is meant for headers.
    if (target?.enabled && authority?.complete) fileSessions([drop.session.sessionId], target, authority.scopeKeys)
    return
  }
  // A key without an index looks up position -1, which is undefined, so an unknown dragged row
  // moves nothing. Neither does a row dropped on itself.
  const [row, target] = [active, over].map(({ id }) => model.rows[model.rowIndexByKey.get(String(id)) ?? -1])
  if (row && row !== target) moveRow(model.rows, row, target)
}
