import type { GlobalSessionsState } from '../../sessions/lists/global-sessions'
import type { ChildStoreRegistry } from '../../sync/directories/child-store-registry'
import type { SidebarGroupStatus } from './sidebar-group'

export type StatusSources = Pick<GlobalSessionsState, 'hasLoaded' | 'status'> & {
  childStores: Pick<ChildStoreRegistry, 'getBootstrapState' | 'getBootstrapFailure' | 'getInitializationState' | 'getInitializationFailure'>
  /** The system has a picker that grants access to a folder. */
  canGrantAccess: boolean
}

/** `directory`: the folder that the group depends on. Without one it is ready once all sessions were listed. */
export function resolveGroupStatus(directory: string | null, sources: StatusSources): SidebarGroupStatus {
  const { childStores, hasLoaded, status, canGrantAccess } = sources
  const bootstrap = directory && childStores.getBootstrapState(directory)
  if (directory && (bootstrap === 'failed' || childStores.getInitializationState(directory) === 'failed')) {
    const reason = bootstrap === 'failed' ? childStores.getBootstrapFailure(directory) : childStores.getInitializationFailure(directory)
    if (reason === 'os-permission') return { state: 'permission-denied', directory, canGrantAccess }
    return { state: bootstrap === 'failed' ? 'load-failed' : 'initialization-failed', directory, canGrantAccess: false }
  }
  if (hasLoaded || bootstrap === 'complete') return { state: 'ready', directory, canGrantAccess: false }
  return { state: status === 'error' ? 'load-failed' : 'loading', directory: null, canGrantAccess: false }
}
