import { callPhone, followPhone, isAndroid } from '../../runtime/phone-plugins'
import { getLocalStorage } from '../../runtime/storage'

type Step = [method: string, options?: object]

/** Before a theme was chosen. */
const plainColors = { dark: '#171515', light: '#fffdf4' }

const isDark = () => document.documentElement.classList.contains('dark')

function listSteps(): Step[] {
  // There the page lies below the bar and keeps its own edge free.
  if (!isAndroid()) return [['setStyle', { style: 'DEFAULT' }], ['setOverlaysWebView', { overlay: true }]]
  const stored = getLocalStorage().getItem(isDark() ? 'splashBgDark' : 'splashBgLight') ?? ''
  const color = /^#[\da-f]{6}$/i.test(stored) ? stored : plainColors[isDark() ? 'dark' : 'light']
  return [
    ['setOverlaysWebView', { overlay: false }],
    ['setBackgroundColor', { color }],
    ['setStyle', { style: isDark() ? 'DARK' : 'LIGHT' }],
    ['show'],
  ]
}

async function paint(): Promise<void> {
  for (const [method, options] of listSteps()) await callPhone('StatusBar', method, options).catch(() => {})
}

/** The bar of the system above the page has the colour of the page. */
export function followStatusBar(): () => void {
  let wasDark = isDark()
  const followTheme = new MutationObserver(() => {
    if (isDark() === wasDark) return
    wasDark = isDark()
    void paint()
  })
  followTheme.observe(document.documentElement, { attributes: true, attributeFilter: ['class'] })
  void paint()
  // Some phones forget it while the application is away.
  const stop = followPhone<{ isActive: boolean }>('App', 'appStateChange', ({ isActive }) => isActive && void paint())
  return () => {
    stop()
    followTheme.disconnect()
  }
}
