/*
 * Builds the settings record that callers receive, from stored values without the secret ones and
 * a value for each computed key. Computed values come from a table of functions that other rooms
 * extend through registerComputedSetting. The table belongs to the module, so an entry holds for
 * the whole process.
 */
import { isSettingKey, settingKeys, settings, type SettingKey, type SettingValue } from '../../src/contract/settings'
import { isOfThisMachine } from '../access/network-addresses'
import type { Services } from '../services'

type ComputedSettings = { [Key in SettingKey]?: (services: Services) => SettingValue<Key> }

const computedSettings: ComputedSettings = {
  enterprisePolicy: ({ environment }) => environment.policy,
  // Tells whether a password exists, not what it is.
  hasDesktopUiPassword: ({ environment, settings: file }) =>
    environment.uiPassword !== null || typeof file.read().desktopUiPassword === 'string',
  isDesktopUiPasswordFixed: ({ environment }) => environment.uiPassword !== null,
  desktopLanAccessActive: ({ environment }) => !isOfThisMachine(environment.host),
  // The first reason that applies wins: with access wanted, a local host and no password, it is
  // missing-password even if binding failed too.
  desktopLanAccessBlockedReason({ environment, settings: file }) {
    const { desktopLanAccessEnabled, desktopUiPassword } = file.read()
    if (environment.policy?.networkAccessBlocked) return 'enterprise-mode'
    if (desktopLanAccessEnabled !== true || !isOfThisMachine(environment.host)) return null
    if (!desktopUiPassword && environment.uiPassword === null) return 'missing-password'
    return environment.hasMissedNetwork ? 'bind-failed' : null
  },
}

/** A room that knows the value of a computed key enters itself here; until then the key answers its default. */
export function registerComputedSetting<Key extends SettingKey>(key: Key, read: (services: Services) => SettingValue<Key>): void {
  // A second registration of a key replaces the first.
  Object.assign(computedSettings, { [key]: read })
}

/** The settings record as callers get it: what is stored, without secrets, and what is computed. */
export function settingsAnswer(services: Services): Record<string, unknown> {
  const stored = Object.entries(services.settings.read()).filter(([key]) => !isSettingKey(key) || !settings[key].secret)
  // A computed null also falls back to the initial value.
  const computed = settingKeys
    .filter((key) => settings[key].kind === 'computed')
    .map((key) => [key, computedSettings[key]?.(services) ?? settings[key].initial])
  // Computed entries come last and so override stored ones of the same name.
  return Object.fromEntries([...stored, ...computed])
}
