import type { ThemeVariant } from '../contract/themes'
import { updateSettings } from '../runtime/settings/settings-record'
import { isSamePreference, preferTheme, type ThemeMode, type ThemePreference } from './theme-preference'
import { selectAvailableThemes, selectCurrentTheme, useThemeStore } from './theme-store'

// What a person can choose. Each real change is saved in the server's settings, so that other devices can follow.

/** Takes the preference over and saves it; one that changes nothing is dropped. */
export function choosePreference(preference: ThemePreference): void {
  const { preference: before } = useThemeStore.getState()
  if (isSamePreference(preference, before)) return
  useThemeStore.setState({ preference })
  const { id, variant } = selectCurrentTheme(useThemeStore.getState()).metadata
  void updateSettings({
    themeId: id,
    themeVariant: variant,
    useSystemTheme: preference.themeMode === 'system',
    // Another device may have chosen since: what did not change here stays as it is there.
    ...(preference.lightThemeId !== before.lightThemeId && { lightThemeId: preference.lightThemeId }),
    ...(preference.darkThemeId !== before.darkThemeId && { darkThemeId: preference.darkThemeId }),
  })
}

function findTheme(id: string) {
  return selectAvailableThemes(useThemeStore.getState()).find(({ metadata }) => metadata.id === id)
}

/** Shows this theme from now on, whatever the system prefers. */
export function setTheme(id: string): void {
  const theme = findTheme(id)
  if (!theme) return
  choosePreference({ ...preferTheme(useThemeStore.getState().preference, theme), themeMode: theme.metadata.variant })
}

export function setThemeMode(themeMode: ThemeMode): void {
  choosePreference({ ...useThemeStore.getState().preference, themeMode })
}

/** Off: stays with what is shown now. */
export function setSystemPreference(followsSystem: boolean): void {
  setThemeMode(followsSystem ? 'system' : selectCurrentTheme(useThemeStore.getState()).metadata.variant)
}

function setPreferredTheme(id: string, variant: ThemeVariant): void {
  const theme = findTheme(id)
  if (theme?.metadata.variant === variant) choosePreference(preferTheme(useThemeStore.getState().preference, theme))
}

export function setLightThemePreference(id: string): void {
  setPreferredTheme(id, 'light')
}

export function setDarkThemePreference(id: string): void {
  setPreferredTheme(id, 'dark')
}
