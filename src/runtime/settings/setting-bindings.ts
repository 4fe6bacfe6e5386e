import {
  isSettingKey,
  parseSetting,
  settingKeys,
  settings,
  type SettingKey,
  type SettingsRecord,
  type SettingValue,
} from '../../contract/settings'
import { isRecord } from '../../lib/is-record'
import { ensureDraftStarterDefaults } from './draft-starters'

// How the keys of the record meet the stores of the interface.

type Values = Record<string, unknown>

export type SettingBinding<Value> = {
  /** The store's present value; undefined: it has none. */
  read(): Value | undefined
  write(value: Value, record: SettingsRecord): void
}

const bindings = new Map<SettingKey, SettingBinding<unknown>>()

/** A store enters the field that shows this setting. A setting without a binding is read from the record. */
export function registerSettingBinding<Key extends SettingKey>(key: Key, binding: SettingBinding<SettingValue<Key>>): void {
  bindings.set(key, binding as SettingBinding<unknown>)
}

/** Whether a store shows it. */
export function isBoundSetting(key: SettingKey): boolean {
  return bindings.has(key)
}

export function readBoundSetting<Key extends SettingKey>(key: Key): SettingValue<Key> | undefined {
  return bindings.get(key)?.read() as SettingValue<Key> | undefined
}

/** As if the user had changed it in the store that shows it. */
export function writeBoundSetting<Key extends SettingKey>(key: Key, value: SettingValue<Key>): void {
  bindings.get(key)?.write(value, { [key]: value })
}

// ---- what is saved where

/** What the application sends to the server. */
export function isSaveableSetting(key: string): key is SettingKey {
  return isSettingKey(key) && settings[key].kind !== 'computed' && settings[key].kind !== 'device'
}

/** What may be copied to this device, per server. */
export const mirroredSettingKeys = settingKeys.filter((key) => isSaveableSetting(key) && !settings[key].secret)

export function withoutDeviceSettings(record: SettingsRecord): SettingsRecord {
  return Object.fromEntries(Object.entries(record).filter(([key]) => isSettingKey(key) && settings[key].kind !== 'device'))
}

// ---- reading records

/** Keeps the known keys, each in its own form. Null: this is no record. */
export function sanitizeSettingsRecord(raw: unknown): SettingsRecord | null {
  if (!isRecord(raw)) return null
  const values = settingKeys.map((key) => [key, parseSetting(key, raw[key])]).filter(([, value]) => value !== undefined)
  const record: SettingsRecord = Object.fromEntries(values)
  if (record.draftStarters) record.draftStarters = ensureDraftStarterDefaults(record.draftStarters, raw)
  return record
}

export function isSameSetting(left: unknown, right: unknown): boolean {
  return left === right || (left !== undefined && right !== undefined && JSON.stringify(left) === JSON.stringify(right))
}

// ---- writing records into the stores

let isApplying = false

/** True while a record is written into the stores: a change seen then is not the user's. */
export function isApplyingServerSettings(): boolean {
  return isApplying
}

export function applySettings(record: SettingsRecord): void {
  isApplying = true
  try {
    for (const key of settingKeys) {
      const value = record[key]
      const binding = bindings.get(key)
      if (binding && value !== undefined && !isSameSetting(value, binding.read())) binding.write(value, record)
    }
  } finally {
    isApplying = false
  }
}

export type SettingsSyncedNotice = {
  settings: SettingsRecord
  /** The first synchronisation of the page: choices such as the active project are taken over, too. */
  bootstrap: boolean
  adoptTheme: boolean
}

/** Tells the parts of the interface that read the record and have no binding. */
export function announceSettings(notice: SettingsSyncedNotice): void {
  window.dispatchEvent(new CustomEvent('morvalen:settings-synced', { detail: notice }))
}

// ---- settings that no control saves

/** The present values of those settings, as the stores hold them. */
export function collectAutoSaveSettings(): SettingsRecord {
  const values: Values = {}
  for (const key of settingKeys) {
    const value = settings[key].kind === 'auto' ? bindings.get(key)?.read() : undefined
    if (value !== undefined) values[key] = value
  }
  return values
}
