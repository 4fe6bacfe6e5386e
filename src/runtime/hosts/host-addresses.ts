import { parseUrl } from '../../lib/parse-url'
import { withoutTrailingSlash } from '../server-address'
import type { DesktopHost } from './desktop-hosts'

/** The address of a server as it is saved and compared. People leave out how it begins. Null: it is none. */
export function normalizeHostUrl(text: string | undefined): string | null {
  const typed = text?.trim() ?? ''
  const url = parseUrl(/^[a-z][a-z\d+.-]*:\/\//i.test(typed) ? typed : `http://${typed}`)
  if (!url || !/^https?:$/.test(url.protocol) || typed.startsWith(relayPrefix)) return null
  return withoutTrailingSlash(url.origin + url.pathname) + url.search
}

/** Where requests to a saved server go, unless they take the relay. */
export function hostApiUrl({ apiUrl, url }: Pick<DesktopHost, 'apiUrl' | 'url'>): string {
  return apiUrl || url
}

/** Every address at which a saved server may answer, the best first. */
export function listHostAddresses(host: DesktopHost): string[] {
  if (isRelayOnly(host)) return []
  return [...new Set([hostApiUrl(host), ...(host.otherUrls ?? [])].flatMap((address) => normalizeHostUrl(address) ?? []))]
}

/** Whoever answers with another one is another server, and learns no secret. Undefined: nobody knows it yet. */
export function hostServerId({ relay, serverId }: Pick<DesktopHost, 'relay' | 'serverId'>): string | undefined {
  return relay?.serverId ?? serverId
}

type Identified = Pick<DesktopHost, 'relay' | 'serverId' | 'formerServerId'>

/** Whether two entries are surely two servers, whatever else they have in common. */
export function areOtherServers(one: Identified, other: Identified): boolean {
  const [first, second] = [hostServerId(one), hostServerId(other)]
  if (first === undefined || second === undefined || first === second) return false
  return one.formerServerId !== second && other.formerServerId !== first
}

/**
 * Of several that say they are the same server, the one that people have worked with: whoever was added later may only claim it. Without a
 * time the last one in the list is the oldest.
 */
export function findOldest(hosts: readonly DesktopHost[]): DesktopHost | undefined {
  return hosts.toReversed().toSorted((one, other) => (one.addedAt ?? 0) - (other.addedAt ?? 0))[0]
}

export function hostRuntimeKey(hostId: string): string {
  return hostId === 'local' ? 'local' : `host:${hostId}`
}

export function isRelayOnly({ apiUrl, relay }: Pick<DesktopHost, 'apiUrl' | 'relay'>): boolean {
  return !apiUrl && relay !== undefined
}

const relayPrefix = 'relay:'

/** In place of an address, for a server that has none. */
export function relayDisplayAddress(serverId: string): string {
  return relayPrefix + serverId
}

/** A label stays as it is, an address loses what nobody reads. */
export function hostDisplayLabel(text: string): string {
  const label = text.trim()
  if (label.startsWith(relayPrefix)) return label.slice(0, relayPrefix.length + 8)
  const url = /^https?:\/\//i.test(label) ? parseUrl(label) : null
  return url ? withoutTrailingSlash(url.host + url.pathname) : label
}
