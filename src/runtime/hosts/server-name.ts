/*
 * Finds the name to show for the server of this window: the label of the saved host that is the
 * current instance, else the host of its address, or a fixed name while a relay tunnel is in use.
 */
import { parseUrl } from '../../lib/parse-url'
import { getApiBaseUrl, getRelayTunnel } from '../endpoint'
import { pageOrigin } from '../server-address'
import { readDesktopHosts } from './desktop-hosts'
import { hasHostKeeper } from './host-keeper'
import { initialLocalOrigin, resolveCurrentInstance, withLocalInstance } from './instances'

export function serverNameByAddress(): string {
  return getRelayTunnel() ? 'Morvalen' : (parseUrl(getApiBaseUrl() || pageOrigin())?.host ?? 'Morvalen')
}

/** The server of this window as the user has named it, else its address. */
export async function readServerName(): Promise<string> {
  if (!hasHostKeeper()) return serverNameByAddress()
  const { hosts, localOrigin = initialLocalOrigin() } = await readDesktopHosts()
  const { id } = resolveCurrentInstance(withLocalInstance(hosts, localOrigin))
  return hosts.find((host) => host.id === id)?.label ?? serverNameByAddress()
}
