import { pause } from '../../lib/pause'
import { recordConnectionDebug } from '../connection-log'
import { disconnectedRuntimeKey, onRuntimeEndpointChanged, setRuntimeEndpoint } from '../endpoint'
import { captureRuntime } from '../runtime-guard'
import { nowhere } from '../server-address'
import { currentHostId, isCurrentHost } from './current-host'
import { readDesktopHosts } from './desktop-hosts'
import { findUsableAddress } from './find-way'
import { hostRuntimeKey, hostServerId } from './host-addresses'
import { connectDirectly, isCutOff } from './host-routes'
import { takeTokenLater } from './late-token'
import { lastServerKey, noteLastServer } from './phone-keeper'
import { reconnectRelayHost } from './reconnect-relay-host'

const patience = 2_500

/** How a phone begins. Where no server was used yet, the window asks for one. */
export async function connectToLastServer(): Promise<void> {
  onRuntimeEndpointChanged(({ runtimeKey, previousRuntimeKey }) => {
    recordConnectionDebug('server:changed', { from: previousRuntimeKey, to: runtimeKey })
    const id = currentHostId()
    if (id) noteLastServer(id)
    // Whoever has left their server may not get past it.
    else if (runtimeKey === disconnectedRuntimeKey) localStorage.removeItem(lastServerKey)
  })
  const runtime = captureRuntime()
  const { hosts, defaultHostId } = await readDesktopHosts()
  const host = hosts.find(({ id }) => id === defaultHostId)
  recordConnectionDebug('start', { servers: hosts.length, hasLast: host !== undefined, hasToken: Boolean(host?.clientToken) })
  // The window doesn't wait for ever for the phone's store of secrets: somebody may have chosen a server without it.
  if (!host || !runtime.isCurrent()) return
  if (!host.clientToken) takeTokenLater(host)
  if (host.relay) return reconnectRelayHost(host.id)
  // Without knowing who it is, nobody could tell it from another one later either.
  if (!hostServerId(host)) return connectDirectly(host)
  const probe = findUsableAddress(host)
  const address = await Promise.race([probe, pause(patience)])
  if (!runtime.isCurrent()) return
  if (address) return connectDirectly(host, address)
  // What the window knows of it shows all the same, and the way to it is looked for again and again.
  setRuntimeEndpoint({ apiBaseUrl: nowhere, runtimeKey: hostRuntimeKey(host.id) })
  void probe.then((lateAddress) => lateAddress && isCurrentHost(host) && isCutOff() && connectDirectly(host, lateAddress))
}
