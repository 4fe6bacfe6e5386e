import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import { registerSettingBinding } from '../runtime/settings/settings-record'
import { registerRuntimeReset } from '../runtime/switch-reset'
import type { ContextPanels } from './context-panel/context-panel'
import { zoneOfSurface, type ContextSurfaceMode, type ContextSurfaceZones } from './context-panel/context-surfaces'
import { joinPanels } from './context-panel/join-panels'
import { createChoicesState, type ChoicesState } from './ui-state/ui-choices'
import { createContextPanelSlice, isUnsavedIn, type ContextPanelSlice } from './ui-state/ui-context-panel'
import { createMainSurfacesState, type MainSurfacesState } from './ui-state/ui-main-surfaces'
import { setterName } from './ui-state/ui-setters'
import { uiSettingKeys, type UISettingKey } from './ui-state/ui-settings'
import { migrateUIState, pickStoredUIState, readStoredUIState, uiStateVersion, type StoredUIState } from './ui-state/ui-stored-state'
import { createWindowState, type WindowState } from './ui-state/ui-window'
import { createWorkStatusState, type WorkStatusState } from './ui-state/ui-work-status'
import { createWindowStorage, joinEntries } from './window-storage'

// The state of the window's interface, in five topics with a file each:
//   ui-window         layout, dialogs, requests from one part of the interface to another
//   ui-main-surfaces  pages that take the place of the chat
//   ui-context-panel  what is docked beside the chat, by folder
//   ui-work-status    the panel that tells about the session's work
//   ui-choices        what the user chose; settings have the names and defaults of src/contract/settings.ts
// Every field has a setter named after it (ui-setters). What outlives the page stands in ui-stored-state.

export type UIState = WindowState & MainSurfacesState & ContextPanelSlice & WorkStatusState & ChoicesState

const storage = createWindowStorage<StoredUIState>({
  contextPanelByDirectory: (stored, known, own) => joinPanels(stored, (known ?? {}) as ContextPanels, own as ContextPanels, isUnsavedIn),
  contextSurfaceZones: joinEntries,
  workStatusExpandedSections: joinEntries,
  agentMemoryViewedAt: joinEntries,
  diffFileLayouts: joinEntries,
  customProviderIcons: joinEntries,
  shortcutOverrides: joinEntries,
})

export const useUIStore = create<UIState>()(
  persist<UIState, [], [], StoredUIState>(
    (set, get) => ({
      ...createWindowState(set),
      ...createMainSurfacesState(set),
      ...createContextPanelSlice(set, get),
      ...createWorkStatusState(set),
      ...createChoicesState(set, get),
    }),
    {
      name: 'ui-store',
      version: uiStateVersion,
      storage,
      partialize: pickStoredUIState,
      migrate: (stored, version) => migrateUIState(stored, version) as StoredUIState,
      merge: (stored, initial) => ({ ...initial, ...readStoredUIState(stored) }),
      onRehydrateStorage: () => (state) => state && storage.markSaved(pickStoredUIState(state)),
    },
  ),
)

/**
 * Docks surfaces where another window has docked them. That window saved it, and its panels with it. What may not move now follows when
 * the page is loaded again.
 */
export function adoptSurfaceZones(zones: ContextSurfaceZones, mayMove: (mode: ContextSurfaceMode) => boolean): void {
  const { contextSurfaceZones, moveContextSurfaceToZone } = useUIStore.getState()
  storage.flush()
  for (const mode of Object.keys({ ...contextSurfaceZones, ...zones }) as ContextSurfaceMode[]) {
    if (mayMove(mode)) moveContextSurfaceToZone(mode, zoneOfSurface(zones, mode))
  }
  const { contextSurfaceZones: adopted, contextPanelByDirectory } = useUIStore.getState()
  storage.markSaved({ contextSurfaceZones: adopted, contextPanelByDirectory })
}

for (const key of uiSettingKeys) enterSetting(key)

/** Values of the server come in through the same setters as those of the user. */
function enterSetting(key: UISettingKey): void {
  const setter = setterName(key) as keyof UIState
  registerSettingBinding(key, {
    read: () => useUIStore.getState()[key],
    write: (value) => (useUIStore.getState()[setter] as (value: unknown) => void)(value),
  })
}

// Panels and choices stay when the window moves to another server; an extension belongs to the one it left.
registerRuntimeReset('restored', () => useUIStore.getState().setOpenGuestPage(null))
