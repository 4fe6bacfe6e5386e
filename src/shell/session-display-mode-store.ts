/*
 * Keeps the sidebar's display choices in a store that survives a reload, and links two of them to
 * the settings. A stored record goes through `migrate` if its version differs, then through
 * readDisplayFields, which `merge` lays over the initial state. The same function picks what is
 * saved, so setters never reach the storage.
 */
import { z } from 'zod'
import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import { isRecord } from '../lib/is-record'
import { registerSettingBinding } from '../runtime/settings/settings-record'
import { createSetters, type Setters } from './ui-state/ui-setters'
import { createWindowStorage } from './window-storage'

// How the sidebar arranges its lists of sessions.

/** Each field with its form and its default, which also takes the place of a stored value that has another form. */
const displayFields = z.object({
  animatedActivityIndicators: z.boolean().catch(false),
  /** "single": only the sessions of `singleProjectId` show. */
  projectDisplayMode: z.enum(['all', 'single']).catch('all'),
  singleProjectId: z.string().nullable().catch(null),
  sidebarViewMode: z.enum(['timeline', 'projects']).catch('timeline'),
  showChatsSection: z.boolean().catch(true),
  showWorkSection: z.boolean().catch(true),
  showPinnedSection: z.boolean().catch(false),
  detailedZoneRows: z.boolean().catch(false),
  showArchivedSessions: z.boolean().catch(false),
  projectSortOrder: z.enum(['manual', 'a-z', 'z-a', 'date-added', 'recent']).catch('manual'),
  worktreeSortOrder: z.enum(['manual', 'recent']).catch('manual'),
})

type DisplayFields = z.output<typeof displayFields>
export type SessionDisplayModeState = DisplayFields & Setters<DisplayFields> & { toggleArchivedSessions(): void }

/**
 * One bad or missing field falls back alone and leaves the others as they were; anything but a
 * record gives all defaults.
 */
function readDisplayFields(stored: unknown): DisplayFields {
  return displayFields.parse(isRecord(stored) ? stored : {})
}

/**
 * Version 1 always ends with "manual", version 2 only if it held "recent"; from version 3 on the
 * order stays.
 */
function migrate(stored: unknown, version: number): unknown {
  if (!isRecord(stored)) return stored
  // "recent" was the default then, and no choice of the user's.
  const isOutdated = version < 2 || (version < 3 && stored.projectSortOrder === 'recent')
  return isOutdated ? { ...stored, projectSortOrder: 'manual' } : stored
}

const storage = createWindowStorage<DisplayFields>()

export const useSessionDisplayModeStore = create<SessionDisplayModeState>()(
  persist<SessionDisplayModeState, [], [], DisplayFields>(
    (set) => ({
      ...readDisplayFields({}),
      ...createSetters(readDisplayFields({}), set),
      toggleArchivedSessions: () => set((state) => ({ showArchivedSessions: !state.showArchivedSessions })),
    }),
    {
      name: 'session-display-mode',
      version: 10,
      storage,
      partialize: readDisplayFields,
      migrate: (stored, version) => migrate(stored, version) as DisplayFields,
      // The setters come from `initial`, since the stored record has none.
      merge: (stored, initial) => ({ ...initial, ...readDisplayFields(stored) }),
      // `state` is undefined if reading the storage failed, and then nothing is marked as saved.
      onRehydrateStorage: () => (state) => state && storage.markSaved(readDisplayFields(state)),
    },
  ),
)

registerSettingBinding('animatedActivityIndicators', {
  read: () => useSessionDisplayModeStore.getState().animatedActivityIndicators,
  write: (value) => useSessionDisplayModeStore.getState().setAnimatedActivityIndicators(value),
})
// The setting has another name than the field, so the two must not be looked up by the same key.
registerSettingBinding('sidebarShowChatsSection', {
  read: () => useSessionDisplayModeStore.getState().showChatsSection,
  write: (value) => useSessionDisplayModeStore.getState().setShowChatsSection(value),
})
