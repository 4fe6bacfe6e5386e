import {
  changeRuntimeRoute,
  disconnectedRuntimeKey,
  getApiBaseUrl,
  getRelayTunnel,
  getRuntimeKey,
  isSshForwarded,
  type RuntimeRoute,
  setRuntimeEndpoint,
} from '../endpoint'
import { adoptRelayTunnel } from '../relay/runtime-tunnel'
import type { RelayTunnelClient } from '../relay/relay-tunnel-client'
import { nowhere, pageOrigin } from '../server-address'
import { isCurrentHost, noteCurrentHost } from './current-host'
import type { DesktopHost } from './desktop-hosts'
import { hostApiUrl, hostRuntimeKey } from './host-addresses'

/** Works with a saved server from now on, which must have said who it is at this address. */
export function connectDirectly(host: DesktopHost, address = hostApiUrl(host)): void {
  const { clientToken, requestHeaders, sshForwarded } = host
  take(host, { apiBaseUrl: address, clientToken, requestHeaders, sshForwarded: sshForwarded ?? false })
}

/** Connects through the relay. `tunnel`: one that is open already. */
export function connectThroughRelay(host: DesktopHost, tunnel?: RelayTunnelClient): void {
  if (!host.relay) return
  if (tunnel && isOtherServer(host)) tunnel.close()
  else if (tunnel) adoptRelayTunnel(tunnel)
  take(host, { apiBaseUrl: pageOrigin(), clientToken: host.clientToken, relay: host.relay })
}

/** A window that works with this server already changes only the way, and nobody who works in it notices. */
function take(host: DesktopHost, route: RuntimeRoute): void {
  if (isOtherServer(host)) return
  if (isCurrentHost(host)) return changeRuntimeRoute(route)
  setRuntimeEndpoint({ ...route, runtimeKey: hostRuntimeKey(host.id) })
  noteCurrentHost(host)
}

/**
 * Somebody has saved another server in the place of the window's own. What shows here is not for that one, nor what is kept under their
 * common id: the window stays where it is.
 */
export function isOtherServer(host: DesktopHost): boolean {
  return getRuntimeKey() === hostRuntimeKey(host.id) && !isCurrentHost(host)
}

export function isConnectedThroughRelay(host: DesktopHost): boolean {
  return isCurrentHost(host) && getRelayTunnel() !== null
}

/** The window stays with its server, but sends nothing until there is a sure way to it again. */
export function cutOff(): void {
  if (!isCutOff()) changeRuntimeRoute({ apiBaseUrl: nowhere, sshForwarded: isSshForwarded() })
}

/** For phones, which can do without: the window asks for a server then. */
export function leaveServer(): void {
  setRuntimeEndpoint({ apiBaseUrl: nowhere, runtimeKey: disconnectedRuntimeKey })
}

export function isCutOff(): boolean {
  return getApiBaseUrl() === nowhere
}
