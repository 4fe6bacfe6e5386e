import { readDesktopHosts } from '../../runtime/hosts/desktop-hosts'
import { hasRuntimeKey } from '../../runtime/hosts/current-host'
import { initialLocalOrigin, isLocalServerStopped, withLocalInstance } from '../../runtime/hosts/instances'
import { switchToServer } from './switch-server'

/** Moves the window to the server with this key, with which it, or another window, has worked. False: there is no way there now. */
export async function returnToServer(runtimeKey: string): Promise<boolean> {
  const list = await readDesktopHosts().catch(() => null)
  // To start it, the whole application would have to begin anew.
  if (!list || (runtimeKey === 'local' && isLocalServerStopped(list))) return false
  const host = withLocalInstance(list.hosts, list.localOrigin ?? initialLocalOrigin()).find((known) => hasRuntimeKey(known, runtimeKey))
  if (!host) return false
  const { kind } = await switchToServer(host, { isSsh: host.sshForwarded === true, onSshStatus() {} })
  return kind === 'switched'
}
