import type { ConnectionCandidate } from '../../contract/devices'
import { fromBase64Url } from '../../lib/base64url'
import { revealHiddenCharacters } from '../../lib/hidden-characters'
import { isRecord } from '../../lib/is-record'
import { relayDescriptor } from './desktop-hosts'
import { normalizeHostUrl } from './host-addresses'

// The link by which a server lets one more device in. People paste it, or read it as a QR code.

const longestLink = 8192
const longestName = 80

export type ConnectLinkPayload = {
  v: 2
  pairingId: string
  /** Good once. Only the server that has made it may learn it. */
  secret: string
  label?: string
  /** The server's id, however it is reached. */
  fingerprint?: string
  expiresAt?: string
  candidates: ConnectionCandidate[]
}

const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '')

/** People tell their servers by the name: it must neither read as another one nor fill the screen. */
export const readName = (value: unknown) => revealHiddenCharacters(textOf(value)).replace(/\s+/g, ' ').slice(0, longestName)

function parseConnectionCandidate(value: unknown): ConnectionCandidate | null {
  if (!isRecord(value)) return null
  const priority = typeof value.priority === 'number' && Number.isFinite(value.priority) ? { priority: value.priority } : {}
  if (value.type === 'relay') {
    const { data } = relayDescriptor.safeParse(value)
    const grant = textOf(value.grant)
    return data ? { type: 'relay', ...data, ...(grant && { grant }), ...priority } : null
  }
  const url = value.type === 'lan' || value.type === 'tunnel' ? normalizeHostUrl(textOf(value.url)) : null
  return url ? { type: value.type as 'lan' | 'tunnel', url, ...priority } : null
}

function parseConnectLinkPayload(value: unknown): ConnectLinkPayload | null {
  if (!isRecord(value) || value.v !== 2 || !Array.isArray(value.candidates)) return null
  const [pairingId, secret, fingerprint] = [value.pairingId, value.secret, value.fingerprint].map(textOf)
  const label = readName(value.label)
  const candidates = value.candidates.flatMap((candidate) => parseConnectionCandidate(candidate) ?? [])
  if (!pairingId || !secret || candidates.length === 0) return null
  const { expiresAt } = value
  if (expiresAt !== undefined && !(typeof expiresAt === 'string' && Date.parse(expiresAt) > Date.now())) return null
  return {
    v: 2,
    pairingId,
    secret,
    ...(label && { label }),
    ...(fingerprint && { fingerprint }),
    ...(expiresAt && { expiresAt }),
    candidates,
  }
}

/** Null for everything that is no link of ours, and for one that has run out. */
export function parseConnectLink(link: string): ConnectLinkPayload | null {
  const text = link.trim()
  const [, query] = /^morvalen:\/\/connect\/?\?(.*)$/is.exec(text) ?? []
  if (query === undefined || text.length > longestLink) return null
  // As they stand: the text of the payload needs no further encoding.
  const values = new Map(
    query
      .split('&')
      .filter((part) => part.includes('='))
      .map((part) => {
        const end = part.indexOf('=')
        return [part.slice(0, end), part.slice(end + 1)] as const
      }),
  )
  if (values.get('v') !== '2') return null
  try {
    return parseConnectLinkPayload(JSON.parse(new TextDecoder().decode(fromBase64Url(values.get('p') ?? ''))))
  } catch {
    return null
  }
}

/** How the relay is kept with a saved server: what was good for this link alone stays out. */
export function relayOf(candidate: ConnectionCandidate | undefined) {
  if (candidate?.type !== 'relay') return undefined
  const { relayUrl, serverId, hostEncPubJwk } = candidate
  return { relayUrl, serverId, hostEncPubJwk }
}
