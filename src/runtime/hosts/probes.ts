import { isRecord } from '../../lib/is-record'
import { pause } from '../../lib/pause'
import { recordConnectionDebug } from '../connection-log'
import { getRelayTunnel } from '../endpoint'
import { isRelayLimitStatus } from '../relay-status'
import { createRelayTunnelClient, type RelayTunnelClient } from '../relay/relay-tunnel-client'
import { originOf } from '../server-address'
import type { RelayDescriptor, RelayTunnel } from '../transport'
import { isCurrentHost } from './current-host'
import type { DesktopHost } from './desktop-hosts'
import { hostApiUrl, hostServerId, isRelayOnly, normalizeHostUrl } from './host-addresses'
import { hasHostKeeper, hostKeeper } from './host-keeper'

const shellStatuses = ['ok', 'auth', 'update-recommended', 'incompatible', 'wrong-service', 'unreachable'] as const
type ShellStatus = (typeof shellStatuses)[number]

/** "auth": somebody has to sign in. "wrong-service": another server answers there. "relay-limit": the relay takes no more devices. */
export type HostStatus = ShellStatus | 'relay-limit'
/** `via`: it was not reached directly. */
export type HostProbeResult = { status: HostStatus; latencyMs: number; via?: 'relay' }

const unreachable = { status: 'unreachable', latencyMs: 0 } as const
const relayProbeTimeout = 10_000
/** For the shell, which asks twice. */
const longestProbe = 12_000

/** Whether a window can work with a server that was found like this. */
export function isUsableStatus(status: HostStatus): boolean {
  return status === 'ok' || status === 'auth' || status === 'update-recommended'
}

type Access = Pick<DesktopHost, 'clientToken' | 'requestHeaders'>

/** Asks the shell, which no browser's rules hold back. `expectedServerId`: no other server learns token and headers. */
export async function probeDesktopHost(
  address: string,
  { clientToken, requestHeaders, expectedServerId }: Access & { expectedServerId?: string } = {},
): Promise<HostProbeResult> {
  if (!hasHostKeeper()) return unreachable
  const probe = hostKeeper().probe({
    url: address,
    ...(clientToken && { clientToken }),
    ...(requestHeaders && Object.keys(requestHeaders).length > 0 && { requestHeaders }),
    ...(expectedServerId && { expectedServerId }),
  })
  // Whoever waits for it sends nothing until then.
  const answer = await Promise.race([probe, pause(longestProbe)])
  if (!isRecord(answer)) return unreachable
  const latency = [answer.latencyMs, answer.latency_ms].find((value) => typeof value === 'number')
  const status = shellStatuses.find((known) => known === answer.status) ?? 'unreachable'
  recordConnectionDebug('probe:direct', { address: originOf(address), status, hasToken: Boolean(clientToken) })
  return { status, latencyMs: (latency as number | undefined) ?? 0 }
}

type RelayProbeResult = HostProbeResult & {
  /** With `keepTunnel`, when all is well: the caller closes it, or makes it the window's. */
  tunnel?: RelayTunnelClient
}

type RelayProbeOptions = Access & {
  keepTunnel?: boolean
  /** The window's own connection to this server. The relay has few places. */
  present?: RelayTunnel
}

/** Reaches the server through the relay, where nobody else can pass for it. Never rejects. */
export async function probeRelayHost(relay: RelayDescriptor, access: RelayProbeOptions = {}): Promise<RelayProbeResult> {
  const result = await probeThroughRelay(relay, access)
  recordConnectionDebug('probe:relay', { relay: originOf(relay.relayUrl), status: result.status, hasToken: Boolean(access.clientToken) })
  return result
}

async function probeThroughRelay(
  relay: RelayDescriptor,
  { clientToken, requestHeaders, keepTunnel = false, present }: RelayProbeOptions,
): Promise<RelayProbeResult> {
  const tunnel = present ?? createRelayTunnelClient(relay)
  const startedAt = Date.now()
  const signal = AbortSignal.timeout(relayProbeTimeout)
  let isKept = false
  try {
    if (!(await tunnel.fetch('/health', { signal })).ok) return unreachable
    const headers = new Headers({ ...requestHeaders, accept: 'application/json' })
    headers.delete('authorization')
    if (clientToken?.trim()) headers.set('authorization', `Bearer ${clientToken.trim()}`)
    const { ok, status } = await tunnel.fetch('/auth/session', { headers, signal })
    const latencyMs = Date.now() - startedAt
    if (status === 401 || status === 403) return { status: 'auth', latencyMs }
    if (!ok) return unreachable
    if (!keepTunnel || present) return { status: 'ok', latencyMs }
    isKept = true
    return { status: 'ok', latencyMs, tunnel: tunnel as RelayTunnelClient }
  } catch {
    return isRelayLimitStatus(tunnel.getStatus()) ? { status: 'relay-limit', latencyMs: 0 } : unreachable
  } finally {
    if (!isKept && !present) tunnel.close()
  }
}

/** How a server can be reached now. `localClientToken`: for this computer's own server. Never rejects. */
export async function probeHostRoute(host: DesktopHost, localClientToken?: string | null): Promise<HostProbeResult> {
  const { relay, requestHeaders } = host
  const clientToken = (host.id === 'local' ? localClientToken : host.clientToken) ?? undefined
  const probeRelay = async (): Promise<HostProbeResult> => {
    if (!relay) return unreachable
    const present = isCurrentHost(host) ? (getRelayTunnel() ?? undefined) : undefined
    const result = await probeRelayHost(relay, { clientToken, requestHeaders, present })
    return result.status === 'ok' ? { ...result, via: 'relay' } : result
  }
  if (isRelayOnly(host)) return probeRelay()
  const address = normalizeHostUrl(hasHostKeeper() ? hostApiUrl(host) : host.url)
  if (!address) return unreachable
  const probe = (at: string) =>
    probeDesktopHost(at, { clientToken, requestHeaders, expectedServerId: hostServerId(host) }).catch(() => unreachable)
  const probes = [address, ...(host.otherUrls ?? [])].map(probe)
  const direct = await Promise.any(
    probes.map(async (running) => {
      const result = await running
      if (!isUsableStatus(result.status)) throw new Error(result.status)
      return result
    }),
  ).catch(() => probes[0]!)
  if (isUsableStatus(direct.status) || !relay) return direct
  const relayed = await probeRelay()
  return relayed.status === 'ok' || relayed.status === 'relay-limit' ? relayed : direct
}
