import type { TranslationKey, TranslationParams } from '../../i18n/translate'
import { translateNow } from '../../i18n/translate-now'
import { randomId } from '../../lib/random-id'
import { readHostText } from '../../runtime/host-globals'
import { parseConnectLink } from '../../runtime/hosts/connect-link'
import { type DesktopHost, readDesktopHosts, replaceDesktopHost, saveDesktopHost } from '../../runtime/hosts/desktop-hosts'
import { saveWithDoubles } from '../../runtime/hosts/doubles'
import { hostDisplayLabel, hostServerId, listHostAddresses } from '../../runtime/hosts/host-addresses'
import { isUsableStatus, probeDesktopHost, type HostProbeResult } from '../../runtime/hosts/probes'
import { describePairedHost, redeemInvitation, type Redemption, withoutClaimed } from '../../runtime/hosts/redeem-pairing'
import { findServer, readServerId } from '../../runtime/hosts/server-id'
import { parseServerAddress, redeemTunnelLink } from '../../runtime/hosts/tunnel-link'
import { thisDevice } from '../../runtime/hosts/this-device'
import { isPhoneShell } from '../../runtime/platform'

/** People paste either an address, or a link that another server has made for them. */
export const isConnectLink = (text: string) => /^\s*morvalen:/i.test(text)

export type SaveAnswer =
  | { kind: 'saved'; host: DesktopHost }
  /** Nothing usable answers there. */
  | { kind: 'unusable'; result: HostProbeResult }
  /** `double`: the entry that the server has already, and whether that has this address. */
  | { kind: 'problem'; text: [TranslationKey, TranslationParams?]; double?: Double }
  /** Whoever asked for it has gone away meanwhile, and nothing was saved. */
  | { kind: 'cancelled' }

export type Double = { host: DesktopHost; isThere: boolean }

type IsWanted = () => boolean

const unreachable: HostProbeResult = { status: 'unreachable', latencyMs: 0 }

/**
 * A link lets a device in once. So the server is saved, too, when whoever has used it has gone away meanwhile. Rejects when the shell
 * can't save it.
 */
export async function saveServerByLink(text: string, isWanted: IsWanted): Promise<SaveAnswer> {
  if (parseServerAddress(text)?.redeemUrl) return saveServerByAddress(text, '', isWanted, { isSeparate: true })
  const link = parseConnectLink(text)
  if (!link) return { kind: 'problem', text: ['settings.remoteInstances.direct.error.invalidConnectLink'] }
  if (await isThisComputer(link.fingerprint)) return thisComputer
  const redemption = await redeemInvitation(link, thisDevice())
  if (redemption.kind !== 'success') return { kind: 'problem', text: describeRedemption(redemption) }
  const { hosts } = await readDesktopHosts()
  const proven = withoutClaimed(hosts, link, redemption)
  const host = describePairedHost(link, redemption, proven, [...hosts, ...namesOfThisComputer()])
  if (!host) return { kind: 'problem', text: ['settings.remoteInstances.direct.error.invalidConnectLink'] }
  const doubles = proven.filter(
    (other) => other.id !== host.id && hostServerId(other) !== undefined && hostServerId(other) === hostServerId(host),
  )
  return { kind: 'saved', host: await saveWithDoubles(host, doubles) }
}

const thisComputer: SaveAnswer = { kind: 'problem', text: ['onboarding.remoteConnection.thisComputer'] }

/** Its own server is there without being saved. By one more entry its windows would be taken for those of another one. */
async function isThisComputer(serverId: string | undefined): Promise<boolean> {
  const address = (await readDesktopHosts().catch(() => null))?.localOrigin ?? readHostText('__MORVALEN_LOCAL_ORIGIN__')
  return Boolean(serverId && address) && (await readServerId(address)) === serverId
}

/** As the window calls the computer's own server, which is in no list. */
const namesOfThisComputer = () =>
  (['header.services.local', 'desktopHostSwitcher.instance.local'] as const).map((key) => ({ id: 'local', label: translateNow(key) }))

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
  /** The user wants an entry for this address, whatever else is saved of the server. */
  isSeparate?: boolean
  /** A token that somebody has made for this device or program. */
  token?: string
}

/**
 * A server is who it says it is: one that answers at the address of another gets an entry and id of its own, since whatever is kept under
 * an id belongs to one server. Token and headers go along to a further address only where the user has named the entry.
 */
export async function saveServerByAddress(
  text: string,
  label: string,
  isWanted: IsWanted,
  { known, isLost = false, isSeparate = false, token }: AddressDetails = {},
): Promise<SaveAnswer> {
  const parsed = parseServerAddress(text)
  if (!parsed) return { kind: 'problem', text: ['settings.remoteInstances.direct.error.invalidAddress'] }
  const { persistedUrl: typed, redeemUrl } = parsed
  const edited = isLost ? undefined : known
  let same = edited && listHostAddresses(edited).includes(typed) ? edited : undefined
  let address = typed
  let serverId = same?.serverId
  // Whoever changes only the name may be far from the server.
  if (!same || redeemUrl) {
    const result = await probeAddress(typed)
    if (!isUsableStatus(result.status)) return { kind: 'unusable', result }
    const found = await findServer(typed)
    address = found?.address ?? typed
    serverId = found?.serverId
    // That of a machine behind SSH is a port of this computer, which may be another one's by now.
    const saved = (await readDesktopHosts()).hosts.filter(({ sshForwarded }) => !sshForwarded)
    const isThere = (host: DesktopHost) => listHostAddresses(host).some((other) => other === address || other === typed)
    const isIt = (host: DesktopHost) => (serverId && hostServerId(host) ? hostServerId(host) === serverId : isThere(host))
    // Who answers at an entry may have been learned since it was opened here.
    const current = edited && (saved.find(({ id }) => id === edited.id) ?? edited)
    same = (current ? [current] : [...saved.filter(isThere), ...(known ? [known] : [])]).find(isIt)
    if (!same && (await isThisComputer(serverId))) return thisComputer
    const double = same || isSeparate ? undefined : saved.find(isIt)
    if (double) {
      const text = ['onboarding.remoteConnection.double.text', { server: hostDisplayLabel(double.label) }] as const
      return { kind: 'problem', text: [...text], double: { host: double, isThere: isThere(double) } }
    }
  }
  if (!isWanted()) return { kind: 'cancelled' }
  const clientToken = redeemUrl ? await redeemTunnelLink(redeemUrl.replace(typed, address)) : token
  if (redeemUrl && !clientToken) return { kind: 'problem', text: ['desktopHostSwitcher.error.pairingRejected'] }
  const otherUrls = same && (isPhoneShell() || same.otherUrls) && listHostAddresses(same).filter((other) => other !== address)
  const host: DesktopHost = {
    ...same,
    ...(otherUrls && { otherUrls }),
    ...(serverId && { serverId }),
    ...(clientToken && { clientToken }),
    id: same?.id ?? randomId(),
    // The form has filled in the name of the known one, which may not be the server that was found.
    label: (label !== known?.label && label.trim()) || (same ?? edited)?.label || hostDisplayLabel(address),
    url: address,
    apiUrl: address,
  }
  if (edited && !same) await replaceDesktopHost(edited.id, host)
  else await saveDesktopHost(host)
  return { kind: 'saved', host }
}
