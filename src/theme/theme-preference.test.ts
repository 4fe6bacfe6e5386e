/*
 * Checks how a preference is read back from browser storage, how synced settings change one, and
 * how a theme is found for a variant. The rows of both tables name only the fields that differ
 * from a shared starting preference, which is laid underneath before comparing.
 */
import { beforeEach, expect, test } from 'vitest'
import { getLocalStorage } from '../runtime/storage'
import { getDefaultTheme } from './built-in-themes/built-in-themes'
import { adoptSyncedThemeSettings, readStoredThemePreference, type ThemePreference } from './theme-preference'
import { resolveThemeForVariant } from './theme-store'

const initial: ThemePreference = { themeMode: 'system', lightThemeId: 'morvalen-light', darkThemeId: 'morvalen-dark' }

// Rows write to the same storage, so a key left by one would be read by the next.
beforeEach(() => getLocalStorage().clear())

test.each<[string, Record<string, string>, Partial<ThemePreference>]>([
  ['nothing', {}, {}],
  ['a mode and ids', { themeMode: 'dark', lightThemeId: ' mine ', darkThemeId: ' ' }, { themeMode: 'dark', lightThemeId: 'mine' }],
  ['a mode that wins over older keys', { themeMode: 'system', useSystemTheme: 'false', selectedThemeId: 'plain-dark' }, {}],
  ['an unknown mode', { themeMode: 'blue', selectedThemeVariant: 'light' }, { themeMode: 'light' }],
  ['one chosen theme', { useSystemTheme: 'false', selectedThemeId: 'plain-dark' }, { themeMode: 'dark', darkThemeId: 'plain-dark' }],
  [
    'a chosen theme that is not built in',
    { useSystemTheme: 'false', selectedThemeId: 'gone', selectedThemeVariant: 'dark' },
    { themeMode: 'dark' },
  ],
  ['the wish to follow the system', { useSystemTheme: 'true', selectedThemeId: 'plain-dark' }, {}],
])('reads a browser that remembers %s', (_name, stored, expected) => {
  for (const [key, value] of Object.entries(stored)) getLocalStorage().setItem(key, value)
  expect(readStoredThemePreference()).toEqual({ ...initial, ...expected })
})

// The boolean is the notice's `adoptTheme`, and null means there is nothing to adopt. In the third
// row the mode lacks its variant and the id is blank, so all fields fall back to `initial`; the
// last row asks for what `initial` already holds.
test.each<[object, boolean, Partial<ThemePreference> | null]>([
  [{ useSystemTheme: false, themeVariant: 'dark', darkThemeId: ' plain-dark ' }, true, { themeMode: 'dark', darkThemeId: 'plain-dark' }],
  [{ useSystemTheme: false, themeVariant: 'dark' }, false, null],
  [{ useSystemTheme: false, lightThemeId: '' }, true, null],
  [{ useSystemTheme: true, lightThemeId: 'morvalen-light' }, true, null],
])('takes from the settings %j', (settings, adoptTheme, expected) => {
  expect(adoptSyncedThemeSettings({ settings, adoptTheme }, initial)).toEqual(expected && { ...initial, ...expected })
})

test('finds the nearest theme where the preferred one does not fit', () => {
  const [light, dark] = [getDefaultTheme('light'), getDefaultTheme('dark')]
  expect(resolveThemeForVariant([dark, light], 'morvalen-dark', 'light')).toBe(light)
  // Without a light theme in the list the built-in default itself is answered.
  expect(resolveThemeForVariant([dark], 'morvalen-dark', 'light')).toBe(light)
})
