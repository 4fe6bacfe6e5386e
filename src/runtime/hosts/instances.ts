import { isUrlWithinBase } from '../../lib/url-within-base'
import { getApiBaseUrl, getRelayTunnel, getRuntimeKey } from '../endpoint'
import { readHostText } from '../host-globals'
import { isDesktopShell, isPhoneShell } from '../platform'
import { originOf, pageOrigin } from '../server-address'
import { isCurrentHost } from './current-host'
import type { DesktopHost, HostList } from './desktop-hosts'
import { hostApiUrl, hostDisplayLabel, hostRuntimeKey, normalizeHostUrl } from './host-addresses'

/** The server a window works with, as people know it. */
export type Instance = { id: string; label: string; url: string }

/** The address of this computer's own server, until the shell names it. */
export function initialLocalOrigin(): string {
  return originOf(readHostText('__MORVALEN_LOCAL_ORIGIN__')) ?? pageOrigin()
}

/** In client mode this computer's own server does not run. Whoever wants to work with it starts it with `restartWith`. */
export function isLocalServerStopped({ localOrigin }: Pick<HostList, 'localOrigin'>): boolean {
  return isDesktopShell() && !localOrigin && !readHostText('__MORVALEN_LOCAL_ORIGIN__')
}

/** All servers that a window can work with. A phone has none of its own, and names the one that was used last first. */
export function withLocalInstance(hosts: readonly DesktopHost[], localOrigin: string): DesktopHost[] {
  if (isPhoneShell()) return hosts.toSorted((one, other) => (other.usedAt ?? 0) - (one.usedAt ?? 0))
  return [{ id: 'local', label: 'Local', url: localOrigin }, ...hosts.filter(({ id }) => id !== 'local')]
}

export function resolveCurrentInstance(hosts: readonly DesktopHost[]): Instance {
  const page = pageOrigin()
  const localUrl = hosts.find(({ id }) => id === 'local')?.url ?? initialLocalOrigin()
  const local = { id: 'local', label: 'Local', url: normalizeHostUrl(localUrl) ?? localUrl }
  const saved = hosts.filter(({ id }) => id !== 'local')
  const describe = ({ id, label, url }: DesktopHost, address: string) => ({ id, label, url: normalizeHostUrl(address) ?? url })

  // The key says it, whatever the way: through the relay the address is that of the page.
  const chosen = saved.find((host) => hostRuntimeKey(host.id) === getRuntimeKey() && isCurrentHost(host))
  if (chosen) return chosen.relay ? { id: chosen.id, label: chosen.label, url: chosen.url } : describe(chosen, hostApiUrl(chosen))
  if (getRuntimeKey() === 'local') return local
  if (getRelayTunnel()) return { id: 'custom', label: 'Instance', url: '' }
  // Without one the server is that of the page.
  const address = getApiBaseUrl() || page
  if (isUrlWithinBase(address, local.url)) return local
  const others = saved.filter(({ sshForwarded }) => !sshForwarded)
  const reached =
    saved.find(isCurrentHost) ??
    others.find((host) => isUrlWithinBase(address, hostApiUrl(host))) ??
    others.find(({ url }) => isUrlWithinBase(address, url))
  if (reached) return describe(reached, hostApiUrl(reached))
  if (address.startsWith('morvalen-ui:')) return local
  const url = normalizeHostUrl(address) ?? address
  return { id: 'custom', label: hostDisplayLabel(url) || 'Instance', url }
}
