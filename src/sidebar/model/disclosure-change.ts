import { findChangedStretch } from './changed-stretch'
import type { SidebarRow } from './sidebar-row'

export type DisclosureChange = {
  opened: boolean
  previousHeaderIndex: number
  nextHeaderIndex: number
  /** The rows that came or went, in the list that has them. */
  blockStart: number
  blockEnd: number
}

/** Undefined for rows that can't be opened. */
export function isRowOpen(row: SidebarRow): boolean | undefined {
  if (row.kind === 'session') return row.node.children.length > 0 ? row.expanded : undefined
  return 'collapsed' in row ? !row.collapsed : undefined
}

/** The one row that was opened or closed between two lists. Null when there is none, or more than one. */
export function findDisclosureChange(previous: readonly SidebarRow[], next: readonly SidebarRow[]): DisclosureChange | null {
  if (previous === next) return null
  const { start, removed, added } = findChangedStretch(previous, next)
  const before = new Map<string, number>()
  removed.forEach((row, index) => isRowOpen(row) !== undefined && before.set(row.key, start + index))
  const changes: Pick<DisclosureChange, 'opened' | 'previousHeaderIndex' | 'nextHeaderIndex'>[] = []
  added.forEach((row, index) => {
    const opened = isRowOpen(row)
    const previousHeaderIndex = opened === undefined ? undefined : before.get(row.key)
    if (opened === undefined || previousHeaderIndex === undefined || isRowOpen(previous[previousHeaderIndex]!) === opened) return
    changes.push({ opened, previousHeaderIndex, nextHeaderIndex: start + index })
  })
  const [change] = changes
  if (!change || changes.length > 1) return null

  const { opened, previousHeaderIndex, nextHeaderIndex } = change
  const rows = opened ? next : previous
  const follower = opened ? previous[previousHeaderIndex + 1] : next[nextHeaderIndex + 1]
  const blockStart = (opened ? nextHeaderIndex : previousHeaderIndex) + 1
  const blockEnd = follower ? rows.findIndex(({ key }) => key === follower.key) : rows.length
  return blockEnd > blockStart ? { ...change, blockStart, blockEnd } : null
}
