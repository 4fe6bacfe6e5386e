import type { TranslationKey, TranslationParams } from '../../i18n/translate'
import { randomId } from '../../lib/random-id'
import { parseConnectLink } from '../../runtime/hosts/connect-link'
import { type DesktopHost, readDesktopHosts, saveDesktopHost } from '../../runtime/hosts/desktop-hosts'
import { saveWithDoubles } from '../../runtime/hosts/doubles'
import { hostDisplayLabel, hostServerId, listHostAddresses } from '../../runtime/hosts/host-addresses'
import { isUsableStatus, probeDesktopHost, type HostProbeResult } from '../../runtime/hosts/probes'
import { describePairedHost, redeemInvitation, type Redemption, withoutClaimed } from '../../runtime/hosts/redeem-pairing'
import { findServer } from '../../runtime/hosts/server-id'
import { parseServerAddress, redeemTunnelLink } from '../../runtime/hosts/tunnel-link'
import { thisDevice } from '../../runtime/hosts/this-device'

/** People paste either an address, or a link that another server has made for them. */
export const isConnectLink = (text: string) => /^\s*morvalen:/i.test(text)

export type SaveAnswer =
  | { kind: 'saved'; host: DesktopHost }
  /** Nothing usable answers there. */
  | { kind: 'unusable'; result: HostProbeResult }
  | { kind: 'problem'; text: [TranslationKey, TranslationParams?] }
  /** Whoever asked for it has gone away meanwhile, and nothing was saved. */
  | { kind: 'cancelled' }

type IsWanted = () => boolean

const unreachable: HostProbeResult = { status: 'unreachable', latencyMs: 0 }

/**
 * A link lets a device in once. So the server is saved, too, when whoever has used it has gone away meanwhile. Rejects when the shell
 * can't save it.
 */
export async function saveServerByLink(text: string, isWanted: IsWanted): Promise<SaveAnswer> {
  if (parseServerAddress(text)?.redeemUrl) return saveServerByAddress(text, '', isWanted)
  const link = parseConnectLink(text)
  if (!link) return { kind: 'problem', text: ['settings.remoteInstances.direct.error.invalidConnectLink'] }
  const redemption = await redeemInvitation(link, thisDevice())
  if (redemption.kind !== 'success') return { kind: 'problem', text: describeRedemption(redemption) }
  const { hosts } = await readDesktopHosts()
  const proven = withoutClaimed(hosts, link, redemption)
  const host = describePairedHost(link, redemption, proven)
  if (!host) return { kind: 'problem', text: ['settings.remoteInstances.direct.error.invalidConnectLink'] }
  const doubles = proven.filter(
    (other) => other.id !== host.id && hostServerId(other) !== undefined && hostServerId(other) === hostServerId(host),
  )
  return { kind: 'saved', host: await saveWithDoubles(host, doubles) }
}

function describeRedemption(redemption: Exclude<Redemption, { kind: 'success' }>): [TranslationKey, TranslationParams?] {
  if (redemption.kind === 'rejected') return ['desktopHostSwitcher.error.pairingRejected']
  if (redemption.kind === 'http-error') return ['desktopHostSwitcher.error.pairingFailed', { status: redemption.status }]
  if (redemption.kind === 'invalid-response') return ['desktopHostSwitcher.error.pairingInvalidResponse']
  return ['settings.remoteInstances.direct.error.unreachable']
}

export function probeAddress(address: string, clientToken = ''): Promise<HostProbeResult> {
  return probeDesktopHost(address, { clientToken }).catch(() => unreachable)
}

type AddressDetails = {
  /** The saved server that is changed. */
  known?: DesktopHost
  /** The server was not found where it is saved: another one doesn't take its place. */
  isLost?: boolean
  /** A token that somebody has made for this device or program. */
  token?: string
}

/** A known server's token and headers go to no other one, but along to another address of it. Rejects when the shell can't save it. */
export async function saveServerByAddress(
  text: string,
  label: string,
  isWanted: IsWanted,
  { known, isLost = false, token }: AddressDetails = {},
): Promise<SaveAnswer> {
  const parsed = parseServerAddress(text)
  if (!parsed) return { kind: 'problem', text: ['settings.remoteInstances.direct.error.invalidAddress'] }
  const { persistedUrl: typed, redeemUrl } = parsed
  const { hosts } = await readDesktopHosts()
  const isAt = (host: DesktopHost, address: string) => listHostAddresses(host).includes(address)
  let kept: Partial<DesktopHost> = known ?? {}
  let address = typed
  // Whoever changes only the name may be far from the server.
  if (!known || !isAt(known, typed) || redeemUrl) {
    const result = await probeAddress(typed)
    if (!isUsableStatus(result.status)) return { kind: 'unusable', result }
    const found = await findServer(typed)
    address = found?.address ?? typed
    const former = known ?? hosts.find((host) => isAt(host, address) || isAt(host, typed))
    const formerId = former && hostServerId(former)
    const isSame = formerId && found ? formerId === found.serverId : former !== undefined && (isAt(former, address) || isAt(former, typed))
    const place = isLost ? {} : { id: former?.id, label: former?.label }
    kept = { ...(isSame ? former : place), ...(found && { serverId: found.serverId }) }
    // The server has named it before, among others by which it is found elsewhere.
    if (kept.otherUrls && former) kept.otherUrls = listHostAddresses(former).filter((other) => other !== address)
  }
  if (!isWanted()) return { kind: 'cancelled' }
  if (redeemUrl) {
    const clientToken = await redeemTunnelLink(redeemUrl.replace(typed, address))
    if (!clientToken) return { kind: 'problem', text: ['desktopHostSwitcher.error.pairingRejected'] }
    kept = { ...kept, clientToken }
  }
  const host: DesktopHost = {
    ...kept,
    ...(token && { clientToken: token }),
    id: kept.id ?? randomId(),
    // The form has filled in the name of the known one, which may not be the server that was found.
    label: (label !== known?.label && label.trim()) || kept.label || hostDisplayLabel(address),
    url: address,
    apiUrl: address,
  }
  await saveDesktopHost(host)
  return { kind: 'saved', host }
}
