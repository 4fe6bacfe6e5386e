import { relayCloseCodes } from '../contract/relay'
import { getRelayTunnel, onRuntimeEndpointChanged, onRuntimeRouteChanged } from './endpoint'
import type { RelayTunnelStatus } from './transport'

/** Follows whatever tunnel the window has; null: none. Tells at once, too. */
export function subscribeRelayTunnelStatus(listener: (status: RelayTunnelStatus | null) => void): () => void {
  let stopTunnel = () => {}
  const follow = () => {
    stopTunnel()
    const tunnel = getRelayTunnel()
    stopTunnel = tunnel?.subscribeStatus(listener) ?? (() => {})
    listener(tunnel?.getStatus() ?? null)
  }
  const stops = [onRuntimeEndpointChanged(follow), onRuntimeRouteChanged(follow)]
  follow()
  return () => {
    stopTunnel()
    for (const stop of stops) stop()
  }
}

/** The relay takes no more devices for this server. It may well be reached another way. */
export function isRelayLimitStatus({ terminal, closeCode }: RelayTunnelStatus): boolean {
  return terminal === true && closeCode === relayCloseCodes.tooManyClients
}
