import { useMcpConfigStore, whyMcpConfigsFailed } from '../../../config/catalogues/mcp-config-store'
import { useMcpStatusStore } from '../../../config/catalogues/mcp-status-store'
import { useListLoad } from '../kit/lists/use-list-load'

const statusLastsFor = 30_000

function load(directory: string | null): Promise<boolean> {
  void useMcpStatusStore.getState().ensureFresh({ directory, maxAgeMs: statusLastsFor, silent: true })
  return useMcpConfigStore.getState().loadMcpConfigs({ directory })
}

export const refreshMcpStatus = (directory: string | null) => useMcpStatusStore.getState().refresh({ directory, silent: true })

/** The servers of a folder and how they do. Reads both when they are first shown. */
export function useMcpServers(directory: string | null) {
  const servers = useMcpConfigStore((state) => state.getMcpServersForDirectory(directory))
  const statuses = useMcpStatusStore((state) => state.getStatusForDirectory(directory))
  const statusError = useMcpStatusStore((state) => state.getErrorForDirectory(directory))
  /** Every object answers to names like "constructor", and a server may be called that. */
  const statusOf = (name: string) => (Object.hasOwn(statuses, name) ? statuses[name] : undefined)
  return { servers, statusOf, statusError, ...useListLoad(load, directory, whyMcpConfigsFailed) }
}
