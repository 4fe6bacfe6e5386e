import { useEffect, useEffectEvent, useState } from 'react'
import { watchDrags, type Drag, type Point } from '../../../ui/sorting/drag-gesture'
import type { SidebarRow, SidebarRowModel } from '../../model/sidebar-row'
import { fileSessions } from '../../rows/moving/folder-moves'
import { listPeers, moveRow } from './reordering'
import { copyRowFrame, findRowFrame, rowKeyOf } from './row-frames'

/** Keys of rows. `targetKey`: where the dragged one would go now. */
type DragState = { draggedKey: string | null; targetKey: string | null }

const atRest: DragState = { draggedKey: null, targetKey: null }

/** Dragging in the list: sessions into folders, projects and groups into another order. */
export function useListDrag(model: SidebarRowModel, scrollElement: HTMLElement | null): DragState {
  const [state, setState] = useState(atRest)
  // The list goes on changing during a drag.
  const readModel = useEffectEvent(() => model)
  useEffect(() => {
    if (!scrollElement) return undefined
    const begin = (pressed: Element, start: Point): Drag | null => {
      const draggedKey = rowKeyOf(pressed)
      const frame = findRowFrame(scrollElement, draggedKey)
      if (!frame || listTargetKeys(readModel(), draggedKey).length === 0) return null
      const copy = liftCopy(frame, start)
      let targetKey: string | null = null
      setState({ draggedKey, targetKey })
      return {
        axis: 'y',
        move(point) {
          copy.style.transform = `translateY(${point.y - start.y}px)`
          const found = findTargetKey(readModel(), draggedKey, scrollElement, point)
          if (found !== targetKey) setState({ draggedKey, targetKey: (targetKey = found) })
        },
        end(isDropped) {
          copy.remove()
          setState(atRest)
          if (isDropped) drop(readModel(), draggedKey, targetKey)
        },
      }
    }
    return watchDrags(scrollElement, begin)
  }, [scrollElement])
  return state
}

const findRow = ({ rows, rowIndexByKey }: SidebarRowModel, key: string | null): SidebarRow | undefined => {
  return rows[rowIndexByKey.get(key ?? '') ?? -1]
}

/** A session goes into the folders of its own group, a header to the place of another one of its kind. */
function listTargetKeys(model: SidebarRowModel, draggedKey: string | null): string[] {
  const row = findRow(model, draggedKey)
  if (!row) return []
  if (row.kind !== 'session') return listPeers(model.rows, row).map(({ key }) => key)
  if (row.archived) return []
  return model.folderDropTargets.flatMap(({ enabled, ownerKey, scopeKey, rowKey }) => {
    return enabled && ownerKey === row.ownerKey && scopeKey === row.groupDirectory ? rowKey : []
  })
}

/** The folder under the pointer, or the header that is nearest to it. */
function findTargetKey(model: SidebarRowModel, draggedKey: string | null, scrollElement: HTMLElement, { x, y }: Point): string | null {
  const targets = listTargetKeys(model, draggedKey).flatMap((key) => {
    const box = findRowFrame(scrollElement, key)?.getBoundingClientRect()
    return box ? { key, box, distance: Math.abs(box.top + box.height / 2 - y) } : []
  })
  const [nearest] = targets.sort((one, other) => one.distance - other.distance)
  if (!nearest || nearest.key === draggedKey) return null
  const { left, right, height } = nearest.box
  const isUnderPointer = x >= left && x <= right && nearest.distance <= height / 2
  return isUnderPointer || findRow(model, draggedKey)?.kind !== 'session' ? nearest.key : null
}

function drop(model: SidebarRowModel, draggedKey: string | null, targetKey: string | null): void {
  const [row, target] = [findRow(model, draggedKey), findRow(model, targetKey)]
  if (!row || !target || !listTargetKeys(model, draggedKey).includes(target.key)) return
  if (row.kind !== 'session' || target.kind !== 'folder-header') return moveRow(model.rows, row, target)
  const { scopeKeys = [] } = model.folderAuthorityByOwner.get(target.ownerKey ?? '') ?? {}
  fileSessions([row.node.session.id], { scopeKey: target.scopeKey, folderId: target.folder.id }, scopeKeys)
}

/** Follows the pointer, while the row itself stays where it is. It hangs below the pointer, so that the target can be read. */
function liftCopy(frame: HTMLElement, start: Point): HTMLElement {
  const { left, width } = frame.getBoundingClientRect()
  const copy = copyRowFrame(frame)
  copy.querySelector('.mv-row-actions')?.remove()
  copy.className = 'pointer-events-none fixed z-70 rounded-md bg-elevated shadow-popup'
  copy.style.cssText = `top: ${start.y + 14}px; left: ${left}px; width: ${width}px`
  document.body.append(copy)
  return copy
}
