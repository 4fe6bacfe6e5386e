import type { SettingsRecord } from '../../contract/settings'
import { isSameSetting } from '../../runtime/settings/setting-bindings'
import { collectAutoSaveSettings, isApplyingServerSettings, updateSettings } from '../../runtime/settings/settings-record'
import { useSessionDisplayModeStore } from '../session-display-mode-store'
import { useUIStore } from '../ui-store'
import { initializeAppearancePreferences } from './appearance-preferences'
import { syncSettings } from './settings-sync'

// What every window does at its start to have the settings in its stores, and to bring changes of the stores to the server.

export type SharedPreferencesOptions = {
  /** Names the window in the console, as in "[mobile-main]". */
  logLabel: string
  /** Runs once the interface store holds what this device remembers, also after a failure. */
  onAppearanceSettled?: () => void
}

export function initializeSharedPreferences({ logLabel, onAppearanceSettled }: SharedPreferencesOptions): void {
  const start = () => {
    syncSettings().catch((error: unknown) => console.error(`${logLabel} settings init failed:`, error))
    startSettingsAutoSave()
  }
  initializeAppearancePreferences()
    .then(start, (error: unknown) => console.error(`${logLabel} appearance init failed:`, error))
    .finally(() => onAppearanceSettled?.())
}

/** Saves what changes in the stores, unless it came from the server. */
export function startSettingsAutoSave(): () => void {
  if (typeof window === 'undefined') return () => {}
  let known = collectAutoSaveSettings()
  const saveChanges = () => {
    const current = collectAutoSaveSettings()
    const changed = Object.entries(current).filter(([key, value]) => !isSameSetting(value, known[key as keyof SettingsRecord]))
    known = current
    if (changed.length > 0 && !isApplyingServerSettings()) void updateSettings(Object.fromEntries(changed))
  }
  const stops = [useUIStore.subscribe(saveChanges), useSessionDisplayModeStore.subscribe(saveChanges)]
  return () => stops.forEach((stop) => stop())
}
