import { connectionCandidates } from '../../contract/devices'
import { isDesktopShell } from '../platform'
import { getApiBaseUrl, getRuntimeKey } from '../endpoint'
import { onReturn } from '../relay/reconnect-pause'
import { subscribeRelayTunnelStatus } from '../relay-status'
import { runtimeFetch } from '../request'
import { onRouteTrouble } from '../route-trouble'
import { type DesktopHost, readDesktopHosts, updateDesktopHost } from './desktop-hosts'
import { hostApiUrl, hostRuntimeKey, normalizeHostUrl } from './host-addresses'
import { connectDirectly, connectThroughRelay, isConnectedThroughRelay } from './host-routes'
import { isUsableStatus, probeDesktopHost } from './probes'

// A notebook that is carried home can reach its server directly, and on the train through the relay only.

/** A new connection has other things to do first. */
const upgradeDelay = 3_000
const longestAnswer = 10_000
/** Not every change of network is told. */
const regularCheck = 5 * 60_000
/** While a server is down everything fails, again and again. */
const shortestPause = 5_000

/** Whether this very server answers there. Anybody may have the address in another network. */
export async function findUsable({ clientToken, requestHeaders, relay }: DesktopHost, address: string): Promise<boolean> {
  const result = await probeDesktopHost(address, { clientToken, requestHeaders, expectedServerId: relay?.serverId }).catch(() => null)
  return result !== null && isUsableStatus(result.status)
}

async function findHost(hostId: string): Promise<DesktopHost | null> {
  const list = await readDesktopHosts().catch(() => null)
  return list?.hosts.find(({ id }) => id === hostId) ?? null
}

function currentHostId(): string | undefined {
  return /^host:(.+)$/.exec(getRuntimeKey())?.[1]
}

// ---- from the relay to an address

let isUpgrading = false

/** Leaves the relay when the server answers at the address that is saved, or at one that it names itself. Fails without a word. */
export async function upgradeRelayHostToLan(hostId: string): Promise<void> {
  if (!isDesktopShell() || isUpgrading || getRuntimeKey() !== hostRuntimeKey(hostId)) return
  isUpgrading = true
  try {
    const host = await findHost(hostId)
    if (!host?.relay || !isConnectedThroughRelay(host)) return
    const saved = normalizeHostUrl(host.apiUrl)
    const address = saved && (await findUsable(host, saved)) ? saved : await findNewAddress(host)
    if (!address || !isConnectedThroughRelay(host)) return
    connectDirectly(host, address)
    if (address !== saved) await updateDesktopHost(hostId, { apiUrl: address })
  } catch {
    // The relay serves on.
  } finally {
    isUpgrading = false
  }
}

async function findNewAddress(host: DesktopHost): Promise<string | null> {
  // An address that people have chosen, and that is safe in every network, stays.
  if (host.apiUrl?.startsWith('https://')) return null
  const answer = await runtimeFetch('/api/client-auth/connection/candidates', { signal: AbortSignal.timeout(longestAnswer) })
  const { serverId, candidates } = connectionCandidates.parse(await answer.json())
  if (serverId !== host.relay?.serverId) return null
  for (const route of candidates) {
    const address = route.type === 'lan' ? normalizeHostUrl(route.url) : null
    if (address && (await findUsable(host, address))) return address
  }
  return null
}

export function scheduleRelayLanUpgrade(hostId: string): void {
  setTimeout(() => void upgradeRelayHostToLan(hostId), upgradeDelay)
}

// ---- and back

let isChecking = false
let checkedAt = 0

async function checkRoute(): Promise<void> {
  const hostId = currentHostId()
  if (!hostId || isChecking || Date.now() - checkedAt < shortestPause) return
  isChecking = true
  try {
    const host = await findHost(hostId)
    if (!host?.relay || getRuntimeKey() !== hostRuntimeKey(hostId)) return
    if (isConnectedThroughRelay(host)) return await upgradeRelayHostToLan(hostId)
    const address = getApiBaseUrl() || hostApiUrl(host)
    const isReached = await findUsable(host, address)
    const isSameWay = getRuntimeKey() === hostRuntimeKey(hostId) && !isConnectedThroughRelay(host) && address === (getApiBaseUrl() || hostApiUrl(host))
    if (!isReached && isSameWay) connectThroughRelay(host)
  } finally {
    isChecking = false
    checkedAt = Date.now()
  }
}

/** Looks for a better way whenever there is reason for hope, or for doubt. Answers how to stop. */
export function keepRoute(): () => void {
  const check = () => void checkRoute()
  const network = (globalThis.navigator as { connection?: EventTarget } | undefined)?.connection
  const stops = [
    onReturn(check),
    onRouteTrouble(check),
    subscribeRelayTunnelStatus((status) => {
      const hostId = currentHostId()
      if (status?.state === 'connected' && hostId) scheduleRelayLanUpgrade(hostId)
    }),
  ]
  const timer = setInterval(check, regularCheck)
  network?.addEventListener('change', check)
  return () => {
    clearInterval(timer)
    network?.removeEventListener('change', check)
    for (const stop of stops) stop()
  }
}
