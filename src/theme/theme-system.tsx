import { createContext, type ReactNode, useContext, useEffect, useInsertionEffect, useMemo } from 'react'
import { applyTheme } from './apply-theme'
import { deleteImportedTheme, importTheme, reloadCustomThemes } from './custom-themes'
import { publishTheme } from './publish-theme'
import { setDarkThemePreference, setLightThemePreference, setSystemPreference, setTheme, setThemeMode } from './theme-choices'
import { followThemeSources } from './theme-sources'
import { selectAvailableThemes, selectCurrentTheme, type ThemeState, useThemeStore } from './theme-store'

function describeThemeSystem(state: ThemeState) {
  const { themeMode, lightThemeId, darkThemeId } = state.preference
  return {
    currentTheme: selectCurrentTheme(state),
    availableThemes: selectAvailableThemes(state),
    customThemeIds: state.customThemes.map(({ metadata }) => metadata.id),
    setTheme,
    customThemesLoading: state.customThemesLoading,
    reloadCustomThemes,
    importTheme,
    deleteImportedTheme,
    isSystemPreference: themeMode === 'system',
    setSystemPreference,
    themeMode,
    setThemeMode,
    lightThemeId,
    darkThemeId,
    setLightThemePreference,
    setDarkThemePreference,
  }
}

export type ThemeSystem = ReturnType<typeof describeThemeSystem>

const ThemeSystemContext = createContext<ThemeSystem | null>(null)

/** Outside a provider it answers the theme as it stands and does not follow changes. */
export function useThemeSystem(): ThemeSystem {
  return useContext(ThemeSystemContext) ?? describeThemeSystem(useThemeStore.getState())
}

/**
 * Decides which theme the window shows, and draws it. A change writes one style element; below the provider only
 * those render again that read the theme themselves.
 */
export function ThemeSystemProvider({ children }: { children: ReactNode }) {
  const state = useThemeStore()
  const system = useMemo(() => describeThemeSystem(state), [state])
  const { currentTheme } = system

  // Before every layout effect below, so that whatever measures itself already finds its fonts and sizes.
  useInsertionEffect(() => applyTheme(currentTheme), [currentTheme])
  useEffect(() => {
    const stops = [publishTheme(), followThemeSources()]
    return () => stops.forEach((stop) => stop())
  }, [])

  return <ThemeSystemContext value={system}>{children}</ThemeSystemContext>
}
