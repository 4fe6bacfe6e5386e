import type { SettingsRecord } from '../../contract/settings'
import { deviceSeedStorageKey, isDeviceSeeded } from '../../runtime/settings/device-seed'
import { installSettingsLifecycle } from '../../runtime/settings/lifecycle'
import { loadSettingsOf } from '../../runtime/settings/loading'
import { settingsJournal, type JournalOperation } from '../../runtime/settings/mutation-journal'
import { announceSettings, applySettings, withoutDeviceSettings } from '../../runtime/settings/setting-bindings'
import { captureSettingsContext, isCurrentSettingsContext, type SettingsSyncContext } from '../../runtime/settings/settings-context'
import { pendingChanges } from '../../runtime/settings/unsaved-changes'
import { getLocalStorage } from '../../runtime/storage'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { useSessionDisplayModeStore } from '../session-display-mode-store'
import { initialSettingsOfServer } from '../ui-state/ui-settings'
import { useUIStore } from '../ui-store'
import { whenHydrated } from './hydration'
import { persistToLocalStorage } from './settings-mirror'

export type SettingsSyncOptions = {
  /** The page's first synchronisation: choices such as the active project are taken over, too. */
  bootstrap?: boolean
  adoptTheme?: boolean
}

/** Brings the server's settings into the interface. A window that moves on to another server meanwhile drops them. */
export async function syncSettings({ bootstrap = true, adoptTheme = bootstrap }: SettingsSyncOptions = {}): Promise<void> {
  if (typeof window === 'undefined') return
  installSettingsLifecycle()
  const context = captureSettingsContext()
  const operation = settingsJournal.begin()
  try {
    const loaded = await loadSettingsOf(context)
    await Promise.all([whenHydrated(useUIStore), whenHydrated(useSessionDisplayModeStore)])
    if (!isCurrentSettingsContext(context)) return
    if (loaded) apply(addNewerChanges(loaded, operation, context), { bootstrap, adoptTheme }, context)
    else reportFailedSync()
  } catch (error) {
    if (isCurrentSettingsContext(context)) reportFailedSync()
    console.warn('Failed to synchronise settings:', error)
  } finally {
    settingsJournal.finish(operation)
  }
}

function reportFailedSync(): void {
  window.dispatchEvent(new CustomEvent('morvalen:settings-sync-failed'))
}

/** What the user changed while the answer was on its way. */
function addNewerChanges(record: SettingsRecord, operation: JournalOperation, context: SettingsSyncContext): SettingsRecord {
  return { ...settingsJournal.reconcile(record, operation), ...pendingChanges(context) }
}

function apply(loaded: SettingsRecord, options: Required<SettingsSyncOptions>, { runtimeKey }: SettingsSyncContext): void {
  const record = seedDeviceSettings(loaded, runtimeKey)
  attempt('persistToLocalStorage', () => persistToLocalStorage(record))
  attempt('applySettings', () => applySettings({ ...initialSettingsOfServer, ...record }))
  announceSettings({ settings: record, ...options })
}

// The new server's own come only with its answer.
registerRuntimeReset('first', ({ runtimeKey, previousRuntimeKey }) => {
  if (runtimeKey !== previousRuntimeKey) applySettings(initialSettingsOfServer)
})

/** One step that fails must not keep the others from the settings. */
function attempt(name: string, step: () => void): void {
  try {
    step()
  } catch (error) {
    console.warn(`${name} failed:`, error)
  }
}

/** This device takes sizes, notices and the like from a server once; afterwards it keeps its own. */
function seedDeviceSettings(record: SettingsRecord, runtimeKey: string): SettingsRecord {
  if (isDeviceSeeded(runtimeKey)) return withoutDeviceSettings(record)
  getLocalStorage().setItem(deviceSeedStorageKey(runtimeKey), String(Date.now()))
  return record
}
