import { connectionCandidates } from '../../contract/devices'
import { oneAtATime } from '../../lib/in-turn'
import { pause } from '../../lib/pause'
import { getApiBaseUrl, getRelayTunnel, getRuntimeKey, isSshForwarded } from '../endpoint'
import { onReturn } from '../relay/reconnect-pause'
import { subscribeRelayTunnelStatus } from '../relay-status'
import { runtimeFetch } from '../request'
import { holdRequests } from '../route-check'
import { onRouteTrouble } from '../route-trouble'
import { findCurrentHost, isCurrentHost } from './current-host'
import { type DesktopHost, updateDesktopHost } from './desktop-hosts'
import { followSsh } from './follow-ssh'
import { hostApiUrl, hostServerId, normalizeHostUrl } from './host-addresses'
import { hasHostKeeper } from './host-keeper'
import { connectDirectly, connectThroughRelay, cutOff, isConnectedThroughRelay, isCutOff } from './host-routes'
import { learnServerIds } from './learn-server-ids'
import { type HostStatus, isUsableStatus, probeDesktopHost } from './probes'

// A notebook that is carried home can reach its server directly, and on the train through the relay only.

/** A new connection has other things to do first. */
const upgradeDelay = 3_000
const longestAnswer = 10_000
/** Not every change of network is told. */
const regularCheck = 5 * 60_000
const shortestPause = 5_000

/** Who answers there, if not this very server. Anybody may have the address in another network. */
async function probeAddress(host: DesktopHost, address: string): Promise<HostStatus> {
  const { clientToken, requestHeaders } = host
  const probe = probeDesktopHost(address, { clientToken, requestHeaders, expectedServerId: hostServerId(host) })
  return probe.then(({ status }) => status, () => 'unreachable')
}

export async function findUsable(host: DesktopHost, address: string): Promise<boolean> {
  return isUsableStatus(await probeAddress(host, address))
}

// ---- from the relay to an address

let isUpgrading = false

/** Leaves the relay when the server answers at the address that is saved, or at one that it names itself. Fails without a word. */
export async function upgradeRelayHostToLan(hostId: string): Promise<void> {
  if (!hasHostKeeper() || isUpgrading) return
  isUpgrading = true
  try {
    const host = await findCurrentHost()
    if (!host?.relay || host.id !== hostId || !isConnectedThroughRelay(host)) return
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

const inTurn = oneAtATime()
let checkedAt = 0

/** `isSure`: who doesn't answer now is merely away, since nothing says that this is another network. */
async function checkRoute(isSure: boolean): Promise<void> {
  const host = await findCurrentHost()
  if (!host) return
  if (host.sshForwarded || isSshForwarded()) return followSsh(host)
  if (!hostServerId(host)) return
  if (isConnectedThroughRelay(host)) return upgradeRelayHostToLan(host.id)
  const before = getApiBaseUrl()
  const address = before && !isCutOff() ? before : hostApiUrl(host)
  const status = await probeAddress(host, address)
  if (!isCurrentHost(host) || isConnectedThroughRelay(host) || getApiBaseUrl() !== before) return
  if (isUsableStatus(status)) {
    if (isCutOff()) connectDirectly(host, address)
  } else if (host.relay) connectThroughRelay(host)
  // Somebody else may have its address here, who must learn neither the token nor what is typed.
  else if (status === 'wrong-service' || !isSure) cutOff()
}

/** Nothing is sent meanwhile, unless a certificate or the relay's key tells by itself who answers. */
function check(isSure = isProven()): void {
  checkedAt = Date.now()
  const checking = inTurn(() => checkRoute(isSure)).catch(() => {})
  if (getRuntimeKey() !== 'local' && !isProven()) holdRequests(Promise.race([checking, pause(longestAnswer)]))
}

const isProven = () => getRelayTunnel() !== null || getApiBaseUrl().startsWith('https://')

/** While a server is down everything fails, again and again. */
function checkSoon(): void {
  if (Date.now() - checkedAt >= (isCutOff() ? shortestPause / 5 : shortestPause)) check(true)
}

/** Looks for a better way whenever there is reason for hope, or for doubt. Answers how to stop. */
export function keepRoute(): () => void {
  const stops = [
    onNewNetwork(() => check()),
    onReturn(checkSoon),
    onRouteTrouble(checkSoon),
    learnServerIds(),
    subscribeRelayTunnelStatus((status) => {
      if (status?.state === 'connected') void findCurrentHost().then((host) => host && scheduleRelayLanUpgrade(host.id))
    }),
  ]
  const timer = setInterval(checkSoon, regularCheck)
  // It tells of another speed, too.
  const { connection } = (globalThis.navigator ?? {}) as { connection?: EventTarget }
  connection?.addEventListener('change', checkSoon)
  return () => {
    clearInterval(timer)
    connection?.removeEventListener('change', checkSoon)
    for (const stop of stops) stop()
  }
}

/** Before all who then connect anew. */
function onNewNetwork(handler: () => void): () => void {
  const stop = new AbortController()
  const listening = { signal: stop.signal, capture: true }
  for (const event of ['online', 'morvalen:system-resume']) globalThis.window?.addEventListener(event, handler, listening)
  return () => stop.abort()
}
