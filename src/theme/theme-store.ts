/*
 * Holds what decides the look of the page and derives from it the themes to choose from and the
 * one shown. The state starts from what storage, host and system say when the module loads; later
 * changes come from outside through `setState`. The selectors go from mode to variant, from
 * variant to preferred id, and from id to a theme in the merged list. An editor theme cuts that
 * path short.
 */
import { create } from 'zustand'
import type { ThemeVariant } from '../contract/themes'
import { getRuntimeKey } from '../runtime/endpoint'
import { readHostGlobal } from '../runtime/host-globals'
import { isVSCodeWebView } from '../runtime/platform'
import { builtInThemes, getDefaultTheme } from './built-in-themes/built-in-themes'
import { readTheme } from './read-theme'
import { readChosenThemes } from './remembered-themes'
import type { ExpandedTheme } from './theme-definition'
import { readStoredThemePreference, type ThemePreference } from './theme-preference'

export type ThemeState = {
  preference: ThemePreference
  systemPrefersDark: boolean
  /** The look of the editor this page is shown in; it goes before every preference. */
  editorTheme: ExpandedTheme | null
  /** The themes saved on the server. */
  customThemes: readonly ExpandedTheme[]
  customThemesLoading: boolean
  /** Themes that changed while somebody works on them. */
  hotThemes: readonly ExpandedTheme[]
}

export const darkSchemeQuery = '(prefers-color-scheme: dark)'

/**
 * Without `matchMedia` the answer is false, so the mode 'system' then means light.
 */
export function doesSystemPreferDark(): boolean {
  return typeof matchMedia === 'function' && matchMedia(darkSchemeQuery).matches
}

/**
 * Inside the editor's web view the look comes from the host and no remembered custom themes are
 * read; elsewhere it is the other way round.
 */
export function initialThemeState(): ThemeState {
  return {
    preference: readStoredThemePreference(),
    systemPrefersDark: doesSystemPreferDark(),
    editorTheme: isVSCodeWebView() ? readTheme(readHostGlobal('__MORVALEN_VSCODE_THEME__')) : null,
    customThemes: isVSCodeWebView() ? [] : readChosenThemes(getRuntimeKey()),
    customThemesLoading: false,
    hotThemes: [],
  }
}

export const useThemeStore = create<ThemeState>(initialThemeState)

// ---- what follows from the state

type ThemeSources = Pick<ThemeState, 'editorTheme' | 'customThemes' | 'hotThemes'>

/**
 * Remembers one result, compared by the identity of its three sources. They must therefore be
 * replaced and not changed in place, or the old list would be answered.
 */
let lastList: { sources: ThemeSources; themes: readonly ExpandedTheme[] } | null = null

/** Every theme to choose from, each id once. The list stays the same as long as its sources do. */
export function selectAvailableThemes({ editorTheme, customThemes, hotThemes }: ThemeSources): readonly ExpandedTheme[] {
  const last = lastList?.sources
  if (lastList && last?.editorTheme === editorTheme && last.customThemes === customThemes && last.hotThemes === hotThemes) {
    return lastList.themes
  }
  const byId = new Map<string, ExpandedTheme>()
  // The order decides who wins: the first theme with an id keeps it, so a custom theme hides a
  // built-in one of the same id.
  for (const theme of [...(editorTheme ? [editorTheme] : []), ...customThemes, ...hotThemes, ...builtInThemes]) {
    if (!byId.has(theme.metadata.id)) byId.set(theme.metadata.id, theme)
  }
  const themes = [...byId.values()]
  lastList = { sources: { editorTheme, customThemes, hotThemes }, themes }
  return themes
}

/** The preferred theme of a variant, or what comes nearest to it. */
export function resolveThemeForVariant(themes: readonly ExpandedTheme[], id: string, variant: ThemeVariant): ExpandedTheme {
  // Filtering by variant comes first, so a dark theme's id never matches when light is asked for.
  // The first light theme in the list takes its place, or the built-in default if there is none.
  const ofVariant = themes.filter(({ metadata }) => metadata.variant === variant)
  return ofVariant.find(({ metadata }) => metadata.id === id) ?? ofVariant[0] ?? getDefaultTheme(variant)
}

export function selectThemeForVariant(state: ThemeState, variant: ThemeVariant): ExpandedTheme {
  const { lightThemeId, darkThemeId } = state.preference
  return resolveThemeForVariant(selectAvailableThemes(state), variant === 'dark' ? darkThemeId : lightThemeId, variant)
}

export function selectCurrentTheme(state: ThemeState): ExpandedTheme {
  if (state.editorTheme) return state.editorTheme
  const { themeMode } = state.preference
  // The system's wish counts only in the mode 'system'; with 'light' the result is light even if
  // the system prefers dark.
  const isDark = themeMode === 'dark' || (themeMode === 'system' && state.systemPrefersDark)
  return selectThemeForVariant(state, isDark ? 'dark' : 'light')
}
