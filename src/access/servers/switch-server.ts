import { isRecord } from '../../lib/is-record'
import { randomId } from '../../lib/random-id'
import { invokeDesktopCommand } from '../../runtime/desktop-bridge'
import { getRuntimeKey, setRuntimeEndpoint } from '../../runtime/endpoint'
import { type DesktopHost, readDesktopHosts, replaceDesktopHost } from '../../runtime/hosts/desktop-hosts'
import { findWay, findWayThroughRelay, type Way } from '../../runtime/hosts/find-way'
import { hostApiUrl, hostRuntimeKey, isRelayOnly, normalizeHostUrl } from '../../runtime/hosts/host-addresses'
import { connectDirectly, connectThroughRelay, isOtherServer } from '../../runtime/hosts/host-routes'
import { initialLocalOrigin, isLocalServerStopped } from '../../runtime/hosts/instances'
import { scheduleRelayLanUpgrade } from '../../runtime/hosts/keep-route'
import type { HostProbeResult } from '../../runtime/hosts/probes'
import { restartWith } from '../../runtime/hosts/restart-with'
import { explainFailure } from '../../sessions/describe-failure'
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

/** For whoever moves the window only after a wait: answers whether it works with another server by now, or is on its way there. */
export function noteChoice(): () => boolean {
  const [own, runtimeKey] = [newest, getRuntimeKey()]
  return () => own !== newest || getRuntimeKey() !== runtimeKey
}

type SwitchOptions = {
  isSsh: boolean
  /** For a server that is reached over SSH. */
  onSshStatus: (status: SshConnectionStatus) => void
  /** Asked before the window moves, where nothing shows that it is about to. */
  isWanted?: () => boolean
}

/** Moves the window to another server, once that has answered. */
export async function switchToServer(
  chosen: DesktopHost,
  { isSsh, onSshStatus, isWanted = () => true }: SwitchOptions,
): Promise<SwitchAnswer> {
  const own = (newest += 1)
  newestHostId = chosen.id
  const isCurrent = () => own === newest && isWanted()
  const host = isOtherServer(chosen) ? await giveOwnId(chosen) : chosen
  if (!isCurrent()) return { kind: 'cancelled' }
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
    const { localUrl } = await waitForSshReady(host.id, {
      longestStep: longestSshStep,
      onStatus: onSshStatus,
      isCancelled: () => !isCurrent(),
    })
    const { hosts } = await readDesktopHosts()
    const fresh = hosts.find(({ id }) => id === host.id) ?? host
    return await connect({ ...fresh, sshForwarded: true, ...(localUrl && { apiUrl: localUrl }) }, isCurrent)
  } catch (error) {
    const reason = explainFailure(error)
    if (isCurrent() && reason !== sshWaitCancelled) return { kind: 'ssh-failed', reason }
    // Other windows may work with it, and whoever calls it off and chooses it again wants the same connection.
    if (!wasConnected && newestHostId !== host.id) void disconnectSshInstance(host.id).catch(() => {})
    return { kind: 'cancelled' }
  }
}

/** What this device keeps under the present id belongs to the window's server, which was saved there before. */
async function giveOwnId(host: DesktopHost): Promise<DesktopHost> {
  const own = { ...host, id: randomId() }
  await replaceDesktopHost(host.id, own).catch((error: unknown) => console.warn('The server could not be saved anew:', error))
  return own
}

async function returnToLocal(isCurrent: () => boolean): Promise<SwitchAnswer> {
  const [answer, clientToken, list] = await Promise.all([
    invokeDesktopCommand('desktop_return_to_local').catch(() => null),
    readLocalClientToken(),
    readDesktopHosts().catch(() => null),
  ])
  if (!isCurrent()) return { kind: 'cancelled' }
  if (isRecord(answer) && answer.returned === true) return { kind: 'switched' }
  if (list && isLocalServerStopped(list)) {
    return restartWith('local').then(
      () => ({ kind: 'switched' }),
      () => ({ kind: 'unusable', result: { status: 'unreachable', latencyMs: 0 } }),
    )
  }
  setRuntimeEndpoint({ apiBaseUrl: list?.localOrigin ?? initialLocalOrigin(), clientToken, runtimeKey: 'local' })
  return { kind: 'switched' }
}

async function connect(host: DesktopHost, isCurrent: () => boolean): Promise<SwitchAnswer> {
  const known = readFreshProbe(host.id)
  const address = isRelayOnly(host) ? null : normalizeHostUrl(hostApiUrl(host))
  // Of several addresses another one may have answered.
  const isKnownWay = known?.status === 'ok' && known.via !== 'relay' && !host.sshForwarded && !host.otherUrls?.length
  const way: Way = !address ? await findWayThroughRelay(host) : isKnownWay ? { kind: 'address', address } : await findWay(host, address)
  if (!isCurrent()) {
    if (way.kind === 'relay') way.tunnel?.close()
    return { kind: 'cancelled' }
  }
  if (way.kind === 'none') {
    const result = { status: way.status, latencyMs: 0 }
    recordProbe(host.id, result)
    return { kind: 'unusable', result }
  }
  if (way.kind === 'address') connectDirectly(host, way.address)
  else {
    connectThroughRelay(host, way.tunnel)
    scheduleRelayLanUpgrade(host.id)
  }
  return { kind: 'switched' }
}
