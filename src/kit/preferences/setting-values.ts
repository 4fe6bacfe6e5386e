import { useCallback, useEffect, useSyncExternalStore } from 'react'
import { create } from 'zustand'
import { useConfigStore } from '../../config/config-store'
import { settingKeys, settings, type SettingKey, type SettingsRecord, type SettingValue } from '../../contract/settings'
import { isBoundSetting, readBoundSetting, type SettingsSyncedNotice, writeBoundSetting } from '../../runtime/settings/setting-bindings'
import { hasFailedSettings, loadSettings, subscribeToSettingsSaveState, updateSettings } from '../../runtime/settings/settings-record'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { usePromptHistoryStore } from '../../sessions/drafts/prompt-history-store'
import { useMessageQueueStore } from '../../sessions/queue/message-queue-store'
import { useSessionDisplayModeStore } from '../../shell/session-display-mode-store'
import { useUIStore } from '../../shell/ui-store'

/** The server's record, for settings that no store holds. Empty until it is known. */
const useRecordStore = create<SettingsRecord>()(() => ({}))

const initialRecord: SettingsRecord = Object.fromEntries(settingKeys.map((key) => [key, settings[key].initial]))
const adoptRecord = (record: SettingsRecord) => useRecordStore.setState({ ...initialRecord, ...record })

// Other windows change the record, too.
if (typeof window !== 'undefined') {
  window.addEventListener('morvalen:settings-synced', (event) => adoptRecord((event as CustomEvent<SettingsSyncedNotice>).detail.settings))
}

registerRuntimeReset('first', ({ runtimeKey, previousRuntimeKey }) => {
  if (runtimeKey !== previousRuntimeKey) useRecordStore.setState({}, true)
})

/** The stores that show what this screen changes. */
const stores = [useUIStore, useSessionDisplayModeStore, useMessageQueueStore, usePromptHistoryStore, useConfigStore, useRecordStore]

function subscribe(listener: () => void): () => void {
  const stops = stores.map((store) => store.subscribe(listener))
  return () => stops.forEach((stop) => stop())
}

function read<Key extends SettingKey>(key: Key): SettingValue<Key> | undefined {
  return isBoundSetting(key) ? readBoundSetting(key) : useRecordStore.getState()[key]
}

/**
 * The value that the running window uses, and how to change it here, on the server and so in every other window. What only the
 * server heeds is undefined until the record is known.
 */
export function useSetting<Key extends SettingKey>(key: Key): [SettingValue<Key> | undefined, (value: SettingValue<Key>) => void] {
  const value = useSyncExternalStore(subscribe, () => read(key))
  useEffect(() => {
    if (!isBoundSetting(key))
      loadSettings().then(
        (record) => record && adoptRecord(record),
        () => {},
      )
  }, [key])
  const change = useCallback((next: SettingValue<Key>) => changeSetting(key, next), [key])
  return [value, change]
}

/** Whether the server still lacks the user's choice in one of these. */
export function useHasFailedToSave(keys: readonly SettingKey[]): boolean {
  return useSyncExternalStore(subscribeToSettingsSaveState, () => hasFailedSettings(keys))
}

export function changeSetting<Key extends SettingKey>(key: Key, value: SettingValue<Key>): void {
  if (isBoundSetting(key)) writeBoundSetting(key, value)
  else useRecordStore.setState({ [key]: value })
  // A watcher saves the others, or they belong to this device.
  if (settings[key].kind === 'shared') void updateSettings({ [key]: value })
}
