import { useEffect } from 'react'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { useUIStore } from '../../shell/ui-store'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'
import { isTextEntryTarget } from '../../ui/text-entry'

/** Opens the plans that the agent wants to show. Whoever writes into a panel goes on doing so: the plan then only gets its tab. */
export function PlanOpenRequests(): null {
  useEffect(() => subscribeAppEvents((event) => {
    if (event.type !== 'plan-open-request') return
    const directory = event.directory || getChatDirectory()
    if (!directory) return
    const { isMobile, openProjectKnowledgePlan } = useUIStore.getState()
    const isWriting = isTextEntryTarget(document.activeElement) && (isMobile || document.activeElement?.closest('[data-context-zone]'))
    openProjectKnowledgePlan(directory, event.projectId, event.planId, { label: event.title, reveal: !isWriting })
  }), [])
  return null
}
