import { isRecord } from '../../lib/is-record'
import { parseJson } from '../../lib/parse-json'
import { getRuntimeKey } from '../../runtime/endpoint'

// What is dragged from a file tree may be dropped into any message: for another folder, or in a window that works with another server.

export const draggedPathType = 'application/x-morvalen-file-path'

export function noteDraggedFile(transfer: DataTransfer, path: string): void {
  transfer.setData(draggedPathType, JSON.stringify({ path, runtimeKey: getRuntimeKey() }))
}

/** Null: it comes from no tree. */
export function readDraggedFile(transfer: DataTransfer): { path: string; runtimeKey: unknown } | null {
  const dragged = parseJson(transfer.getData(draggedPathType))
  return isRecord(dragged) && typeof dragged.path === 'string' ? { path: dragged.path, runtimeKey: dragged.runtimeKey } : null
}
