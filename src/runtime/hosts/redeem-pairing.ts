import { type ConnectionCandidate, pairingRedeemed, type PairingRedemption } from '../../contract/devices'
import { randomId } from '../../lib/random-id'
import { readInstallId } from '../app-descriptor'
import { recordConnectionDebug } from '../connection-log'
import { isPhoneShell, operatingSystem } from '../platform'
import { platformFetch } from '../platform-fetch'
import { createRelayTunnelClient } from '../relay/relay-tunnel-client'
import { joinServerPath } from '../server-address'
import { type ConnectLinkPayload, readName, relayOf } from './connect-link'
import type { DesktopHost } from './desktop-hosts'
import { isProvenBy } from './doubles'
import {
  findOldest,
  hostApiUrl,
  hostDisplayLabel,
  hostServerId,
  listHostAddresses,
  normalizeHostUrl,
  relayDisplayAddress,
} from './host-addresses'
import { readServerId } from './server-id'

// A device gets its own token for the secret of a link.

const redeemPath = '/api/client-auth/pairing/redeem'
const longestAttempt = 15_000

type RedeemAnswer =
  | { kind: 'success'; token: string; serverName: string; proof?: string }
  /** The server doesn't take this link. */
  | { kind: 'rejected' }
  | { kind: 'http-error'; status: number }
  | { kind: 'invalid-response' }

export async function classifyRedeemAnswer(answer: Response): Promise<RedeemAnswer> {
  if ([401, 403, 404, 410].includes(answer.status)) return { kind: 'rejected' }
  if (!answer.ok) return { kind: 'http-error', status: answer.status }
  const { data } = pairingRedeemed.safeParse(await answer.json().catch(() => null))
  const token = data?.clientToken.trim()
  if (!data || !token) return { kind: 'invalid-response' }
  return { kind: 'success', token, serverName: readName(data.server.label), ...(data.proof && { proof: data.proof }) }
}

export type Redemption =
  | { kind: 'success'; token: string; serverName: string; candidate: ConnectionCandidate; proof?: string; challenge?: string }
  | Exclude<RedeemAnswer, { kind: 'success' }>
  /** Nobody has answered on any way. */
  | { kind: 'unreachable' }

type Device = Pick<PairingRedemption, 'clientKind' | 'clientLabel' | 'deviceName'>

/** Tries one way after the other, and the relay last: it has few places. Of several failures it answers the one that says most. */
export async function redeemInvitation(link: ConnectLinkPayload, device: Device): Promise<Redemption> {
  const dedupeKey = readDeviceKey(device.clientKind)
  const challenge = randomId()
  const request: PairingRedemption = {
    challenge,
    pairingId: link.pairingId,
    secret: link.secret,
    clientLabel: link.label ?? device.clientLabel,
    clientKind: device.clientKind,
    deviceName: device.deviceName,
    devicePlatform: operatingSystem(),
    // Whoever gets the answer twice, since the first one was lost, is still the same device.
    ...(dedupeKey && { dedupeKey }),
  }
  const relays = link.candidates.filter(({ type }) => type === 'relay')
  const serverId = link.fingerprint ?? relayOf(relays[0])?.serverId
  let failure: Redemption = { kind: 'unreachable' }
  for (const candidate of [...(await findAddresses(link, serverId)), ...relays]) {
    const answer = await redeemBy(candidate, request).catch(() => null)
    recordConnectionDebug('pairing:redeem', { way: candidate.type, answer: answer?.kind ?? 'none' })
    if (answer?.kind === 'success') return { ...answer, candidate, challenge }
    if (answer && (answer.kind === 'rejected' || failure.kind === 'unreachable')) failure = answer
  }
  return failure
}

function readDeviceKey(kind: Device['clientKind']): string | null {
  try {
    return `${kind}:${readInstallId()}`
  } catch {
    return null
  }
}

/**
 * Where the server itself answers. In another network anybody may have its address, and the secret isn't for them; and whoever is
 * far from home doesn't wait for one address after the other.
 */
async function findAddresses({ candidates }: ConnectLinkPayload, serverId: string | undefined): Promise<ConnectionCandidate[]> {
  const found = candidates.map(async (candidate) => {
    if (candidate.type === 'relay') return []
    return serverId === undefined || (await readServerId(candidate.url)) === serverId ? [candidate] : []
  })
  return (await Promise.all(found)).flat()
}

