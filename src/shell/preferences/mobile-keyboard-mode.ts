import { getLocalStorage } from '../../runtime/storage'

/** What the page does when a phone's keyboard opens: it shrinks, or the browser moves it as it likes. */
export type MobileKeyboardMode = 'native' | 'resize-content'

const storageKey = 'morvalen.mobileKeyboardMode'
const viewport = 'width=device-width, initial-scale=1, viewport-fit=cover'
/** Phones and tablets of Apple enlarge the page when a field with small text gets the focus, and leave it so. */
const isEnlargingBrowser = () => CSS.supports('-webkit-touch-callout', 'none')

function normalizeMobileKeyboardMode(value: unknown, fallback: MobileKeyboardMode = 'resize-content'): MobileKeyboardMode {
  return value === 'native' || value === 'resize-content' ? value : fallback
}

/** The page reads the stored mode before any module loads. Only "native" is written. */
export function saveMobileKeyboardMode(value: unknown): MobileKeyboardMode {
  const mode = normalizeMobileKeyboardMode(value)
  if (typeof window === 'undefined') return mode
  if (mode === 'native') getLocalStorage().setItem(storageKey, mode)
  else getLocalStorage().removeItem(storageKey)
  return mode
}

export function applyMobileKeyboardMode(value: unknown): MobileKeyboardMode {
  const mode = saveMobileKeyboardMode(value)
  if (typeof document === 'undefined') return mode
  document.documentElement.setAttribute('data-mv-mobile-keyboard-mode', mode)
  const meta = document.querySelector<HTMLMetaElement>('meta[name="viewport"]')
  // Two fingers still enlarge the page there.
  const scale = isEnlargingBrowser() ? ', maximum-scale=1' : ''
  const content = `${viewport}${scale}${mode === 'native' ? '' : ', interactive-widget=resizes-content'}`
  if (meta && meta.content !== content) meta.content = content
  return mode
}
