/*
 * Tries the ways to a server in turn and moves the window by the first one that answers: the
 * direct address, then the relay. The local server takes a branch of its own. Time passes while
 * probes and tokens are awaited, so the choice is checked again before the window's route is set,
 * and a newer choice or an aborted signal ends the run as "superseded".
 */
import { setRuntimeEndpoint } from '../endpoint'
import type { DesktopHost } from './desktop-hosts'
import { hostApiUrl, isRelayOnly, normalizeHostUrl } from './host-addresses'
import { hostProbeCache } from './host-probe-cache'
import { beginHostChoice, connectDirectly, connectThroughRelay } from './host-routes'
import { scheduleRelayLanUpgrade } from './keep-route'
import { getLocalClientToken, returnToLocalRuntime } from './local-host'
import { type HostProbeResult, isUsableStatus, probeDesktopHost, probeRelayHost } from './probes'

/** "superseded": it was cancelled, or another server was chosen meanwhile. The window is where that choice has brought it. */
export type SwitchOutcome = 'switched' | 'superseded' | 'unreachable' | 'relay-limit'

/** Brings the window to another server, if that answers. Closing whatever waits for it aborts the signal. */
export async function switchToHost(host: DesktopHost, { signal }: { signal?: AbortSignal } = {}): Promise<SwitchOutcome> {
  const isNewest = beginHostChoice()
  const isWanted = () => isNewest() && !signal?.aborted
  if (host.id === 'local') return switchToLocal(host, isWanted)

  const { clientToken, requestHeaders, relay } = host
  let result: HostProbeResult = { status: 'unreachable', latencyMs: 0 }
  const address = isRelayOnly(host) ? null : normalizeHostUrl(hostApiUrl(host))
  if (address) {
    // A probe that rejects counts as unreachable, so the relay still gets its turn.
    result = await probeDesktopHost(address, { clientToken, requestHeaders, expectedServerId: relay?.serverId }).catch(() => result)
    hostProbeCache.recordProbe(host.id, result)
    if (!isWanted()) return 'superseded'
    if (isUsableStatus(result.status)) {
      connectDirectly(host, address)
      return 'switched'
    }
  }
  if (!relay) return 'unreachable'
  const { tunnel, ...relayed } = await probeRelayHost(relay, { clientToken, requestHeaders, keepTunnel: true })
  // An unreachable relay is not recorded: what the direct probe has just stored for this host
  // stays in the cache.
  if (relayed.status !== 'unreachable') hostProbeCache.recordProbe(host.id, relayed.status === 'ok' ? { ...relayed, via: 'relay' } : relayed)
  if (!isWanted()) {
    // `keepTunnel` left the tunnel open for `connectThroughRelay`, which is not called on this
    // path, so it has to be closed here.
    tunnel?.close()
    return 'superseded'
  }
  if (relayed.status === 'relay-limit') return 'relay-limit'
  if (!isUsableStatus(relayed.status)) return 'unreachable'
  connectThroughRelay(host, tunnel)
  scheduleRelayLanUpgrade(host.id)
  return 'switched'
}

async function switchToLocal({ url }: DesktopHost, isWanted: () => boolean): Promise<SwitchOutcome> {
  const clientToken = await getLocalClientToken()
  if (!isWanted()) return 'superseded'
  if (await returnToLocalRuntime()) return 'switched'
  // Another server may have been chosen during the failed return, and setting the endpoint now
  // would override it.
  if (!isWanted()) return 'superseded'
  setRuntimeEndpoint({ apiBaseUrl: url, clientToken, runtimeKey: 'local' })
  return 'switched'
}
