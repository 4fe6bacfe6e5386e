import { create } from 'zustand'
import type { SessionFolder } from '../contract/session-folders'
import { toggleSetMember } from '../lib/collections'
import { registerRuntimeReset } from '../runtime/switch-reset'

/** Where a menu opens: at its button, or at the place of a press of the secondary button. */
export type MenuPlace = 'button' | { x: number; y: number }

export type FolderRename = { scopeKey: string; folderId: string }

/** What the user is doing in the sidebar right now. All rows share it: one menu is open, one title is edited. */
export type SidebarViewState = {
  isSearchOpen: boolean
  /** As it was submitted. */
  searchQuery: string
  searchMatchCount: number
  /** See `expansionKey`. */
  expandedParents: ReadonlySet<string>
  /** How many sessions "Show more" asked for, by list. */
  visibleCountByContainer: ReadonlyMap<string, number>
  editingId: string | null
  /** A session can have several rows: this is the one with the field. */
  editingRowKey: string | null
  /** The key of the row whose menu is open. */
  openSidebarMenuKey: string | null
  menuPlace: MenuPlace
  folderRename: FolderRename | null
  /** The project whose dialog is open. */
  editingProjectId: string | null
}

const initial: SidebarViewState = {
  isSearchOpen: false,
  searchQuery: '',
  searchMatchCount: 0,
  expandedParents: new Set(),
  visibleCountByContainer: new Map(),
  editingId: null,
  editingRowKey: null,
  openSidebarMenuKey: null,
  menuPlace: 'button',
  folderRename: null,
  editingProjectId: null,
}

export const useSidebarViewStore = create<SidebarViewState>()(() => initial)

const set = useSidebarViewStore.setState

registerRuntimeReset('caches', () => set(initial))

// ---- searching

export const openSessionSearch = () => set({ isSearchOpen: true })
export const setSessionSearchQuery = (searchQuery: string) => set({ searchQuery })
export const setSearchMatchCount = (searchMatchCount: number) => set({ searchMatchCount })
export const resetSessionSearch = () => set({ isSearchOpen: false, searchQuery: '' })

/** Empty while nothing is searched for. */
export function useNormalizedSearchQuery(): string {
  return useSidebarViewStore(({ searchQuery }) => searchQuery.trim().toLowerCase())
}

// ---- how much shows

export function toggleParent(key: string): void {
  set(({ expandedParents }) => ({ expandedParents: toggleSetMember(expandedParents, key) }))
}

/** Null: as many as at first. */
export function setVisibleCount(containerKey: string, count: number | null): void {
  const visibleCountByContainer = new Map(useSidebarViewStore.getState().visibleCountByContainer)
  if (count !== null) visibleCountByContainer.set(containerKey, count)
  else if (!visibleCountByContainer.delete(containerKey)) return
  set({ visibleCountByContainer })
}

// ---- menus and renaming

/** Null closes the row's menu. */
export function setMenuPlace(rowKey: string, menuPlace: MenuPlace | null): void {
  if (menuPlace) set({ openSidebarMenuKey: rowKey, menuPlace })
  else if (useSidebarViewStore.getState().openSidebarMenuKey === rowKey) set({ openSidebarMenuKey: null })
}

export const setEditingProjectId = (editingProjectId: string | null) => set({ editingProjectId })

export function startSessionRename(editingId: string, editingRowKey: string): void {
  set({ editingId, editingRowKey })
}

export const clearSessionRename = () => set({ editingId: null, editingRowKey: null })

export function startFolderRename(scopeKey: string, { id }: Pick<SessionFolder, 'id'>): void {
  set({ folderRename: { scopeKey, folderId: id } })
}

export const clearFolderRename = () => set({ folderRename: null })
