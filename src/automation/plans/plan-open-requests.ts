/*
 * Listens to app events for as long as it is mounted and turns requests to open a plan into a call
 * that opens it in the context panel.
 */
import { useEffect } from 'react'
import { findPlaceForAgent } from '../../sessions/directories/place-for-agent'
import { showForAgent } from '../../shell/context-panel/show-for-agent'
import { useUIStore } from '../../shell/ui-store'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'

/** Opens the plans that the agent wants to show. */
export function PlanOpenRequests(): null {
  useEffect(
    () =>
      subscribeAppEvents((event) => {
        if (event.type !== 'plan-open-request') return
        const place = findPlaceForAgent(event)
        // A request that belongs to no place has no directory to open in, so it is dropped.
        if (!place) return
        const { title, projectId, planId } = event
        showForAgent(title, place, ({ reveal }) =>
          useUIStore.getState().openProjectKnowledgePlan(place.directory, projectId, planId, { label: title, reveal }),
        )
      }),
    [],
  )
  return null
}
