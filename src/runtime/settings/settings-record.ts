import type { SettingsRecord } from '../../contract/settings'
import { installSettingsLifecycle } from './lifecycle'
import { loadSettingsOf } from './loading'
import { reportSaveState, type SettingsSaveReport } from './save-state'
import { queueSettingsChanges } from './saving'
import { captureSettingsContext } from './settings-context'
import type { SaveResult } from './unsaved-changes'

// The settings record of the window's server, as the rest of the application uses it.

export { getSettingsSaveState, subscribeToSettingsSaveState } from './save-state'
export { sendFailedSettings } from './saving'
export { applySettings, collectAutoSaveSettings, isApplyingServerSettings, registerSettingBinding } from './setting-bindings'
export { hasFailedSettings } from './unsaved-changes'

/** For whoever needs a value without waiting for the stores. Null: there is no record to be had. */
export async function loadSettings(): Promise<SettingsRecord | null> {
  installSettingsLifecycle()
  return loadSettingsOf(captureSettingsContext())
}

/** Saves the changed settings. Device and computed ones are left out; a failure shows in the save state, too. */
export async function updateSettings(changes: SettingsRecord): Promise<SaveResult> {
  if (typeof window === 'undefined') return { ok: false }
  installSettingsLifecycle()
  return queueSettingsChanges(changes)
}

/** Also for stores that save settings of their own. */
export function reportSettingsSaveState(report: SettingsSaveReport): void {
  installSettingsLifecycle()
  reportSaveState(report)
}
