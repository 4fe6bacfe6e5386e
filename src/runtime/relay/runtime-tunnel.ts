import { getRelayTunnel } from '../endpoint'
import { registerRelayTunnels, type RelayDescriptor } from '../transport'
import { RelayTunnelClient } from './relay-tunnel-client'

// The tunnel that the window's requests take. Whoever loads this file can choose a way through the relay.

let handedOver: RelayTunnelClient | null = null

/** The window's next way through this relay takes an open tunnel and makes no new one. */
export function adoptRelayTunnel(tunnel: RelayTunnelClient): void {
  if (handedOver !== tunnel) handedOver?.close()
  handedOver = tunnel
}

/** The window's tunnel, when it leads to this server. */
function findSharedRelayTunnel(relay: RelayDescriptor): RelayTunnelClient | null {
  const tunnel = getRelayTunnel()
  return tunnel instanceof RelayTunnelClient && leadsTo(tunnel, relay) ? tunnel : null
}

registerRelayTunnels((relay) => {
  const adopted = handedOver
  handedOver = null
  if (adopted && leadsTo(adopted, relay)) return adopted
  adopted?.close()
  return findSharedRelayTunnel(relay) ?? new RelayTunnelClient(relay)
})

function leadsTo({ options, isClosed }: RelayTunnelClient, { relayUrl, serverId, hostEncPubJwk: { x, y } }: RelayDescriptor): boolean {
  const key = options.hostEncPubJwk
  return !isClosed && options.relayUrl === relayUrl && options.serverId === serverId && key.x === x && key.y === y
}
