import { oneAtATime } from '../../lib/in-turn'
import { isRecord } from '../../lib/is-record'
import { pause } from '../../lib/pause'
import { callPhone } from '../phone-plugins'
import { phoneTokenKey } from '../push/push-state'
import { joinServerPath } from '../server-address'
import { windowHeaders } from '../window-key'
import { type DesktopHost, parseDesktopHost, readDesktopHosts } from './desktop-hosts'
import { hostServerId, listHostAddresses } from './host-addresses'
import { probeDesktopHost, probeRelayHost } from './probes'

// A server that was removed on the phone would go on sending notices to it. One that is away when it is removed hears of it later.

/** Of the system's store for secrets: the servers' tokens go along. */
const listKey = 'farewells'
const phonesPath = '/api/push/phones'
/** Whoever is away for longer is gone for good. */
const longestAbsence = 30 * 86_400_000
const longestAnswer = 10_000

type Farewell = { host: DesktopHost; removedAt: number }

async function readFarewells(): Promise<Farewell[]> {
  const answer = await callPhone('SecureStorage', 'get', { key: listKey })
  const stored: unknown = isRecord(answer) && typeof answer.value === 'string' ? JSON.parse(answer.value) : []
  return (Array.isArray(stored) ? (stored as Partial<Farewell>[]) : []).flatMap(({ host: held, removedAt = 0 }) => {
    const host = parseDesktopHost(held)
    return host && Date.now() - removedAt < longestAbsence ? [{ host, removedAt }] : []
  })
}

async function writeFarewells(farewells: readonly Farewell[]): Promise<void> {
  if (farewells.length === 0) await callPhone('SecureStorage', 'remove', { key: listKey })
  else await callPhone('SecureStorage', 'set', { key: listKey, value: JSON.stringify(farewells) })
}

const inTurn = oneAtATime()

/** `removed`: servers that have only now left the list. Those that could not be told before are told, too. */
export function endNotices(removed: readonly unknown[] = []): Promise<void> {
  return inTurn(async () => {
    const token = localStorage.getItem(phoneTokenKey)
    if (!token) return
    const added = removed.flatMap((entry) => parseDesktopHost(entry) ?? []).map((host) => ({ host, removedAt: Date.now() }))
    const farewells = [...(await readFarewells()), ...added].filter(({ host }) => hostServerId(host))
    if (farewells.length === 0) return
    await writeFarewells(farewells)
    const { hosts: kept } = await readDesktopHosts()
    const isOver = await Promise.all(
      farewells.map(({ host }) => {
        // People save a server twice, by two of its addresses, or come back to it.
        const isKept = kept.some((other) => hostServerId(other) === hostServerId(host))
        return isKept || sayFarewell(host, token).catch(() => false)
      }),
    )
    await writeFarewells(farewells.filter((_farewell, index) => !isOver[index]))
  }).catch(() => {})
}

/** Answers whether the server sends nothing any more. No other one learns the tokens. */
async function sayFarewell(host: DesktopHost, token: string): Promise<boolean> {
  const { clientToken, requestHeaders, relay } = host
  const headersOf = (address: string, isThroughRelay?: boolean) => ({
    ...requestHeaders,
    ...windowHeaders(address, isThroughRelay),
    ...(clientToken && { Authorization: `Bearer ${clientToken}` }),
    'Content-Type': 'application/json',
  })
  const access = { clientToken, requestHeaders }
  const probes = listHostAddresses(host).map(async (address) => {
    const { status } = await probeDesktopHost(address, { ...access, expectedServerId: hostServerId(host) })
    if (status !== 'ok' && status !== 'auth') throw new Error('The server is not there')
    return { address, status }
  })
  const direct = await Promise.any(probes).catch(() => null)
  if (direct?.status === 'ok') {
    const { address } = direct
    const request = { url: joinServerPath(address, phonesPath), method: 'DELETE', headers: headersOf(address), data: { token } }
    const answer = await Promise.race([callPhone('CapacitorHttp', 'request', request), pause(longestAnswer)])
    return isRecord(answer) && answer.status === 204
  }
  // With the right under which it came, the server has forgotten the phone.
  if (direct?.status === 'auth') return true
  if (!relay) return false
  const { status, tunnel } = await probeRelayHost(relay, { ...access, keepTunnel: true })
  if (!tunnel) return status === 'auth'
  try {
    const request = {
      method: 'DELETE',
      headers: headersOf('', true),
      body: JSON.stringify({ token }),
      signal: AbortSignal.timeout(longestAnswer),
    }
    return (await tunnel.fetch(phonesPath, request)).ok
  } finally {
    tunnel.close()
  }
}
