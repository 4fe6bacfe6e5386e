import type { TranslationKey, TranslationParams } from '../../i18n/translate'
import { randomId } from '../../lib/random-id'
import { parseConnectLink } from '../../runtime/hosts/connect-link'
import { type DesktopHost, readDesktopHosts, saveDesktopHost } from '../../runtime/hosts/desktop-hosts'
import { saveWithDoubles } from '../../runtime/hosts/doubles'
import { hostDisplayLabel, hostServerId, listHostAddresses } from '../../runtime/hosts/host-addresses'
import { isUsableStatus, probeDesktopHost, type HostProbeResult } from '../../runtime/hosts/probes'
import { describePairedHost, redeemInvitation, type Redemption, withoutClaimed } from '../../runtime/hosts/redeem-pairing'
import { readServerId } from '../../runtime/hosts/server-id'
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
  const proven = await withoutClaimed(hosts, link, redemption)
  const host = describePairedHost(link, redemption, proven)
  if (!host) return { kind: 'problem', text: ['settings.remoteInstances.direct.error.invalidConnectLink'] }
  const doubles = proven.filter((other) => other.id !== host.id && hostServerId(other) !== undefined && hostServerId(other) === hostServerId(host))
  return { kind: 'saved', host: await saveWithDoubles(host, doubles) }
}

function describeRedemption(redemption: Exclude<Redemption, { kind: 'success' }>): [TranslationKey, TranslationParams?] {
  if (redemption.kind === 'rejected') return ['desktopHostSwitcher.error.pairingRejected']
  if (redemption.kind === 'http-error') return ['desktopHostSwitcher.error.pairingFailed', { status: redemption.status }]
  if (redemption.kind === 'invalid-response') return ['desktopHostSwitcher.error.pairingInvalidResponse']
  return ['settings.remoteInstances.direct.error.unreachable']
}

export function probeAddress(address: string): Promise<HostProbeResult> {
  return probeDesktopHost(address).catch(() => unreachable)
}

/** `known`: the saved server that is changed. Its token goes to no other address, nor to another server. Rejects when the desktop shell can't save it. */
export async function saveServerByAddress(
  text: string, label: string, isWanted: IsWanted, known?: DesktopHost,
): Promise<SaveAnswer> {
  const parsed = parseServerAddress(text)
  if (!parsed) return { kind: 'problem', text: ['settings.remoteInstances.direct.error.invalidAddress'] }
  const { persistedUrl: address, redeemUrl } = parsed
  const { hosts } = await readDesktopHosts()
  const former = known ?? hosts.find((host) => listHostAddresses(host).includes(address))
  const isSameAddress = former !== undefined && listHostAddresses(former).includes(address)
  let kept: Partial<DesktopHost> = former ?? {}
  // Whoever changes only the name may be far from the server.
  if (!known || !isSameAddress || redeemUrl) {
    const result = await probeAddress(address)
    if (!isUsableStatus(result.status)) return { kind: 'unusable', result }
    const serverId = await readServerId(address)
    const formerId = former && hostServerId(former)
    const { id, relay } = kept
    if (!isSameAddress || (formerId && serverId && formerId !== serverId)) kept = { id, ...(relay && formerId === serverId && { relay }) }
    kept = { ...kept, ...(serverId && { serverId }) }
  }
  if (!isWanted()) return { kind: 'cancelled' }
  if (redeemUrl) {
    const clientToken = await redeemTunnelLink(redeemUrl)
    if (!clientToken) return { kind: 'problem', text: ['desktopHostSwitcher.error.pairingRejected'] }
    kept = { ...kept, clientToken }
  }
  // The server has named it before, among others by which it is found elsewhere.
  if (kept.otherUrls && former) kept = { ...kept, otherUrls: listHostAddresses(former).filter((other) => other !== address) }
  const host: DesktopHost = {
    ...kept, id: kept.id ?? randomId(), label: label.trim() || former?.label || hostDisplayLabel(address), url: address, apiUrl: address,
  }
  await saveDesktopHost(host)
  return { kind: 'saved', host }
}
