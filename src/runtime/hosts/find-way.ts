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
  return probe.then(({ status }) => status, () => 'unreachable')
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
  /** `isStranger`: another server has the address. */
  | { kind: 'none'; isStranger: boolean }

/** By which way the server answers first. In another network its address may keep silent for long. */
export async function findWay(host: DesktopHost, address: string): Promise<Way> {
  const { relay, clientToken, requestHeaders } = host
  const first = probeAddress(host, address)
  const others = listHostAddresses(host).filter((other) => other !== address)
  const early = await (relay || others.length > 0 ? Promise.race([first, pause(headStart())]) : first)
  if (early && isUsableStatus(early)) return { kind: 'address', address }
  if (!relay && others.length === 0) return { kind: 'none', isStranger: early === 'wrong-service' }

  let status: HostStatus = 'unreachable'
  let isOver = false
  const findAddress = async (): Promise<Way> => {
    for (status = await first; !isUsableStatus(status); status = await probeAddress(host, address)) {
      if (isOver || !relay || status === 'wrong-service') throw new Error('The server is not there')
      // It may only be starting again.
      await pause(pauseBetweenProbes)
    }
    return { kind: 'address', address }
  }
  const findOther = async (): Promise<Way> => {
    const other = await findUsableAddress(host, others)
    if (!other) throw new Error('The server has no other address')
    return { kind: 'address', address: other }
  }
  const relayed = relay && probeRelayHost(relay, { clientToken, requestHeaders, keepTunnel: true })
  const findRelay = async (): Promise<Way> => {
    const { status: answer, tunnel } = (await relayed) ?? { status: 'unreachable' }
    isOver = true
    if (answer === 'unreachable') throw new Error('The relay does not lead there')
    return { kind: 'relay', tunnel }
  }
  const way = await Promise.any([findAddress(), findOther(), findRelay()]).catch((): Way => ({ kind: 'none', isStranger: status === 'wrong-service' }))
  isOver = true
  if (way.kind === 'address') void relayed?.then(({ tunnel }) => tunnel?.close())
  return way
}
