import { useSyncExternalStore } from 'react'
import { followMediaQueries } from './media-queries'

// How the window is shown: installed or in a browser tab, upright or not, with room for panels or without.

const installedModes = ['standalone', 'minimal-ui', 'fullscreen', 'window-controls-overlay'].map(displayMode)
const landscape = '(orientation: landscape)'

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

export function useOrientation(): 'landscape' | 'portrait' {
  return useSyncExternalStore(subscribeOrientation, () => (matchMedia(landscape).matches ? 'landscape' : 'portrait'))
}

function subscribeOrientation(changed: () => void): () => void {
  return followMediaQueries([landscape], changed, [])
}

// ---- tablet layout

export type TabletLayout = {
  /** Sessions stand beside the chat. */
  enabled: boolean
  /** The side panels fit beside the chat, too. */
  roomyForPanels: boolean
}

let tabletLayout: TabletLayout = { enabled: false, roomyForPanels: false }

/** The layout as the window is now; the same object while nothing about it changes. */
function getTabletLayoutSnapshot(): TabletLayout {
  const isTouch = matchMedia('(pointer: coarse)').matches || navigator.maxTouchPoints > 0
  // A phone on its side is wide enough, but not high enough.
  const enabled = isTouch && window.innerWidth >= 768 && window.innerHeight >= 600
  const roomyForPanels = enabled && window.innerWidth >= 1024 && matchMedia(landscape).matches
  if (enabled !== tabletLayout.enabled || roomyForPanels !== tabletLayout.roomyForPanels) {
    tabletLayout = { enabled, roomyForPanels }
  }
  return tabletLayout
}

export function useTabletLayout(): TabletLayout {
  return useSyncExternalStore(subscribeTabletLayout, getTabletLayoutSnapshot)
}

function subscribeTabletLayout(changed: () => void): () => void {
  return followMediaQueries([landscape], changed)
}
