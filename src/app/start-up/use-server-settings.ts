import { useEffect } from 'react'
import { useConfigStore } from '../../config/config-store'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { syncSettings } from '../../shell/preferences/settings-sync'

/** The page's start has asked for the settings. Here they are asked for again: at another server, and where that failed. */
export function useServerSettings(runtimeGeneration: number): void {
  useEffect(() => {
    if (runtimeGeneration > 0) void syncSettings({ bootstrap: false })
  }, [runtimeGeneration])

  const isConnected = useConfigStore((state) => state.isConnected)
  const hasFailed = useProjectsStore((state) => state.serverSnapshotFailed)
  useEffect(() => {
    if (isConnected && hasFailed) void syncSettings()
  }, [isConnected, hasFailed])
}
