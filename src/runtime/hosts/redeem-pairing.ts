import { type ConnectionCandidate, pairingRedeemed, type PairingRedemption } from '../../contract/devices'
import { isRecord } from '../../lib/is-record'
import { randomId } from '../../lib/random-id'
import { readInstallId } from '../app-descriptor'
import { operatingSystem } from '../platform'
import { platformFetch } from '../platform-fetch'
import { createRelayTunnelClient } from '../relay/relay-tunnel-client'
import { joinServerPath } from '../server-address'
import { type ConnectLinkPayload, parseConnectLink, relayOf } from './connect-link'
import type { DesktopHost } from './desktop-hosts'
import { hostApiUrl, hostDisplayLabel, normalizeHostUrl, relayDisplayAddress } from './host-addresses'

// A device gets its own token for the secret of a link.

const redeemPath = '/api/client-auth/pairing/redeem'
const longestAttempt = 15_000

export type RedeemAnswer =
  | { kind: 'success'; token: string }
  /** The server doesn't take this link. */
  | { kind: 'rejected' }
  | { kind: 'http-error'; status: number }
  | { kind: 'invalid-response' }

export async function classifyRedeemAnswer(answer: Response): Promise<RedeemAnswer> {
  if ([401, 403, 404, 410].includes(answer.status)) return { kind: 'rejected' }
  if (!answer.ok) return { kind: 'http-error', status: answer.status }
  const { data } = pairingRedeemed.safeParse(await answer.json().catch(() => null))
  const token = data?.clientToken.trim()
  return token ? { kind: 'success', token } : { kind: 'invalid-response' }
}

export type Redemption =
  | { kind: 'success'; token: string; candidate: ConnectionCandidate }
  | Exclude<RedeemAnswer, { kind: 'success' }>
  /** Nobody has answered on any way. */
  | { kind: 'unreachable' }

type Device = Pick<PairingRedemption, 'clientKind' | 'clientLabel' | 'deviceName'>

/** Tries one way after the other, and the relay last: it has few places. Of several failures it answers the one that says most. */
export async function redeemInvitation(link: ConnectLinkPayload, device: Device): Promise<Redemption> {
  const dedupeKey = readDeviceKey(device.clientKind)
  const request: PairingRedemption = {
    pairingId: link.pairingId,
    secret: link.secret,
    clientLabel: link.label ?? device.clientLabel,
    clientKind: device.clientKind,
    deviceName: device.deviceName,
    devicePlatform: operatingSystem(),
    // Whoever gets the answer twice, since the first one was lost, is still the same device.
    ...(dedupeKey && { dedupeKey }),
  }
  const isRelay = ({ type }: ConnectionCandidate) => type === 'relay'
  const serverId = link.fingerprint ?? relayOf(link.candidates.find(isRelay))?.serverId
  let failure: Redemption = { kind: 'unreachable' }
  for (const candidate of [...link.candidates.filter((one) => !isRelay(one)), ...link.candidates.filter(isRelay)]) {
    const answer = await redeemBy(candidate, request, serverId).catch(() => null)
    if (answer?.kind === 'success') return { ...answer, candidate }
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

/** Null: somebody else answers there. Rejects when nobody does. */
async function redeemBy(candidate: ConnectionCandidate, request: PairingRedemption, serverId: string | undefined): Promise<RedeemAnswer | null> {
  const signal = AbortSignal.timeout(longestAttempt)
  const init: RequestInit = {
    method: 'POST', headers: { 'Content-Type': 'application/json', Accept: 'application/json' }, body: JSON.stringify(request), signal,
  }
  if (candidate.type !== 'relay') {
    const isServer = serverId === undefined || (await readServerId(candidate.url, signal)) === serverId
    return isServer ? classifyRedeemAnswer(await platformFetch(joinServerPath(candidate.url, redeemPath), { ...init, credentials: 'omit' })) : null
  }
  const tunnel = createRelayTunnelClient(candidate)
  try {
    return await classifyRedeemAnswer(await tunnel.fetch(redeemPath, init))
  } finally {
    tunnel.close()
  }
}

/** In another network anybody may have the address: the secret isn't for them. */
async function readServerId(url: string, signal: AbortSignal): Promise<unknown> {
  const health: unknown = await (await platformFetch(joinServerPath(url, '/health'), { credentials: 'omit', signal })).json()
  return isRecord(health) ? health.serverId : undefined
}

// ---- the desktop application

export const desktopDevice = { clientKind: 'desktop', clientLabel: 'Morvalen Desktop', deviceName: 'Morvalen Desktop' } as const

/** The saved server that a link leads to, with the new token. Null: the link names no way that could be kept. */
export function describePairedHost(
  link: ConnectLinkPayload, { token, candidate }: { token: string; candidate: ConnectionCandidate }, hosts: readonly DesktopHost[],
): DesktopHost | null {
  const relay = relayOf(candidate.type === 'relay' ? candidate : link.candidates.find(({ type }) => type === 'relay'))
  const direct = candidate.type === 'relay' ? link.candidates.find(({ type }) => type !== 'relay') : candidate
  const apiUrl = direct && direct.type !== 'relay' ? direct.url : undefined
  const url = apiUrl ?? (relay && relayDisplayAddress(relay.serverId))
  if (!url) return null
  const known = hosts.find((host) =>
    relay ? host.relay?.serverId === relay.serverId : !host.relay && normalizeHostUrl(hostApiUrl(host)) === url)
  // An earlier address is gone with the link that named it.
  const { apiUrl: _former, ...kept } = known ?? {}
  return {
    ...kept,
    id: known?.id ?? randomId(),
    label: link.label ?? known?.label ?? hostDisplayLabel(url),
    url,
    ...(apiUrl && { apiUrl }),
    clientToken: token,
    ...(relay && { relay }),
  }
}

type PairedHost = {
  hostId: string
  host: DesktopHost
  /** The list with the server in its place. Save the server alone (`saveDesktopHost`): meanwhile others may have come. */
  hosts: DesktopHost[]
}

/** Fails with the message "invalid-connect-link", "pairing-redeem-failed" or "pairing-missing-transport". */
export async function redeemPairingLink(text: string, hosts: readonly DesktopHost[]): Promise<PairedHost> {
  const link = parseConnectLink(text)
  if (!link) throw new Error('invalid-connect-link')
  const redemption = await redeemInvitation(link, desktopDevice)
  if (redemption.kind !== 'success') throw new Error('pairing-redeem-failed')
  const host = describePairedHost(link, redemption, hosts)
  if (!host) throw new Error('pairing-missing-transport')
  const isKnown = hosts.some(({ id }) => id === host.id)
  return { hostId: host.id, host, hosts: isKnown ? hosts.map((one) => (one.id === host.id ? host : one)) : [host, ...hosts] }
}
