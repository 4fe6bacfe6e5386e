import { useCallback, useSyncExternalStore } from 'react'
import { useConfigStore } from '../../config/config-store'
import { settings, type SettingKey, type SettingValue } from '../../contract/settings'
import { readBoundSetting, writeBoundSetting } from '../../runtime/settings/setting-bindings'
import { hasFailedSettings, subscribeToSettingsSaveState, updateDesktopSettings } from '../../runtime/settings/settings-record'
import { usePromptHistoryStore } from '../../sessions/drafts/prompt-history-store'
import { useMessageQueueStore } from '../../sessions/queue/message-queue-store'
import { useSessionDisplayModeStore } from '../../shell/session-display-mode-store'
import { useUIStore } from '../../shell/ui-store'

/** The stores that show what this screen changes. */
const stores = [useUIStore, useSessionDisplayModeStore, useMessageQueueStore, usePromptHistoryStore, useConfigStore]

function subscribe(listener: () => void): () => void {
  const stops = stores.map((store) => store.subscribe(listener))
  return () => stops.forEach((stop) => stop())
}

/** The value that the running window uses, and how to change it here, on the server and so in every other window. */
export function useSetting<Key extends SettingKey>(key: Key): [SettingValue<Key> | undefined, (value: SettingValue<Key>) => void] {
  const value = useSyncExternalStore(subscribe, () => readBoundSetting(key))
  const change = useCallback((next: SettingValue<Key>) => changeSetting(key, next), [key])
  return [value, change]
}

/** Whether the server still lacks the user's choice in one of these. */
export function useHasFailedToSave(keys: readonly SettingKey[]): boolean {
  return useSyncExternalStore(subscribeToSettingsSaveState, () => hasFailedSettings(keys))
}

export function changeSetting<Key extends SettingKey>(key: Key, value: SettingValue<Key>): void {
  writeBoundSetting(key, value)
  // A watcher saves the others, or they belong to this device.
  if (settings[key].kind === 'shared') void updateDesktopSettings({ [key]: value })
}
