import { pause } from '../../lib/pause'
import { isPhoneShell } from '../platform'
import type { RelayTunnelClient } from '../relay/relay-tunnel-client'
import type { DesktopHost } from './desktop-hosts'
import { hostServerId, listHostAddresses } from './host-addresses'
import { type HostStatus, isUsableStatus, probeDesktopHost, probeRelayHost } from './probes'

/** The relay is the surer way, but has few places: the address gets this long to answer. Phones are away from home more often. */
export const headStart = () => (isPhoneShell() ? 800 : 2_500)
const pauseBetweenProbes = 1_000

/** Who answers there, if not this very server. Anybody may have the address in another network. */
async function probeAddress(host: DesktopHost, address: string): Promise<HostStatus> {
  const { clientToken, requestHeaders } = host
  const probe = probeDesktopHost(address, { clientToken, requestHeaders, expectedServerId: hostServerId(host) })
  return probe.then(
    ({ status }) => status,
    () => 'unreachable',
  )
}

export async function findUsable(host: DesktopHost, address: string): Promise<boolean> {
  return isUsableStatus(await probeAddress(host, address))
}

/** The first of them at which the server answers. Null: at none. */
export async function findUsableAddress(host: DesktopHost, addresses = listHostAddresses(host)): Promise<string | null> {
  const probes = addresses.map(async (address) => {
    if (!(await findUsable(host, address))) throw new Error('The server is not there')
    return address
  })
  return Promise.any(probes).catch(() => null)
}

export type Way =
  | { kind: 'address'; address: string }
  /** `tunnel`: it stands already. */
  | { kind: 'relay'; tunnel?: RelayTunnelClient }
  /** "wrong-service": another server has the address. */
  | { kind: 'none'; status: HostStatus }

export async function findWayThroughRelay({ relay, clientToken, requestHeaders }: DesktopHost): Promise<Way> {
  if (!relay) return { kind: 'none', status: 'unreachable' }
  const { status, tunnel } = await probeRelayHost(relay, { clientToken, requestHeaders, keepTunnel: true })
  return isUsableStatus(status) ? { kind: 'relay', tunnel } : { kind: 'none', status }
}

/** By which way the server answers first. In another network its address may keep silent for long. */
export async function findWay(host: DesktopHost, address: string): Promise<Way> {
  const { relay } = host
  const first = probeAddress(host, address)
  const others = listHostAddresses(host).filter((other) => other !== address)
  const early = await (relay || others.length > 0 ? Promise.race([first, pause(headStart())]) : first)
  if (early && isUsableStatus(early)) return { kind: 'address', address }
  if (!relay && others.length === 0) return { kind: 'none', status: early ?? 'unreachable' }

  let status: HostStatus = 'unreachable'
  let isOver = false
  const findAddress = async (): Promise<Way> => {
    for (status = await first; !isUsableStatus(status); status = await probeAddress(host, address)) {
      if (isOver || !relay || status === 'wrong-service') throw new Error('The server is not there')
      // The server may only be starting again.
      await pause(pauseBetweenProbes)
    }
    return { kind: 'address', address }
  }
  const findOther = async (): Promise<Way> => {
    const other = await findUsableAddress(host, others)
    if (!other) throw new Error('The server has no other address')
    return { kind: 'address', address: other }
  }
  const relayed = findWayThroughRelay(host)
  const findRelay = async (): Promise<Way> => {
    const found = await relayed
    isOver = true
    if (found.kind === 'none') throw new Error('The relay does not lead there')
    return found
  }
  const way = await Promise.any([findAddress(), findOther(), findRelay()]).catch(async (): Promise<Way> => {
    const found = await relayed
    return found.kind === 'none' && found.status === 'relay-limit' ? found : { kind: 'none', status }
  })
  isOver = true
  if (way.kind === 'address') void relayed.then((found) => found.kind === 'relay' && found.tunnel?.close())
  return way
}
