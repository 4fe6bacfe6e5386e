import { useEffect } from 'react'
import { useUIStore } from '../../shell/ui-store'
import { subscribeAppEvents } from '../../sync/events/app-event-stream'
import { useScopeProject } from './use-scope-project'

/** Reads what the agent remembers of a project, and of all. `maxAgeMs`: a younger copy is good enough. */
export type RefreshAgentMemory = (projectPath: string | null, options?: { maxAgeMs: number }) => void

const freshFor = 60_000

let refreshMemory: RefreshAgentMemory | null = null

/** The room that holds the agent's memory enters here how it is read. */
export function enterAgentMemory(refresh: RefreshAgentMemory): void {
  refreshMemory = refresh
}

/** Keeps the agent's memory of the folder's project up to date while the component is mounted. */
export function useAgentMemoryRefresh(directory: string | null | undefined): void {
  const isEnabled = useUIStore((state) => state.agentMemoryAvailable && state.agentMemoryToolEnabled)
  const projectPath = useScopeProject(directory)?.path ?? null
  useEffect(() => {
    if (!isEnabled || !refreshMemory) return
    refreshMemory(projectPath, { maxAgeMs: freshFor })
    return subscribeAppEvents(({ type }) => {
      if (type === 'agent-memory-changed') refreshMemory?.(projectPath)
    })
  }, [isEnabled, projectPath])
}
