import type { SettingKey, SettingsRecord } from '../../contract/settings'
import { isSameSetting } from './setting-bindings'
import type { ServerSettings } from './settings-server'

// The values last known to be on the server, sent or received. What equals them need not be sent.

const confirmed = new Map<string, unknown>()

export function withoutConfirmed(changes: SettingsRecord): SettingsRecord {
  return Object.fromEntries(Object.entries(changes).filter(([key, value]) => !isSameSetting(value, confirmed.get(key))))
}

export function confirmSent(changes: SettingsRecord): void {
  for (const [key, value] of Object.entries(changes)) confirmed.set(key, value)
}

/**
 * Takes over what an answer says, except for keys that were changed since: `current` holds their newer values. A value
 * counts as it stands on the server, not as this version reads it, or the newer form would never be saved.
 */
export function confirmReceived({ stored, record }: ServerSettings, current: SettingsRecord): void {
  for (const key of Object.keys(record) as SettingKey[]) {
    if (isSameSetting(record[key], current[key])) confirmed.set(key, stored[key])
  }
}

export function forgetConfirmed(keys: Iterable<string> = [...confirmed.keys()]): void {
  for (const key of keys) confirmed.delete(key)
}
