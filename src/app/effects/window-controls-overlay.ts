import { useInsertionEffect } from 'react'
import { isDesktopShell, isWebRuntime, operatingSystem } from '../../runtime/platform'

// An installed web application can draw into its own title bar, and the desktop application does. Style sheets learn here how much
// of it the system's buttons take, as variables that are 0 px everywhere else.

type TitlebarOverlay = EventTarget & { visible: boolean; getTitlebarAreaRect(): DOMRect }

const isOverlayShown = '(display-mode: window-controls-overlay)'
const isFullScreen = '(display-mode: fullscreen)'
const nothing = { '--mv-wco-left-inset': 0, '--mv-wco-right-inset': 0, '--mv-wco-titlebar-height': 0 }

/** On macOS the system keeps its three buttons in windows without a frame, unless they fill the screen. */
const macButtons = { ...nothing, '--mv-wco-left-inset': 88 }

export function measureSystemButtons(overlay?: TitlebarOverlay): typeof nothing {
  if (isDesktopShell()) return operatingSystem() === 'darwin' && !matchMedia(isFullScreen).matches ? macButtons : nothing
  if (!overlay?.visible || !matchMedia(isOverlayShown).matches) return nothing
  const { x, width, height } = overlay.getTitlebarAreaRect()
  return {
    '--mv-wco-left-inset': x,
    '--mv-wco-right-inset': window.innerWidth - (x + width),
    '--mv-wco-titlebar-height': height,
  }
}

function write(geometry: typeof nothing): void {
  for (const [name, value] of Object.entries(geometry)) {
    document.documentElement.style.setProperty(name, `${Number.isFinite(value) ? Math.max(0, Math.round(value)) : 0}px`)
  }
}

export function useWindowControlsOverlay(): void {
  // Before anything measures itself.
  useInsertionEffect(() => {
    if (!isWebRuntime() && !isDesktopShell()) return
    const overlay = (navigator as Navigator & { windowControlsOverlay?: TitlebarOverlay }).windowControlsOverlay
    const update = () => write(measureSystemButtons(overlay))
    const stopped = new AbortController()
    const { signal } = stopped
    window.addEventListener('resize', update, { signal })
    window.addEventListener('focus', update, { signal })
    for (const query of [isOverlayShown, isFullScreen]) matchMedia(query).addEventListener('change', update, { signal })
    overlay?.addEventListener('geometrychange', update, { signal })
    update()
    return () => {
      stopped.abort()
      write(nothing)
    }
  }, [])
}
