import { create } from 'zustand'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { registerSessionForgetting } from '../../sync/forget-session'

type Selection = {
  /** Rows are picked instead of opened. */
  enabled: boolean
  selectedIds: ReadonlySet<string>
  /** Whose folders the selection can go into; null when its sessions are of several owners, or of none. */
  scopeKey: string | null
  /** The row from which a range extends. */
  anchorRowKey: string | null
}

type SelectionActions = {
  toggleMode(): void
  disable(): void
  /** A session goes in and out together with those that worked for it. Turns the mode on. */
  toggleSelected(sessionId: string, scopeKey: string | null, descendantIds: readonly string[], rowKey: string): void
  /** Adds the rows of a range; the anchor stays. */
  addRange(ids: readonly string[], scopeKey: string | null): void
  replaceAll(ids: readonly string[], scopeKey: string | null): void
  removeMany(ids: readonly string[]): void
}

const nothing: Selection = { enabled: false, selectedIds: new Set(), scopeKey: null, anchorRowKey: null }

function withIds({ selectedIds, scopeKey }: Selection, ids: readonly string[], scope: string | null): Partial<Selection> {
  return { selectedIds: new Set([...selectedIds, ...ids]), scopeKey: selectedIds.size === 0 || scopeKey === scope ? scope : null }
}

function withoutIds({ selectedIds }: Selection, ids: readonly string[]): Partial<Selection> {
  const left = new Set(selectedIds)
  for (const id of ids) left.delete(id)
  if (left.size === selectedIds.size) return {}
  return left.size > 0 ? { selectedIds: left } : { selectedIds: left, scopeKey: null }
}

/** The sessions that are picked in the sidebar, to do something with all of them. */
export const useSidebarSelectionStore = create<Selection & SelectionActions>()((set) => ({
  ...nothing,
  toggleMode: () => set(({ enabled }) => ({ ...nothing, enabled: !enabled })),
  disable: () => set(nothing),
  toggleSelected(sessionId, scopeKey, descendantIds, anchorRowKey) {
    const ids = [sessionId, ...descendantIds]
    set((state) => ({
      ...(state.selectedIds.has(sessionId) ? withoutIds(state, ids) : withIds(state, ids, scopeKey)),
      enabled: true,
      anchorRowKey,
    }))
  },
  addRange: (ids, scopeKey) => set((state) => withIds(state, ids, scopeKey)),
  replaceAll: (ids, scopeKey) => set({ selectedIds: new Set(ids), scopeKey }),
  removeMany: (ids) => set((state) => withoutIds(state, ids)),
}))

registerSessionForgetting('sidebar-selection', ({ sessionId }) => useSidebarSelectionStore.getState().removeMany([sessionId]))
registerRuntimeReset('caches', () => useSidebarSelectionStore.getState().disable())
