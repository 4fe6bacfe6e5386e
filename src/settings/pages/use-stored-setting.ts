import { useEffect, useState } from 'react'
import { settings, type SettingKey, type SettingValue } from '../../contract/settings'
import { loadDesktopSettings, updateDesktopSettings } from '../../runtime/settings/settings-record'

/** For settings that only the server reads, so that no store of the window has them. Undefined until they are known. */
export function useStoredSetting<Key extends SettingKey>(
  key: Key,
): [SettingValue<Key> | undefined, (value: SettingValue<Key>) => void] {
  const [value, setValue] = useState<SettingValue<Key>>()
  useEffect(() => {
    let isCurrent = true
    const read = async () => {
      const record = await loadDesktopSettings().catch(() => null)
      if (isCurrent && record) setValue((changed) => changed ?? record[key] ?? (settings[key].initial as SettingValue<Key>))
    }
    void read()
    return () => {
      isCurrent = false
    }
  }, [key])
  const change = (next: SettingValue<Key>) => {
    setValue(next)
    void updateDesktopSettings({ [key]: next })
  }
  return [value, change]
}
