/*
 * Turns stored strings and synced settings into a choice of light, dark or system with one theme
 * id for each variant, and writes such a choice back. Reading the browser-wide keys fills each gap
 * from older keys or built-in defaults, whereas the copy kept for a server counts only when it is
 * whole. Synced settings are laid over the current preference, and null tells the caller to leave
 * its state alone. Ids are not checked against the themes that exist; resolveThemeForVariant copes
 * with an unknown one.
 */
import type { ThemeVariant } from '../contract/themes'
import { isRecord } from '../lib/is-record'
import { parseJson } from '../lib/parse-json'
import { isTransientRuntimeKey } from '../runtime/endpoint'
import { getLocalStorage } from '../runtime/storage'
import { builtInThemes, getDefaultTheme } from './built-in-themes/built-in-themes'
import type { ExpandedTheme } from './theme-definition'

export type ThemeMode = 'system' | ThemeVariant

export type ThemePreference = {
  themeMode: ThemeMode
  lightThemeId: string
  darkThemeId: string
}

function isMode(value: unknown): value is ThemeMode {
  return value === 'system' || isVariant(value)
}

function isVariant(value: unknown): value is ThemeVariant {
  return value === 'light' || value === 'dark'
}

/**
 * Trims, so ' mine ' becomes 'mine'. Blank text and anything that is no string become null, which
 * lets callers fall back with `??`.
 */
function readId(value: unknown): string | null {
  return (typeof value === 'string' && value.trim()) || null
}

/**
 * Compares field by field, because each reading builds a new object and identity would tell
 * nothing.
 */
export function isSamePreference(one: ThemePreference, other: ThemePreference): boolean {
  return one.themeMode === other.themeMode && one.lightThemeId === other.lightThemeId && one.darkThemeId === other.darkThemeId
}

/** The theme becomes the preferred one of its variant. */
export function preferTheme(preference: ThemePreference, { metadata }: ExpandedTheme): ThemePreference {
  // The mode stays as it is: preferring a dark theme while the mode is 'light' does not switch to
  // dark.
  return { ...preference, [metadata.variant === 'dark' ? 'darkThemeId' : 'lightThemeId']: metadata.id }
}

// ---- what this browser remembers. The first script of every page reads these keys, too, before anything has loaded.

export function readStoredThemePreference(): ThemePreference {
  const storage = getLocalStorage()
  // The older keys can yield ids as well as a mode, so their result lies underneath and the two id
  // keys go over it.
  const stored = readStoredMode((key) => storage.getItem(key))
  return {
    ...stored,
    lightThemeId: readId(storage.getItem('lightThemeId')) ?? stored.lightThemeId,
    darkThemeId: readId(storage.getItem('darkThemeId')) ?? stored.darkThemeId,
  }
}

/** Older versions kept one chosen theme in place of a mode and two preferred ones. The first script of the page knows them, too. */
function readStoredMode(read: (key: string) => string | null): ThemePreference {
  const initial: ThemePreference = {
    themeMode: 'system',
    lightThemeId: getDefaultTheme('light').metadata.id,
    darkThemeId: getDefaultTheme('dark').metadata.id,
  }
  const mode = read('themeMode')
  // A valid mode ends the search, so 'system' stands even beside an older useSystemTheme of
  // 'false'. An unknown one such as 'blue' is passed over, and the older keys decide.
  if (isMode(mode)) return { ...initial, themeMode: mode }

  if (read('useSystemTheme') === 'true') return initial
  const selected = builtInThemes.find(({ metadata }) => metadata.id === read('selectedThemeId'))
  // A chosen 'plain-dark' gives the mode 'dark' and that id for dark, while the light id stays the
  // default.
  if (selected) return preferTheme({ ...initial, themeMode: selected.metadata.variant }, selected)
  const variant = read('selectedThemeVariant')
  // Reached when the chosen id is not built in. Its variant still gives the mode, but the id is
  // dropped in favour of the default.
  return isVariant(variant) ? { ...initial, themeMode: variant } : initial
}

export function storeThemePreference(
  preference: ThemePreference,
  themes: { current: ExpandedTheme; light: ExpandedTheme; dark: ExpandedTheme },
): void {
  const { current, light, dark } = themes
  // Storage holds strings, hence 'true' or 'false' for useSystemTheme, which readStoredMode
  // compares as text. The older keys describe the theme in `current`, whose id may differ from the
  // preferred one when that could not be found.
  const values = {
    themeMode: preference.themeMode,
    lightThemeId: preference.lightThemeId,
    darkThemeId: preference.darkThemeId,
    useSystemTheme: String(preference.themeMode === 'system'),
    selectedThemeId: current.metadata.id,
    selectedThemeVariant: current.metadata.variant,
    splashBgLight: light.colors.surface.background,
    splashFgLight: light.colors.surface.foreground,
    splashBgDark: dark.colors.surface.background,
    splashFgDark: dark.colors.surface.foreground,
  }
  const storage = getLocalStorage()
  for (const [key, value] of Object.entries(values)) storage.setItem(key, value)
}

// ---- what it remembers for each server, so that two windows with two servers can look different

export function runtimePreferenceKey(runtimeKey: string): string {
  return `themePreference:${runtimeKey}`
}

export function rememberPreferenceOfRuntime(runtimeKey: string, preference: ThemePreference): void {
  // Nothing is written for a transient key.
  if (!isTransientRuntimeKey(runtimeKey)) getLocalStorage().setItem(runtimePreferenceKey(runtimeKey), JSON.stringify(preference))
}

export function readPreferenceOfRuntime(runtimeKey: string): ThemePreference | null {
  return parsePreference(getLocalStorage().getItem(runtimePreferenceKey(runtimeKey)))
}

function parsePreference(text: string | null): ThemePreference | null {
  const value = parseJson(text ?? '')
  if (!isRecord(value) || !isMode(value.themeMode)) return null
  const lightThemeId = readId(value.lightThemeId)
  const darkThemeId = readId(value.darkThemeId)
  // All three parts are needed: a mode with only a dark id gives null, and moveToServer then keeps
  // the preference it has.
  return lightThemeId && darkThemeId ? { themeMode: value.themeMode, lightThemeId, darkThemeId } : null
}

// ---- what the server's settings say

/** The preference that the settings ask for; null when they ask for nothing new. */
export function adoptSyncedThemeSettings(notice: unknown, current: ThemePreference): ThemePreference | null {
  // The notice comes from an event and may have any form. Settings without an `adoptTheme` of
  // exactly true change nothing, whatever theme they name.
  if (!isRecord(notice) || notice.adoptTheme !== true || !isRecord(notice.settings)) return null
  const { useSystemTheme, themeVariant, lightThemeId, darkThemeId } = notice.settings
  const adopted: ThemePreference = {
    themeMode: readSyncedMode(useSystemTheme, themeVariant) ?? current.themeMode,
    lightThemeId: readId(lightThemeId) ?? current.lightThemeId,
    darkThemeId: readId(darkThemeId) ?? current.darkThemeId,
  }
  return isSamePreference(adopted, current) ? null : adopted
}

function readSyncedMode(useSystemTheme: unknown, themeVariant: unknown): ThemeMode | null {
  // True wins over any variant. False needs a valid variant beside it, and a variant without the
  // flag is ignored; both cases give null, so the current mode stays.
  if (useSystemTheme === true) return 'system'
  return useSystemTheme === false && isVariant(themeVariant) ? themeVariant : null
}
