import { parseUrl } from '../lib/parse-url'
import { runtimeState } from './endpoint-state'
import { readHostText } from './host-globals'
import { isDesktopShell, isPhoneShell } from './platform'
import { isLoopbackHost, pageOrigin } from './server-address'

/**
 * Whether the window's server runs on the device that shows this page. Only then do its folders, its programs and the
 * addresses that it prints exist here, too: elsewhere "localhost:5173" is another program, or none.
 */
export function isServerOnThisDevice(): boolean {
  const { apiBaseUrl, runtimeKey, relayTunnel, sshForwarded } = runtimeState()
  // Servers behind the relay or SSH are reached under an address of this device.
  if (relayTunnel || sshForwarded || isPhoneShell()) return false
  if (runtimeKey === 'local') return true
  const server = parseUrl(apiBaseUrl) ?? parseUrl(pageOrigin())
  if (!server) return false
  const own = parseUrl(readHostText('__MORVALEN_LOCAL_ORIGIN__'))
  // Behind any other port of this device may be a way to another one. In client mode the desktop application has no server of its own.
  return own ? isSameServer(own, server) : !isDesktopShell() && isLoopbackHost(server.hostname)
}

function isSameServer(one: URL, other: URL): boolean {
  if (one.origin === other.origin && one.origin !== 'null') return true
  const portOf = ({ port, protocol }: URL) => port || (protocol === 'https:' ? '443' : '80')
  return one.protocol === other.protocol && portOf(one) === portOf(other) && isLoopbackHost(one.hostname) && isLoopbackHost(other.hostname)
}
