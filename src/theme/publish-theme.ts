/*
 * Watches the theme store and passes the preference and the themes in use on to browser storage
 * and, in the desktop shell, to its host. Each store change leads to a fresh reading, which goes
 * out only if it differs from the last one. The caller ends this with the function that
 * publishTheme returns.
 */
import { invokeDesktopCommand } from '../runtime/desktop-bridge'
import { getRuntimeKey } from '../runtime/endpoint'
import { isDesktopShell, isVSCodeWebView } from '../runtime/platform'
import { rememberChosenThemes } from './remembered-themes'
import type { ExpandedTheme } from './theme-definition'
import { rememberPreferenceOfRuntime, storeThemePreference, type ThemePreference } from './theme-preference'
import { selectCurrentTheme, selectThemeForVariant, useThemeStore } from './theme-store'

type Published = { preference: ThemePreference; current: ExpandedTheme; light: ExpandedTheme; dark: ExpandedTheme }

function readPublished(): Published {
  const state = useThemeStore.getState()
  return {
    preference: state.preference,
    current: selectCurrentTheme(state),
    light: selectThemeForVariant(state, 'light'),
    dark: selectThemeForVariant(state, 'dark'),
  }
}

/** Keeps this browser and the desktop shell told of the theme, so that the next window opens in its colours. */
export function publishTheme(): () => void {
  let last: Published | null = null
  const publish = () => {
    const next = readPublished()
    // Compares by identity, so the selectors must return the same object while a theme is
    // unchanged; a new object counts as a change.
    const isSame = last && (Object.keys(next) as (keyof Published)[]).every((key) => next[key] === last?.[key])
    if (isSame) return
    // Set before the writing, so a store change set off by it finds the same values and stops.
    last = next
    remember(next)
    if (isDesktopShell()) tellDesktopShell(next)
  }
  // Subscribing reports later changes only, so the state at the start is published by hand.
  publish()
  return useThemeStore.subscribe(publish)
}

function remember({ preference, ...themes }: Published): void {
  storeThemePreference(preference, themes)
  rememberPreferenceOfRuntime(getRuntimeKey(), preference)
  if (isVSCodeWebView()) return
  // Only chosen themes that are among the custom ones are kept. If neither is, the empty list
  // removes the stored entry.
  const { customThemes } = useThemeStore.getState()
  rememberChosenThemes(
    getRuntimeKey(),
    [themes.light, themes.dark].filter((theme) => customThemes.includes(theme)),
  )
}

function tellDesktopShell({ preference, current, light, dark }: Published): void {
  // Colours of both variants go along, whichever is shown. Nothing waits for the answer, and a
  // failed call is not repeated until something published changes.
  invokeDesktopCommand('desktop_set_theme', {
    themeMode: preference.themeMode,
    variant: current.metadata.variant,
    splashBgLight: light.colors.surface.background,
    splashFgLight: light.colors.surface.foreground,
    splashBgDark: dark.colors.surface.background,
    splashFgDark: dark.colors.surface.foreground,
  }).catch((error: unknown) => console.warn('Failed to tell the desktop shell the theme', error))
}
