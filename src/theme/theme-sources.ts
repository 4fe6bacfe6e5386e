import { isRecord } from '../lib/is-record'
import { getRuntimeKey, onRuntimeEndpointChanged } from '../runtime/endpoint'
import { followMediaQueries } from '../runtime/media-queries'
import { isVSCodeWebView } from '../runtime/platform'
import { leaveCustomThemes, loadMissingThemes, putTheme, reloadCustomThemes, retryRefusedThemes } from './custom-themes'
import { readTheme } from './read-theme'
import { readChosenThemes } from './remembered-themes'
import { adoptSyncedThemeSettings, readPreferenceOfRuntime, runtimePreferenceKey } from './theme-preference'
import { darkSchemeQuery, doesSystemPreferDark, useThemeStore } from './theme-store'

// The settings are asked for before there are any views, and tell of themselves only once.
if (typeof window !== 'undefined') listen('morvalen:settings-synced', adoptSettings)

/** Keeps the theme up to date with everything else outside that has a say in it, until the answered function is called. */
export function followThemeSources(): () => void {
  followSystemScheme()
  void reloadCustomThemes()
  const stops = [
    followMediaQueries([darkSchemeQuery], followSystemScheme, []),
    onRuntimeEndpointChanged(({ runtimeKey, previousRuntimeKey }) => {
      if (runtimeKey !== previousRuntimeKey) moveToServer(runtimeKey)
    }),
    listen('morvalen:vscode-theme', adoptEditorTheme),
    listen('morvalen:theme-hmr', adoptHotTheme),
    listen('storage', adoptStoredPreference),
    useThemeStore.subscribe(loadMissingThemes),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

function listen(name: string, handler: (event: Event) => void): () => void {
  window.addEventListener(name, handler)
  return () => window.removeEventListener(name, handler)
}

function detailOf(event: Event): unknown {
  return event instanceof CustomEvent ? event.detail : null
}

function followSystemScheme(): void {
  const systemPrefersDark = doesSystemPreferDark()
  if (systemPrefersDark !== useThemeStore.getState().systemPrefersDark) useThemeStore.setState({ systemPrefersDark })
}

/** Each server has its own themes, and this browser remembers what was chosen for it. */
function moveToServer(runtimeKey: string): void {
  if (isVSCodeWebView()) return
  leaveCustomThemes()
  useThemeStore.setState(({ preference }) => ({
    customThemes: readChosenThemes(runtimeKey),
    customThemesLoading: true,
    preference: readPreferenceOfRuntime(runtimeKey) ?? preference,
  }))
  void reloadCustomThemes()
}

function adoptSettings(event: Event): void {
  const preference = adoptSyncedThemeSettings(detailOf(event), useThemeStore.getState().preference)
  if (preference) useThemeStore.setState({ preference })
  retryRefusedThemes()
}

function adoptEditorTheme(event: Event): void {
  const detail = detailOf(event)
  const editorTheme = isVSCodeWebView() && isRecord(detail) ? readTheme(detail.theme) : null
  if (editorTheme) useThemeStore.setState({ editorTheme })
}

function adoptHotTheme(event: Event): void {
  const theme = readTheme(detailOf(event))
  if (theme) useThemeStore.setState(({ hotThemes }) => ({ hotThemes: putTheme(hotThemes, theme) }))
}

/**
 * Another window of this browser chose something else for the same server. What counts is what is stored by now: with the
 * value of each event, two windows could hand two quick choices to each other for ever.
 */
function adoptStoredPreference(event: Event): void {
  const runtimeKey = getRuntimeKey()
  if ((event as StorageEvent).key !== runtimePreferenceKey(runtimeKey)) return
  const preference = readPreferenceOfRuntime(runtimeKey)
  if (preference) useThemeStore.setState({ preference })
}
