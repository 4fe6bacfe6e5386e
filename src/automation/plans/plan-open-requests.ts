import { useEffect } from 'react'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { showForAgent } from '../../shell/context-panel/show-for-agent'
import { useUIStore } from '../../shell/ui-store'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'

/** Opens the plans that the agent wants to show. */
export function PlanOpenRequests(): null {
  useEffect(
    () =>
      subscribeAppEvents((event) => {
        if (event.type !== 'plan-open-request') return
        const shown = getChatDirectory()
        const directory = event.directory || shown
        if (!directory) return
        const { title, projectId, planId } = event
        showForAgent(title, { directory, shown }, ({ reveal }) =>
          useUIStore.getState().openProjectKnowledgePlan(directory, projectId, planId, { label: title, reveal }),
        )
      }),
    [],
  )
  return null
}
