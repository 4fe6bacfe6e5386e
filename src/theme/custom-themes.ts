import { themeAnswer, themeDeleted, type ThemeDefinition, themeList } from '../contract/themes'
import { isDesktopLocalRuntime } from '../runtime/desktop-bridge'
import { getRuntimeKey } from '../runtime/endpoint'
import { isVSCodeWebView } from '../runtime/platform'
import { runtimeFetch } from '../runtime/request'
import { captureRuntime } from '../runtime/runtime-guard'
import { getDefaultTheme } from './built-in-themes/built-in-themes'
import { expandTheme } from './expand-theme'
import { choosePreference } from './theme-choices'
import type { ExpandedTheme } from './theme-definition'
import { ThemeImportError } from './theme-import-error'
import { preferTheme } from './theme-preference'
import { selectAvailableThemes, useThemeStore } from './theme-store'

// The themes saved on the server: reading, adding and deleting them.

/** Raised by whatever makes a list that is still on its way out of date. */
let listGeneration = 0
/** Only the import started last may change the theme that is shown. */
let importGeneration = 0
/** Raised when the window moves to another server, also on the way back to the same one. */
let serverGeneration = 0

function sentCredentials(): RequestCredentials {
  return isDesktopLocalRuntime() ? 'omit' : 'include'
}

// ---- reading

let wasRefused = false

/** Reads the list again. Whatever goes wrong, the themes known so far stay. */
export async function reloadCustomThemes(): Promise<void> {
  if (isVSCodeWebView()) return
  const runtime = captureRuntime()
  const generation = (listGeneration += 1)
  const isCurrent = () => generation === listGeneration && runtime.isCurrent()
  useThemeStore.setState({ customThemesLoading: true })
  try {
    const response = await runtimeFetch('/api/config/themes', {
      headers: { Accept: 'application/json' },
      credentials: sentCredentials(),
      // With a signal the answer is never that of an earlier request, which may lack the newest theme.
      signal: new AbortController().signal,
    })
    wasRefused = response.status === 401
    if (!response.ok) return
    const { themes } = themeList.parse(await response.json())
    if (isCurrent()) useThemeStore.setState(({ customThemes }) => ({ customThemes: keepKnown(customThemes, themes.map(expandTheme)) }))
  } catch {
    // The built-in themes are there in any case.
  } finally {
    if (isCurrent()) useThemeStore.setState({ customThemesLoading: false })
  }
}

/** The new list with the old records of themes that are still the same, so that a known theme is not drawn again. */
function keepKnown(known: readonly ExpandedTheme[], themes: ExpandedTheme[]): ExpandedTheme[] {
  const knownByText = new Map(known.map((theme) => [JSON.stringify(theme), theme]))
  return themes.map((theme) => knownByText.get(JSON.stringify(theme)) ?? theme)
}

/** For whoever has signed in since the server refused the list. */
export function retryRefusedThemes(): void {
  if (wasRefused) void reloadCustomThemes()
}

let lastMissing: string | null = null

/** A chosen theme that nobody knows may have been saved by another device: asks once for each such case. */
export function loadMissingThemes(): void {
  const state = useThemeStore.getState()
  if (isVSCodeWebView() || state.customThemesLoading) return
  const known = new Set(selectAvailableThemes(state).map(({ metadata }) => metadata.id))
  const ids = [state.preference.lightThemeId, state.preference.darkThemeId].filter((id) => !known.has(id))
  const missing = ids.length > 0 ? JSON.stringify([getRuntimeKey(), ...ids]) : null
  if (missing === lastMissing) return
  lastMissing = missing
  if (missing) void reloadCustomThemes()
}

/** The window has moved to another server: answers of the old one no longer count. */
export function leaveCustomThemes(): void {
  listGeneration += 1
  serverGeneration += 1
}

// ---- adding

/** Saves a theme on the server and, unless told otherwise, shows it. */
export async function importTheme(theme: ThemeDefinition, { activate = true }: { activate?: boolean } = {}): Promise<ExpandedTheme> {
  if (isVSCodeWebView()) throw new ThemeImportError('unsupported')
  const assertSameServer = captureServer()
  const { preference } = useThemeStore.getState()
  const generation = (importGeneration += 1)

  const saved = expandTheme(await saveTheme(theme))
  assertSameServer()
  listGeneration += 1
  useThemeStore.setState(({ customThemes }) => ({ customThemes: putTheme(customThemes, saved), customThemesLoading: false }))

  // Whoever chose another theme in the meantime keeps it.
  if (activate && generation === importGeneration && useThemeStore.getState().preference === preference) {
    choosePreference({ ...preferTheme(preference, saved), themeMode: saved.metadata.variant })
  }
  return saved
}

async function saveTheme(theme: ThemeDefinition): Promise<ThemeDefinition> {
  try {
    const response = await runtimeFetch('/api/config/themes', {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Accept: 'application/json' },
      credentials: sentCredentials(),
      body: JSON.stringify({ theme }),
    })
    if (response.status === 409) throw new ThemeImportError('conflict')
    if (response.status === 413) throw new ThemeImportError('size')
    if (!response.ok) throw new ThemeImportError('save')
    return themeAnswer.parse(await response.json()).theme
  } catch (error) {
    throw error instanceof ThemeImportError ? error : new ThemeImportError('save')
  }
}

/** Answers the function that fails with "connection" once the window works with another server. */
function captureServer(): () => void {
  const runtime = captureRuntime()
  const generation = serverGeneration
  return () => {
    if (!runtime.isCurrent() || generation !== serverGeneration) throw new ThemeImportError('connection')
  }
}

/** In the place of the theme with the same id, else at the end. */
export function putTheme(themes: readonly ExpandedTheme[], theme: ExpandedTheme): ExpandedTheme[] {
  const isSameId = ({ metadata }: ExpandedTheme) => metadata.id === theme.metadata.id
  return themes.some(isSameId) ? themes.map((other) => (isSameId(other) ? theme : other)) : [...themes, theme]
}

// ---- deleting

export async function deleteImportedTheme(id: string): Promise<void> {
  const isCustom = useThemeStore.getState().customThemes.some(({ metadata }) => metadata.id === id)
  if (isVSCodeWebView() || !isCustom) throw new Error('unsupported')
  const assertSameServer = captureServer()

  if (!(await deleteTheme(id))) throw new Error('delete')
  assertSameServer()
  listGeneration += 1
  useThemeStore.setState(({ customThemes }) => ({
    customThemes: customThemes.filter(({ metadata }) => metadata.id !== id),
    customThemesLoading: false,
  }))

  const { preference } = useThemeStore.getState()
  choosePreference({
    ...preference,
    lightThemeId: preference.lightThemeId === id ? getDefaultTheme('light').metadata.id : preference.lightThemeId,
    darkThemeId: preference.darkThemeId === id ? getDefaultTheme('dark').metadata.id : preference.darkThemeId,
  })
}

async function deleteTheme(id: string): Promise<boolean> {
  try {
    const response = await runtimeFetch(`/api/config/themes/${encodeURIComponent(id)}`, { method: 'DELETE' })
    return response.ok && themeDeleted.safeParse(await response.json()).success
  } catch {
    return false
  }
}
