import { connectionCandidates } from '../../contract/devices'
import { recordConnectionDebug } from '../connection-log'
import { getApiBaseUrl, getRelayTunnel, getRuntimeKey, isSshForwarded } from '../endpoint'
import { onReturn } from '../relay/reconnect-pause'
import { subscribeRelayTunnelStatus } from '../relay-status'
import { isPhoneShell } from '../platform'
import { runtimeFetch } from '../request'
import { holdRequests } from '../route-check'
import { onRouteTrouble } from '../route-trouble'
import { findCurrentHost, findWorkingHost, isCurrentHost } from './current-host'
import { type DesktopHost, updateDesktopHost } from './desktop-hosts'
import { findUsable, findUsableAddress, findWay } from './find-way'
import { followSsh } from './follow-ssh'
import { hostApiUrl, hostServerId, listHostAddresses, normalizeHostUrl } from './host-addresses'
import { connectDirectly, connectThroughRelay, cutOff, isConnectedThroughRelay, isCutOff } from './host-routes'
import { learnAddresses } from './learn-addresses'
import { learnServerIds } from './learn-server-ids'

// A notebook that is carried home can reach its server directly, and on the train through the relay only.

/** A new connection has other things to do first. */
const upgradeDelay = 3_000
const longestAnswer = 10_000
/** On a poor line a server may be there that has not answered for so long. */
const slowAnswer = 3_000
/** Not every change of network is told. Phones go from one to the other all day. */
const regularCheck = () => (isPhoneShell() ? 30_000 : 5 * 60_000)
const shortestPause = 5_000

// ---- from the relay to an address

/** Leaves the relay when the server answers at an address that is saved, or at one that it names itself. */
async function leaveRelay(host: DesktopHost, isRegular: boolean, signal: AbortSignal): Promise<void> {
  const saved = await findUsableAddress(host)
  const address = saved ?? (isRegular ? null : await findNewAddress(host))
  if (!address || signal.aborted || !isConnectedThroughRelay(host)) return
  connectDirectly(host, address)
  if (!saved && (await findCurrentHost())) await updateDesktopHost(host.id, { apiUrl: address })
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
  setTimeout(
    () =>
      void findCurrentHost().then((host) => {
        if (host?.id === hostId && isConnectedThroughRelay(host) && !isChecking()) check({ isSure: true })
      }),
    upgradeDelay,
  )
}

// ---- and back

/** Ends with its check. */
let running = new AbortController()
running.abort()
const isChecking = () => !running.signal.aborted

type Reason = {
  /** A server that doesn't answer now is merely away, since nothing says that this is another network. */
  isSure?: boolean
  /** The only reason for the check is the time. */
  isRegular?: boolean
}

/** `onWay`: it is known by then who answers; what follows only looks for a better way. */
async function checkRoute({ isSure = false, isRegular = false }: Reason, signal: AbortSignal, onWay: () => void): Promise<void> {
  const host = await findWorkingHost()
  if (!host || signal.aborted) return
  if (host.sshForwarded || isSshForwarded()) return followSsh(host)
  if (!hostServerId(host)) return
  if (isConnectedThroughRelay(host)) return leaveRelay(host, isRegular, signal)
  const before = getApiBaseUrl()
  const address = before && !isCutOff() ? before : hostApiUrl(host)
  const askedAt = Date.now()
  const way = await findWay(host, address)
  recordConnectionDebug('route:found', { way: way.kind, isOutdated: signal.aborted })
  if (signal.aborted || !isCurrentHost(host) || isConnectedThroughRelay(host) || getApiBaseUrl() !== before) {
    if (way.kind === 'relay') way.tunnel?.close()
  } else if (way.kind === 'relay') connectThroughRelay(host, way.tunnel)
  else if (way.kind === 'address') {
    if (isCutOff() || way.address !== before) connectDirectly(host, way.address)
    onWay()
    await takeBetterAddress(host, way.address, signal)
  } else if (way.status === 'wrong-service' || way.status === 'relay-limit' || !isSure) {
    // Somebody else may have its address here, who must learn neither the token nor what is typed. The relay says why it takes nobody.
    if (host.relay) connectThroughRelay(host)
    else cutOff()
  } else if (!isProven() && Date.now() - askedAt < slowAnswer) {
    // The server's program has ended, or there is no network. Another program may begin at that address, and must say first who it is.
    cutOff()
  }
}

