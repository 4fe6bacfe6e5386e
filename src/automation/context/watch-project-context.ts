import { useEffect } from 'react'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'
import { followStream } from '../../sync/events/event-followers'
import { emptyEntry, type ProjectContextEntry, projectContextOf, useProjectContextStore } from './project-context-store'

/** Calls `reload` now, and whenever the project's notes, to-dos or plans may have changed. A hidden page waits until it is seen. */
export function watchProjectContext(projectId: string, reload: () => Promise<unknown>): () => void {
  let isDue = false
  let isReloading = false
  async function look(): Promise<void> {
    isDue = true
    if (isReloading) return
    isReloading = true
    while (isDue && !document.hidden) {
      isDue = false
      await reload().catch(() => {})
    }
    isReloading = false
  }
  const lookIfDue = () => isDue && void look()
  const stops = [
    subscribeAppEvents((event) => event.type === 'project-context-changed' && event.projectId === projectId && void look()),
    followStream(({ type }) => type === 'connected' && void look()),
    () => document.removeEventListener('visibilitychange', lookIfDue),
  ]
  document.addEventListener('visibilitychange', lookIfDue)
  void look()
  return () => {
    isDue = false
    stops.forEach((stop) => stop())
  }
}

/** The project's notes, to-dos and plans, up to date for as long as the component is mounted. */
export function useProjectContext(projectId: string, isWatched = true): ProjectContextEntry {
  useEffect(() => {
    if (isWatched) return watchProjectContext(projectId, () => projectContextOf(projectId).load())
  }, [projectId, isWatched])
  return useProjectContextStore(({ entries }) => entries[projectId]) ?? emptyEntry
}
