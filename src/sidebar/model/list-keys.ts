import { isRowOpen } from './disclosure-change'
import type { SidebarRow } from './sidebar-row'

/** "inward" and "outward" are the arrows along and against the line of text. */
export type ListKey = 'ArrowUp' | 'ArrowDown' | 'PageUp' | 'PageDown' | 'Home' | 'End' | 'inward' | 'outward'

export type ListStep = { type: 'focus' | 'toggle'; index: number }

const pageLength = 10

/** Rows that only tell something are passed over. */
function takesFocus(row: SidebarRow): boolean {
  return row.kind === 'status' ? row.status.state !== 'loading' : row.kind !== 'empty'
}

/** Rows of a lower level hold those of a higher one that follow them. */
function levelOf(row: SidebarRow): number {
  if (row.kind === 'activity-header' || row.kind === 'project-header') return -1
  return row.kind === 'group-header' ? 0 : row.depth
}

function canToggle(row: SidebarRow): boolean {
  return isRowOpen(row) !== undefined && !('forceExpanded' in row && row.forceExpanded) && !('empty' in row && row.empty)
}

/** What a key does in the row at `index`, as in any tree. */
export function findListStep(rows: readonly SidebarRow[], index: number, key: ListKey): ListStep | null {
  const row = rows[index]
  if (!row) return null
  const stops = rows.flatMap((candidate, place) => (takesFocus(candidate) || place === index ? place : []))
  const focus = (target: number | undefined) => (target === undefined || target < 0 ? null : { type: 'focus' as const, index: target })
  const moveBy = (count: number) => focus(stops[Math.max(0, Math.min(stops.length - 1, stops.indexOf(index) + count))])

  if (key === 'inward' || key === 'outward') {
    if (canToggle(row) && isRowOpen(row) === (key === 'outward')) return { type: 'toggle', index }
    if (key === 'inward') return isRowOpen(row) ? moveBy(1) : null
    return focus(rows.findLastIndex((above, place) => place < index && levelOf(above) < levelOf(row)))
  }
  return moveBy({ ArrowUp: -1, ArrowDown: 1, PageUp: -pageLength, PageDown: pageLength, Home: -Infinity, End: Infinity }[key])
}
