import { setThemeMode } from '../../theme/theme-choices'
import type { ThemeMode } from '../../theme/theme-preference'
import { useThemeStore } from '../../theme/theme-store'

const nextMode: Record<ThemeMode, ThemeMode> = { light: 'dark', dark: 'system', system: 'light' }

/** Light, dark, as the system has it, light again. */
export function cycleTheme(): void {
  const focused = document.activeElement
  setThemeMode(nextMode[useThemeStore.getState().preference.themeMode])
  // Some hosts redraw their window for another theme, and the focus goes astray.
  requestAnimationFrame(() => {
    if (!document.hasFocus()) window.focus()
    if (focused instanceof HTMLElement && focused.isConnected) focused.focus({ preventScroll: true })
  })
}
