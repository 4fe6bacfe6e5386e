import { useUIStore } from '../../shell/ui-store'
import { lateView } from '../../ui/late-view'
import { readVisibleRailSurfaces } from './rail-surfaces'

// What only a window with panels draws, with the dragging that belongs to it.

export const RailButtons = lateView(() => import('./context-rail-buttons').then((module) => module.RailButtons))
export const ContextZoneHeader = lateView(() => import('./context-zone-header').then((module) => module.ContextZoneHeader))

/** Fetches those of them that the window begins with. */
export async function fetchPanelsOf(directory: string): Promise<void> {
  const hasTabs = Object.values(useUIStore.getState().contextPanelByDirectory).some(({ tabs }) => tabs.length > 0)
  await Promise.all([hasTabs && ContextZoneHeader.load(), readVisibleRailSurfaces(directory).length > 0 && RailButtons.load()])
}
