import type { SettingsRecord } from '../../contract/settings'
import { onRuntimeEndpointWillChange } from '../../runtime/endpoint'
import { isSameSetting } from '../../runtime/settings/setting-bindings'
import { collectAutoSaveSettings, isApplyingServerSettings, updateDesktopSettings } from '../../runtime/settings/settings-record'
import { useSessionDisplayModeStore } from '../session-display-mode-store'
import { useUIStore, type UIState } from '../ui-store'
import { initializeAppearancePreferences } from './appearance-preferences'
import { syncDesktopSettings } from './settings-sync'

// What every window does at its start to have the settings in its stores, and to bring changes of the stores to the server.

export type SharedPreferencesOptions = {
  /** Names the window in the console, as in "[mobile-main]". */
  logLabel: string
  /** Runs once the interface store holds what this device remembers, also after a failure. */
  onAppearanceSettled?: () => void
}

export function initializeSharedPreferences({ logLabel, onAppearanceSettled }: SharedPreferencesOptions): void {
  const start = () => {
    syncDesktopSettings().catch((error: unknown) => console.error(`${logLabel} settings init failed:`, error))
    startSharedPreferencesSync()
    startSettingsAutoSave()
  }
  initializeAppearancePreferences()
    .then(start, (error: unknown) => console.error(`${logLabel} appearance init failed:`, error))
    .finally(() => onAppearanceSettled?.())
}

// ---- models and agents

const sharedLists = [
  'favoriteModels', 'hiddenModels', 'collapsedModelProviders', 'recentModels', 'favoriteAgents', 'customProviderIcons',
] as const

/** Saves the lists of models and agents, always all of them, whenever the interface changes one. */
function startSharedPreferencesSync(): () => void {
  if (typeof window === 'undefined') return () => {}
  let saved: SettingsRecord | null = null
  const stops = [
    useUIStore.subscribe((state, previous) => {
      if (sharedLists.every((key) => isSameSetting(state[key], previous[key]))) return
      const lists = pickLists(state)
      const isSaved = isApplyingServerSettings() || isSameSetting(saved, lists)
      saved = lists
      if (!isSaved) void updateDesktopSettings(lists)
    }),
    onRuntimeEndpointWillChange(() => {
      saved = null
    }),
  ]
  return () => stops.forEach((stop) => stop())
}

function pickLists(state: UIState): SettingsRecord {
  return Object.fromEntries(sharedLists.map((key) => [key, state[key]]))
}

// ---- settings that no control saves

/** Saves what changes in the stores, unless it came from the server. */
export function startSettingsAutoSave(): () => void {
  if (typeof window === 'undefined') return () => {}
  let known = collectAutoSaveSettings()
  const saveChanges = () => {
    const current = collectAutoSaveSettings()
    const changed = Object.entries(current).filter(([key, value]) => !isSameSetting(value, known[key as keyof SettingsRecord]))
    known = current
    if (changed.length > 0 && !isApplyingServerSettings()) void updateDesktopSettings(Object.fromEntries(changed))
  }
  const stops = [useUIStore.subscribe(saveChanges), useSessionDisplayModeStore.subscribe(saveChanges)]
  return () => stops.forEach((stop) => stop())
}
