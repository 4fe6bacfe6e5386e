import { isRecord } from '../../lib/is-record'
import { invokeDesktopCommand } from '../../runtime/desktop-bridge'
import { getRuntimeKey, setRuntimeEndpoint } from '../../runtime/endpoint'
import { type DesktopHost, readDesktopHosts } from '../../runtime/hosts/desktop-hosts'
import { findUsableAddress } from '../../runtime/hosts/find-way'
import { hostApiUrl, hostRuntimeKey, hostServerId, isRelayOnly, normalizeHostUrl } from '../../runtime/hosts/host-addresses'
import { connectDirectly, connectThroughRelay } from '../../runtime/hosts/host-routes'
import { initialLocalOrigin, isLocalServerStopped } from '../../runtime/hosts/instances'
import { scheduleRelayLanUpgrade } from '../../runtime/hosts/keep-route'
import { type HostProbeResult, isUsableStatus, probeDesktopHost, probeRelayHost } from '../../runtime/hosts/probes'
import { restartWith } from '../../runtime/hosts/restart-with'
import { connectSshInstance, disconnectSshInstance, readSshStatuses, sshWaitCancelled, waitForSshReady } from '../ssh/ssh-connections'
import type { SshConnectionStatus } from '../ssh/ssh-instance'
import { readFreshProbe, readLocalClientToken, recordProbe } from './probe-cache'

export type SwitchAnswer =
  | { kind: 'switched' }
  /** Somebody has chosen something else meanwhile, or nothing any more. */
  | { kind: 'cancelled' }
  | { kind: 'unusable'; result: HostProbeResult }
  | { kind: 'ssh-failed'; reason: string }

const longestSshStep = 120_000

/** Only the newest choice counts, however long an older one takes. */
let newest = 0
let newestHostId: string | null = null

export function cancelSwitch(): void {
  newest += 1
  newestHostId = null
}

/** Moves the window to another server, once that has answered. `onSshStatus`: for one that is reached over SSH. */
export async function switchToServer(
  host: DesktopHost, { isSsh, onSshStatus }: { isSsh: boolean; onSshStatus: (status: SshConnectionStatus) => void },
): Promise<SwitchAnswer> {
  const own = (newest += 1)
  newestHostId = host.id
  const isCurrent = () => own === newest
  const isHere = getRuntimeKey() === hostRuntimeKey(host.id)
  if (isHere && !isSsh) return { kind: 'switched' }
  if (host.id === 'local') return returnToLocal(isCurrent)
  if (!isSsh) return connect(host, isCurrent)

  let wasConnected = false
  try {
    wasConnected = (await readSshStatuses(host.id).catch(() => [])).some(({ id, phase }) => id === host.id && phase === 'ready')
    if (!isCurrent()) return { kind: 'cancelled' }
    if (isHere && wasConnected) return { kind: 'switched' }
    await connectSshInstance(host.id)
    const { localUrl } = await waitForSshReady(host.id, { longestStep: longestSshStep, onStatus: onSshStatus, isCancelled: () => !isCurrent() })
    const { hosts } = await readDesktopHosts()
    const fresh = hosts.find(({ id }) => id === host.id) ?? host
    return await connect({ ...fresh, sshForwarded: true, ...(localUrl && { apiUrl: localUrl }) }, isCurrent)
  } catch (error) {
    const reason = error instanceof Error ? error.message : String(error)
    if (isCurrent() && reason !== sshWaitCancelled) return { kind: 'ssh-failed', reason }
    // Other windows may work with it, and whoever calls it off and chooses it again wants the same connection.
    if (!wasConnected && newestHostId !== host.id) void disconnectSshInstance(host.id).catch(() => {})
    return { kind: 'cancelled' }
  }
}

async function returnToLocal(isCurrent: () => boolean): Promise<SwitchAnswer> {
  const [answer, clientToken, list] = await Promise.all([
    invokeDesktopCommand('desktop_return_to_local').catch(() => null), readLocalClientToken(), readDesktopHosts().catch(() => null),
  ])
  if (!isCurrent()) return { kind: 'cancelled' }
  if (isRecord(answer) && answer.returned === true) return { kind: 'switched' }
  if (list && isLocalServerStopped(list)) {
    return restartWith('local').then(() => ({ kind: 'switched' }), () => ({ kind: 'unusable', result: { status: 'unreachable', latencyMs: 0 } }))
  }
  setRuntimeEndpoint({ apiBaseUrl: list?.localOrigin ?? initialLocalOrigin(), clientToken, runtimeKey: 'local' })
  return { kind: 'switched' }
}

async function connect(host: DesktopHost, isCurrent: () => boolean): Promise<SwitchAnswer> {
  const { clientToken, requestHeaders, relay } = host
  const known = readFreshProbe(host.id)
  const address = isRelayOnly(host) ? null : normalizeHostUrl(hostApiUrl(host))
  let result: HostProbeResult = { status: 'unreachable', latencyMs: 0 }

  // Which of them leads there changes with every network.
  if (address && host.otherUrls?.length && !relay) {
    const found = await findUsableAddress(host)
    if (!isCurrent()) return { kind: 'cancelled' }
    if (found) connectDirectly(host, found)
    return found ? { kind: 'switched' } : { kind: 'unusable', result }
  }
  if (address) {
    const isKnownWay = known?.status === 'ok' && known.via !== 'relay' && !host.sshForwarded
    const probe = () => probeDesktopHost(address, { clientToken, requestHeaders, expectedServerId: hostServerId(host) })
    result = isKnownWay ? known : await probe().catch(() => result)
    if (!isCurrent()) return { kind: 'cancelled' }
    if (isUsableStatus(result.status)) {
      recordProbe(host.id, result)
      connectDirectly(host, address)
      return { kind: 'switched' }
    }
  }
  if (relay) {
    const { tunnel, ...relayed } = await probeRelayHost(relay, { clientToken, requestHeaders, keepTunnel: true })
    if (!isCurrent()) {
      tunnel?.close()
      return { kind: 'cancelled' }
    }
    if (isUsableStatus(relayed.status)) {
      recordProbe(host.id, { ...relayed, via: 'relay' })
      connectThroughRelay(host, tunnel)
      scheduleRelayLanUpgrade(host.id)
      return { kind: 'switched' }
    }
    if (relayed.status === 'relay-limit' || !address) result = relayed
  }
  recordProbe(host.id, result)
  return { kind: 'unusable', result }
}
