/*
 * Turns each 'file-open-request' event into a file tab of the context panel. A request goes
 * through only while a file surface is registered and a place is found for its agent; otherwise it
 * is dropped, not kept for later.
 */
import { useEffect } from 'react'
import { pathBaseName } from '../../lib/paths'
import { findPlaceForAgent } from '../../sessions/directories/place-for-agent'
import { useContextSurfaceViews } from '../../shell/context-panel/context-surface-views'
import { showForAgent } from '../../shell/context-panel/show-for-agent'
import { useUIStore } from '../../shell/ui-store'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'

/** Opens the files that the server asks this window to show, an agent's tool for instance. */
export function useFileOpenRequests(): void {
  // The unsubscribe function doubles as the effect's cleanup. The stores are read when an event
  // arrives, so no dependency is needed.
  useEffect(() => {
    return subscribeAppEvents((event) => {
      if (event.type !== 'file-open-request' || !useContextSurfaceViews.getState().surfaces.file) return
      const place = findPlaceForAgent(event)
      if (!place) return
      const tab = { mode: 'file', targetPath: event.path } as const
      showForAgent(pathBaseName(event.path), place, (options) => useUIStore.getState().openContextPanelTab(place.directory, tab, options))
    })
  }, [])
}
