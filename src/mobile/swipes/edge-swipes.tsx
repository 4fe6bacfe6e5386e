import { useEffect } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { operatingSystem } from '../../runtime/platform'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { contextPanelDirectoryKey, getActiveZoneTab } from '../../shell/context-panel/context-panel'
import { closeTopLayer, countOpenLayers } from '../../shell/history-places'
import { countStepsOutOfSettings } from '../../shell/settings-steps'
import { useUIStore } from '../../shell/ui-store'
import { consumeOverlayBack } from '../../ui/dialogs/overlay-stack'
import { showSessions } from '../shell/show-sessions'
import { classifyEdgeTouch, type Edge, findEdge, isSwipe, listScrollers } from './edge-swipe'

/** A finger from the side where lines begin leads back, or to the sessions; from the other side to the panel that was open last. */
export function EdgeSwipes() {
  const startEdge = useI18n().direction === 'rtl' ? 'right' : 'left'
  useEffect(() => watchSwipes((edge) => (edge === startEdge ? goBack() : openLastPanel())), [startEdge])
  return null
}

function goBack(): void {
  if (useUIStore.getState().isSettingsDialogOpen && countStepsOutOfSettings() > 0) return history.back()
  if (closeTopLayer() || consumeOverlayBack()) return
  showSessions()
}

function openLastPanel(): void {
  const directory = getChatDirectory()
  const { isSettingsDialogOpen, contextPanelByDirectory, contextSurfaceZones, showContextSurface } = useUIStore.getState()
  if (!directory || isSettingsDialogOpen || countOpenLayers() > 0) return
  const panel = contextPanelByDirectory[contextPanelDirectoryKey(directory)]
  showContextSurface(directory, (panel && getActiveZoneTab(panel, contextSurfaceZones, 'right')?.mode) ?? 'git')
}

/** Sheets lie outside of it: they are drawn away downwards, and the rows in them are pushed aside. */
const swipedPlaces = '.mv-main-layout, [data-slot="dialog-content"]'

/** What the finger moves itself: a diagram that is larger than its place, rows of the sidebar, the borders of panels, and sliders. */
const movedByFinger = '[data-mermaid-zoomed], .mv-reveal-row, [role="separator"], input[type="range"]'

const isSelecting = () => getSelection()?.isCollapsed === false

/** Answers how to stop. */
function watchSwipes(act: (edge: Edge) => void): () => void {
  const stopped = new AbortController()
  const options = { signal: stopped.signal, passive: true }
  const isAndroid = operatingSystem() === 'android'
  let swipe: { edge: Edge; touch: ReturnType<typeof classifyEdgeTouch>; x: number; y: number } | null = null
  const forget = () => {
    swipe = null
  }
  document.addEventListener(
    'touchstart',
    ({ touches, target }) => {
      forget()
      const [finger] = touches
      const place = target instanceof Element && !target.closest(movedByFinger) ? target.closest(swipedPlaces) : null
      if (!place || !finger || touches.length > 1 || isSelecting()) return
      const edge = findEdge(finger.clientX, window.innerWidth, isAndroid)
      if (edge)
        swipe = { edge, touch: classifyEdgeTouch(listScrollers(target as Element, place), edge), x: finger.clientX, y: finger.clientY }
    },
    options,
  )
  document.addEventListener(
    'touchend',
    ({ changedTouches: [finger], defaultPrevented }) => {
      const started = swipe
      forget()
      // The terminal has taken the finger for its own: it marks text there.
      if (!started || !finger || defaultPrevented || isSelecting()) return
      if (isSwipe(started.edge, started.touch, { x: finger.clientX - started.x, y: finger.clientY - started.y })) act(started.edge)
    },
    options,
  )
  document.addEventListener('touchcancel', forget, options)
  return () => stopped.abort()
}
