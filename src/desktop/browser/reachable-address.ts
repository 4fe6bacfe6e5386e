import { spaceIdOfDirectory } from '../../contract/space-folders'
import { isServerOnThisDevice } from '../../runtime/server-place'
import { isLoopbackUrl } from '../../shell/context-panel/preview-urls'
import { hasDevTunnels } from './dev-tunnels'

// "localhost" is the machine on which the agent works. This device may be another one.

/** Whether what the folder's programs serve on their own machine can be opened on this device. */
export function isOwnMachineReachable(directory: string): boolean {
  return (isServerOnThisDevice() && !spaceIdOfDirectory(directory)) || hasDevTunnels(directory)
}

export type Obstacle = 'other-machine' | 'isolated-space' | 'insecure'

/** Why a page can't be shown; null: nothing speaks against it. `isFramed`: the browser itself shows it, inside this page. */
export function findObstacle(address: string, directory: string, { isFramed = false } = {}): Obstacle | null {
  if (isLoopbackUrl(address)) {
    if (isOwnMachineReachable(directory)) return null
    return spaceIdOfDirectory(directory) ? 'isolated-space' : 'other-machine'
  }
  return isFramed && location.protocol === 'https:' && address.startsWith('http:') ? 'insecure' : null
}
