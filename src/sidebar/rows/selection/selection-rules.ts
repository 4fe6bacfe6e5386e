import { useSidebarSelectionStore } from '../../../sessions/lists/sidebar-selection-store'
import type { SelectionEntry } from '../../model/sidebar-row'

/** The rows of sessions in their order, and the ids that their `descendantRange`s point into. */
export type SelectionSource = { entries: readonly SelectionEntry[]; descendantIds: readonly string[] }

function descendantsOf({ descendantRange }: SelectionEntry, pool: readonly string[]): string[] {
  return descendantRange ? pool.slice(...descendantRange) : []
}

function collect(entries: readonly SelectionEntry[], pool: readonly string[]): [ids: string[], scopeKey: string | null] {
  const scopeKeys = new Set(entries.map(({ scopeKey }) => scopeKey))
  return [entries.flatMap((entry) => [entry.id, ...descendantsOf(entry, pool)]), scopeKeys.size === 1 ? [...scopeKeys][0]! : null]
}

/** A press on a row in selection mode. A range takes no archived rows along with active ones, nor the other way round. */
export function pickRow({ entries, descendantIds }: SelectionSource, rowKey: string, isRange: boolean): void {
  const { anchorRowKey, toggleSelected, addRange } = useSidebarSelectionStore.getState()
  const index = entries.findIndex((entry) => entry.rowKey === rowKey)
  const anchor = isRange ? entries.findIndex((entry) => entry.rowKey === anchorRowKey) : -1
  const picked = entries[index]
  if (!picked) return
  if (anchor < 0) return toggleSelected(picked.id, picked.scopeKey, descendantsOf(picked, descendantIds), rowKey)
  const range = entries.slice(Math.min(anchor, index), Math.max(anchor, index) + 1)
  addRange(
    ...collect(
      range.filter(({ archived }) => archived === picked.archived),
      descendantIds,
    ),
  )
}

/** What is no longer in the list is no longer selected: nobody would see what is done to it. Sub-sessions stay with their session. */
export function dropUnlisted({ entries, descendantIds }: SelectionSource): void {
  const { selectedIds, removeMany } = useSidebarSelectionStore.getState()
  if (selectedIds.size === 0) return
  const listed = new Set(
    entries.filter(({ id }) => selectedIds.has(id)).flatMap((entry) => [entry.id, ...descendantsOf(entry, descendantIds)]),
  )
  removeMany([...selectedIds].filter((id) => !listed.has(id)))
}

/** All rows of the selection's project, or all there are. Answers whether there were any. */
export function pickAllRows({ entries, descendantIds }: SelectionSource): boolean {
  const { scopeKey, selectedIds, replaceAll } = useSidebarSelectionStore.getState()
  const isArchived = entries.find(({ id }) => selectedIds.has(id))?.archived ?? false
  const all = entries.filter((entry) => entry.archived === isArchived && (scopeKey === null || entry.scopeKey === scopeKey))
  if (all.length > 0) replaceAll(...collect(all, descendantIds))
  return all.length > 0
}
