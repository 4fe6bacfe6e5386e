/*
 * Decides whether a header may change places, and carries out the move. The peers of a row are the
 * one gate: the list is empty unless the order is manual and the sidebar at rest, and a move to a
 * row outside it does nothing. A step by key picks the neighbour among the peers and then takes
 * the same path as any other move.
 */
import { areProjectsOfEditor } from '../../../sessions/projects/projects-store'
import { moveItem } from '../../../shell/move-item'
import { useSessionDisplayModeStore, type SessionDisplayModeState } from '../../../shell/session-display-mode-store'
import type { SidebarRow } from '../../model/sidebar-row'
import { setGroupOrder } from '../../project-view-store'
import { moveProject, selectProjectSortOrder, selectViewMode } from '../../sidebar-projects'
import { useSidebarViewStore, type SidebarViewState } from '../../../shell/sidebar-view-store'

// Projects, and the groups of a project, change places by dragging and by keys.

export type MovableKind = 'project-header' | 'group-header'

function isOrderManual(kind: MovableKind, display: SessionDisplayModeState): boolean {
  if (kind === 'group-header') return display.worktreeSortOrder === 'manual'
  const isSingle = display.projectDisplayMode === 'single' && selectViewMode(display) === 'projects'
  return selectProjectSortOrder(display) === 'manual' && !isSingle && !areProjectsOfEditor
}

/**
 * A query of nothing but spaces does not count as a search.
 */
const isAtRest = ({ searchQuery, editingId }: SidebarViewState) => searchQuery.trim() === '' && editingId === null

/**
 * Subscribes to both stores, so the answer follows either. listPeers asks the same of their state
 * at the moment of the move.
 */
export function useCanReorder(kind: MovableKind): boolean {
  const isManual = useSessionDisplayModeStore((display) => isOrderManual(kind, display))
  return useSidebarViewStore((view) => isManual && isAtRest(view))
}

/** The rows among which this one can move, with itself. */
export function listPeers(rows: readonly SidebarRow[], row: SidebarRow): SidebarRow[] {
  if (row.kind !== 'project-header' && row.kind !== 'group-header') return []
  if (!isOrderManual(row.kind, useSessionDisplayModeStore.getState()) || !isAtRest(useSidebarViewStore.getState())) return []
  return rows.filter((other) => {
    return row.kind === 'project-header' ? other.kind === row.kind : other.kind === row.kind && other.projectId === row.projectId
  })
}

/** Puts a header, with all that is below it, in the place of one of its peers. */
export function moveRow(rows: readonly SidebarRow[], row: SidebarRow, target: SidebarRow | undefined): void {
  const peers = listPeers(rows, row)
  // Compares by identity, so row and target must be the very objects in rows, not copies with the
  // same key.
  if (!target || !peers.includes(target)) return
  if (row.kind === 'project-header' && target.kind === row.kind) moveProject(row.section.project.id, target.section.project.id)
  if (row.kind !== 'group-header' || !row.projectId) return
  const moved = moveItem(peers, peers.indexOf(row), peers.indexOf(target))
  setGroupOrder(
    row.projectId,
    moved.flatMap((peer) => (peer.kind === 'group-header' ? peer.group.id : [])),
  )
}

export function stepRow(rows: readonly SidebarRow[], row: SidebarRow, step: 1 | -1): void {
  const peers = listPeers(rows, row)
  // At either end nothing wraps around: with three peers, stepping on from index 2 reads index 3,
  // which is undefined, and moveRow returns.
  moveRow(rows, row, peers[peers.indexOf(row) + step])
}
