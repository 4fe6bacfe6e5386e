import { isMobileSurface } from '../../runtime/surface'
import { useUIStore } from '../../shell/ui-store'
import { lateView } from '../../ui/late-view'

// What only a window with panels draws, with the dragging that belongs to it.

export const RailButtons = lateView(() => import('./rail/context-rail-buttons').then((module) => module.RailButtons), {
  isInFirstPicture: true,
})
export const ContextPanel = lateView(() => import('./context-panel').then((module) => module.ContextPanel), { isInFirstPicture: true })
export const ContextZoneHeader = lateView(() => import('./zones/context-zone-header').then((module) => module.ContextZoneHeader))

/** Fetches what a window needs that begins with panels. The buttons of the rail have their place kept, and may come a moment later. */
export async function fetchPanels(): Promise<void> {
  // On phones they lead everywhere.
  if (isMobileSurface()) void RailButtons.load()
  const hasTabs = Object.values(useUIStore.getState().contextPanelByDirectory).some(({ tabs }) => tabs.length > 0)
  if (hasTabs) await Promise.all([ContextPanel.load(), ContextZoneHeader.load()])
}
