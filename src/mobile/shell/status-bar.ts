import { callPhone, followPhone, isAndroid } from '../../runtime/phone-plugins'
import { selectCurrentTheme, useThemeStore } from '../../theme/theme-store'

type Step = [method: string, options?: object]

const readTheme = () => selectCurrentTheme(useThemeStore.getState())

function listSteps(): Step[] {
  const { metadata, colors } = readTheme()
  const isDark = metadata.variant === 'dark'
  const style: Step = ['setStyle', { style: isDark ? 'DARK' : 'LIGHT' }]
  // On iOS the page lies below the bar and keeps its own edge free.
  if (!isAndroid()) return [style, ['setOverlaysWebView', { overlay: true }], ['show']]
  const color = colors.surface.background
  return [
    ['setOverlaysWebView', { overlay: false }],
    ['setBackgroundColor', { color: /^#[\da-f]{6}$/i.test(color) ? color : isDark ? '#171515' : '#fffdf4' }],
    style,
    ['show'],
  ]
}

async function paint(): Promise<void> {
  for (const [method, options] of listSteps()) await callPhone('StatusBar', method, options).catch(() => {})
}

/** The bar of the system above the page has the colour of the page. */
export function followStatusBar(): () => void {
  let painted = readTheme()
  const stops = [
    useThemeStore.subscribe(() => {
      if (readTheme() === painted) return
      painted = readTheme()
      void paint()
    }),
    // Some phones forget the bar's look while the application is away.
    followPhone<{ isActive: boolean }>('App', 'appStateChange', ({ isActive }) => isActive && void paint()),
  ]
  void paint()
  return () => {
    for (const stop of stops) stop()
  }
}
