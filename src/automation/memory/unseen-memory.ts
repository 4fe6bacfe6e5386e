/*
 * Tells which memories came or changed after a list was last left, and counts them for one scope
 * and project.
 */
import type { MemoryEntry, MemoryScope } from '../../contract/agent-memory'
import { useUIStore } from '../../shell/ui-store'

export const viewKey = (scope: MemoryScope, projectId: string | null) => (scope === 'global' ? scope : `${scope}:${projectId}`)

export type Novelty = 'new' | 'changed' | null

/** What has come since the user last left the list. */
export function noveltyOf({ createdAt, updatedAt }: MemoryEntry, viewedAt: number): Novelty {
  // Asked first, so an entry both made and changed since is new: viewed at 100, created at 120,
  // updated at 150 gives 'new'.
  if (createdAt > viewedAt) return 'new'
  return updatedAt > viewedAt ? 'changed' : null
}

export function useUnseenMemory(scope: MemoryScope, projectId: string | null, entries: readonly MemoryEntry[]): number {
  const viewedAt = useUIStore((state) => state.agentMemoryViewedAt[viewKey(scope, projectId)]) ?? 0
  return entries.filter((entry) => noveltyOf(entry, viewedAt) !== null).length
}
