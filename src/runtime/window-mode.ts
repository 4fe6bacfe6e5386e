import { useSyncExternalStore } from 'react'
import { followMediaQueries } from './media-queries'

// How the window is shown: installed, or in a browser tab.

const installedModes = ['standalone', 'minimal-ui', 'fullscreen', 'window-controls-overlay'].map(displayMode)

function displayMode(mode: string): string {
  return `(display-mode: ${mode})`
}

function matchesAny(queries: string[]): boolean {
  // Home-screen applications on iOS tell it in their own way.
  return queries.some((query) => matchMedia(query).matches) || (navigator as Navigator & { standalone?: boolean }).standalone === true
}

/** True when the page runs as an installed web application, false in a browser tab. */
export function useInstalledAppMode(): boolean {
  return useSyncExternalStore(subscribeInstalled, () => matchesAny(installedModes))
}

function subscribeInstalled(changed: () => void): () => void {
  return followMediaQueries(installedModes, changed, ['appinstalled', 'focus'])
}