/** Rejects when nobody answers. */
async function redeemBy(candidate: ConnectionCandidate, request: PairingRedemption): Promise<RedeemAnswer> {
  const signal = AbortSignal.timeout(longestAttempt)
  const init: RequestInit = {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Accept: 'application/json' },
    body: JSON.stringify(request),
    signal,
  }
  if (candidate.type !== 'relay') {
    return classifyRedeemAnswer(await platformFetch(joinServerPath(candidate.url, redeemPath), { ...init, credentials: 'omit' }))
  }
  const tunnel = createRelayTunnelClient(candidate)
  try {
    return await classifyRedeemAnswer(await tunnel.fetch(redeemPath, init))
  } finally {
    tunnel.close()
  }
}

// ---- keeping it

type Redeemed = Omit<Extract<Redemption, { kind: 'success' }>, 'kind'>

/** The saved servers without those that the link names and does not lead to: any code can hold the id of another server. */
export function withoutClaimed(hosts: readonly DesktopHost[], link: ConnectLinkPayload, redeemed: Redeemed): DesktopHost[] {
  const named = new Set([link.fingerprint, ...link.candidates.map((way) => relayOf(way)?.serverId)])
  return hosts.filter((host) => {
    const serverId = hostServerId(host)
    return serverId === undefined || !named.has(serverId) || isFrom(host, redeemed)
  })
}

/** Whether the token is one of this saved server. */
function isFrom(host: DesktopHost, redeemed: Redeemed): boolean {
  const { candidate } = redeemed
  const isKnownWay =
    candidate.type === 'relay'
      ? host.relay?.hostEncPubJwk.x === candidate.hostEncPubJwk.x && host.relay.hostEncPubJwk.y === candidate.hostEncPubJwk.y
      : listHostAddresses(host).includes(candidate.url)
  return isKnownWay || isProvenBy(host, redeemed)
}

/**
 * The saved server that a link leads to, with the new token. Null: the link names no way that could be kept. `hosts`: those that it may be,
 * `named`: those whose names are taken.
 */
export function describePairedHost(
  link: ConnectLinkPayload,
  { token, serverName, candidate }: Redeemed,
  hosts: readonly DesktopHost[],
  named: readonly Pick<DesktopHost, 'id' | 'label'>[] = hosts,
): DesktopHost | null {
  const relay = relayOf(candidate.type === 'relay' ? candidate : link.candidates.find(({ type }) => type === 'relay'))
  const serverId = relay?.serverId ?? link.fingerprint
  const addresses = link.candidates.flatMap((way) => (way.type === 'relay' ? [] : [way]))
  // A phone leaves the house, and comes back: it keeps them all.
  const keepsAll = isPhoneShell() && serverId !== undefined
  const direct = candidate.type === 'relay' || (candidate.type === 'tunnel' && keepsAll) ? addresses[0] : candidate
  const apiUrl = direct?.url
  const otherUrls = keepsAll ? addresses.map((way) => way.url).filter((address) => address !== apiUrl) : []
  const url = apiUrl ?? (relay && relayDisplayAddress(relay.serverId))
  if (!url) return null
  const known = findOldest(
    hosts.filter((host) =>
      hostServerId(host) ? hostServerId(host) === serverId : !relay && !host.sshForwarded && normalizeHostUrl(hostApiUrl(host)) === url,
    ),
  )
  // An earlier address is gone with the link that named it.
  const { apiUrl: _former, otherUrls: _others, ...kept } = known ?? {}
  const address = hostDisplayLabel(url)
  const name = link.label ?? known?.label ?? (serverName || address)
  const isTaken = name !== known?.label && named.some(({ id, label }) => id !== known?.id && isSameName(label, name))
  return {
    ...kept,
    id: known?.id ?? randomId(),
    label: isTaken ? `${name} (${address})` : name,
    url,
    ...(apiUrl && { apiUrl }),
    ...(otherUrls.length > 0 && { otherUrls }),
    clientToken: token,
    ...(relay && { relay }),
    ...(serverId && !relay && { serverId }),
  }
}

/** For whoever reads them in a list. */
function isSameName(one: string, other: string): boolean {
  const [first, second] = [one, other].map((name) => name.normalize('NFKC').trim().toLowerCase())
  return first === second
}
