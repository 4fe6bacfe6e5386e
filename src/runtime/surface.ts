import { readHostGlobal, writeHostGlobal } from './host-globals'
import { isDesktopShell, isPhoneShell, isVSCodeWebView, isWebRuntime } from './platform'

// Which of the two applications a page shows: the one made for phones, or the full one.

export type Surface = 'mobile' | 'desktop'

const narrowLimit = 768
/** No phone has a longer short side, and no other screen a shorter one. */
const phoneLimit = 500
const reloadDelay = 800

/** Until `resolveAndStoreSurface` has run, the answer follows the window. */
export function resolveSurface(): Surface {
  if (typeof window === 'undefined') return 'desktop'
  const chosen = asSurface(readHostGlobal('__MORVALEN_SURFACE__')) ?? surfaceOfAddress()
  if (chosen) return chosen
  if (isPhoneShell()) return 'mobile'
  if (isDesktopShell() || isVSCodeWebView()) return 'desktop'
  return surfaceOfDevice()
}

/** Settles the surface for the life of the page. Runs before anything is mounted. */
export function resolveAndStoreSurface(): Surface {
  const surface = resolveSurface()
  writeHostGlobal('__MORVALEN_SURFACE__', surface)
  return surface
}

export function isMobileSurface(): boolean {
  return resolveSurface() === 'mobile'
}

/** True when the page's address names a surface; resizing then changes nothing. */
function hasSurfaceQuery(): boolean {
  return surfaceOfAddress() !== null
}

function isNarrowTouchDevice(): boolean {
  const matches = (query: string) => typeof matchMedia === 'function' && matchMedia(query).matches
  const hasTouchOnly = matches('(pointer: coarse)') || matches('(hover: none)')
  if (!hasTouchOnly && !(globalThis.navigator?.maxTouchPoints > 0)) return false
  const { width, height } = globalThis.screen ?? {}
  // A phone stays one when it is turned, and most then give their longer side as the width. A missing or zero size says nothing.
  if (hasTouchOnly && height && height <= phoneLimit) return true
  return Math.min(window.innerWidth || Infinity, width || Infinity) <= narrowLimit
}

function surfaceOfDevice(): Surface {
  return isNarrowTouchDevice() ? 'mobile' : 'desktop'
}

function surfaceOfAddress(): Surface | null {
  return asSurface(new URLSearchParams(globalThis.location?.search).get('surface'))
}

function asSurface(value: unknown): Surface | null {
  return value === 'mobile' || value === 'desktop' ? value : null
}

/**
 * Loads the page again when a browser window has come to need the other surface, once `untilReady` has settled. Answers the function that
 * stops it.
 */
export function reloadOnSurfaceChange(untilReady: () => Promise<void>): () => void {
  if (typeof window === 'undefined' || !isWebRuntime() || hasSurfaceQuery()) return () => {}
  let timer: ReturnType<typeof setTimeout> | undefined
  let isWaiting = false
  let isStopped = false
  const isOther = () => {
    const shown = readHostGlobal('__MORVALEN_SURFACE__')
    return Boolean(shown) && shown !== surfaceOfDevice()
  }
  const compare = async () => {
    if (isWaiting || !isOther()) return
    isWaiting = true
    await untilReady()
    isWaiting = false
    // Somebody may have turned the device back.
    if (!isStopped && isOther()) window.location.reload()
  }
  const onResize = () => {
    clearTimeout(timer)
    timer = setTimeout(() => void compare(), reloadDelay)
  }
  window.addEventListener('resize', onResize)
  return () => {
    isStopped = true
    clearTimeout(timer)
    window.removeEventListener('resize', onResize)
  }
}

/** What kind of client asks, as the settings calls tell the server. */
export function settingsClientKind(): 'web' | 'desktop' | 'vscode' | 'mobile' {
  try {
    if (isVSCodeWebView()) return 'vscode'
    if (isDesktopShell()) return 'desktop'
    return isPhoneShell() || isMobileSurface() ? 'mobile' : 'web'
  } catch {
    return 'web'
  }
}