/** Whoever comes home leaves the address that leads there from everywhere. */
async function takeBetterAddress(host: DesktopHost, current: string, signal: AbortSignal): Promise<void> {
  const addresses = listHostAddresses(host)
  const better = addresses.slice(0, Math.max(0, addresses.indexOf(current)))
  const address = better.length > 0 ? await findUsableAddress(host, better) : null
  if (address && !signal.aborted && isCurrentHost(host) && getApiBaseUrl() === current) connectDirectly(host, address)
}

/**
 * Nothing is sent meanwhile, unless a certificate or the relay's key tells by itself who answers. A check that still runs is given up: it
 * may wait for an answer in the network that was left.
 */
function check(reason: Reason): void {
  recordConnectionDebug('route:check', { isThroughRelay: getRelayTunnel() !== null, ...reason })
  running.abort()
  const own = (running = new AbortController())
  const hold = !reason.isRegular && getRuntimeKey() !== 'local' && !isProven()
  const known = new Promise<void>((resolve) => {
    own.signal.addEventListener('abort', () => resolve())
    void checkRoute(reason, own.signal, resolve)
      .catch(() => {})
      .finally(() => own.abort())
  })
  if (hold) holdRequests(known)
}

const isProven = () => getRelayTunnel() !== null || getApiBaseUrl().startsWith('https://')

let checkedAt = 0
let later: ReturnType<typeof setTimeout> | undefined

/** While a server is down everything fails, again and again. */
function checkSoon(): void {
  const wait = checkedAt + (isCutOff() ? shortestPause / 5 : shortestPause) - Date.now()
  if (isChecking() || later !== undefined) return
  if (wait > 0) {
    later = setTimeout(() => {
      later = undefined
      checkSoon()
    }, wait)
    return
  }
  checkedAt = Date.now()
  check({ isSure: true })
}

function checkRegularly(): void {
  if (!isChecking() && globalThis.document?.visibilityState !== 'hidden') check({ isSure: true, isRegular: true })
}

/**
 * Looks for a better way whenever there is reason for hope, or for doubt. `quietTime`, in milliseconds: so long it sends nothing unless
 * the network changes, since a page that starts has other things to ask. Answers how to stop.
 */
export function keepRoute(quietTime = 0): () => void {
  const stops = [onNewNetwork(() => check({ isSure: isProven() }))]
  const timer = setTimeout(() => stops.push(lookForWays()), quietTime)
  // Read now: the server may be deleted from the list before the first check.
  void findCurrentHost()
  return () => {
    clearTimeout(timer)
    for (const stop of stops) stop()
  }
}

function lookForWays(): () => void {
  const stops = [
    onReturn(checkSoon),
    onRouteTrouble(checkSoon),
    learnServerIds(),
    learnAddresses(),
    subscribeRelayTunnelStatus((status) => {
      if (status?.state === 'connected') void findCurrentHost().then((host) => host && scheduleRelayLanUpgrade(host.id))
      // At home it may be reached without the relay.
      else if (status?.lastError) checkSoon()
    }),
  ]
  const timer = setInterval(checkRegularly, regularCheck())
  // This event tells of another speed, too.
  const { connection } = (globalThis.navigator ?? {}) as { connection?: EventTarget }
  connection?.addEventListener('change', checkSoon)
  // The network may have changed while the page began.
  checkRegularly()
  return () => {
    clearInterval(timer)
    clearTimeout(later)
    later = undefined
    connection?.removeEventListener('change', checkSoon)
    for (const stop of stops) stop()
  }
}

/** Before all who then connect anew. */
function onNewNetwork(handler: () => void): () => void {
  const stop = new AbortController()
  const listening = { signal: stop.signal, capture: true }
  for (const event of ['online', 'morvalen:system-resume']) globalThis.window?.addEventListener(event, handler, listening)
  // A phone shows the page before it tells that the application is back, and has been carried anywhere since.
  globalThis.window?.addEventListener(
    'visibilitychange',
    () => isPhoneShell() && document.visibilityState === 'visible' && handler(),
    listening,
  )
  return () => stop.abort()
}
