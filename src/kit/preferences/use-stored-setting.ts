/*
 * Keeps a local copy of one setting, filled from the loaded record, updated by notices from other
 * windows and by the user's own changes.
 */
import { useEffect, useState } from 'react'
import { settings, type SettingKey, type SettingValue } from '../../contract/settings'
import type { SettingsSyncedNotice } from '../../runtime/settings/setting-bindings'
import { loadDesktopSettings, updateDesktopSettings } from '../../runtime/settings/settings-record'

/** For settings that only the server reads, so that no store of the window has them. Undefined until they are known. */
export function useStoredSetting<Key extends SettingKey>(
  key: Key,
): [SettingValue<Key> | undefined, (value: SettingValue<Key>) => void] {
  const [value, setValue] = useState<SettingValue<Key>>()
  useEffect(() => {
    // Cleared on cleanup, so that a record arriving after unmounting or a change of key is
    // dropped.
    let isCurrent = true
    const read = async () => {
      const record = await loadDesktopSettings().catch(() => null)
      // A value already set wins: if the user picks B while a record with A is loading, B stays. A
      // failed load changes nothing.
      if (isCurrent && record) setValue((changed) => changed ?? record[key] ?? (settings[key].initial as SettingValue<Key>))
    }
    void read()
    // Other windows change it, too.
    const follow = (event: Event) => {
      const { settings: record } = (event as CustomEvent<SettingsSyncedNotice>).detail
      if (record[key] !== undefined) setValue(record[key])
    }
    window.addEventListener('morvalen:settings-synced', follow)
    return () => {
      isCurrent = false
      window.removeEventListener('morvalen:settings-synced', follow)
    }
  }, [key])
  // Shows the new value at once, without waiting for the save.
  const change = (next: SettingValue<Key>) => {
    setValue(next)
    void updateDesktopSettings({ [key]: next })
  }
  return [value, change]
}
