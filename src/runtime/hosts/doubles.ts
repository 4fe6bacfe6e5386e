import { hashToken, proveToken } from '../../lib/token-proof'
import { isPhoneShell } from '../platform'
import { type DesktopHost, removeDesktopHost, saveDesktopHost, updateDesktopHost } from './desktop-hosts'
import { hostServerId, listHostAddresses } from './host-addresses'

// People add a server once more, by an address that it hasn't named. It knows a device by one token, the newest.

/** What a server answers to whoever it lets in. `proof`: of the token that this device had before, by the challenge that was sent along. */
export type GivenToken = { clientToken: string | null; challenge?: string; proof?: string }

/** Whether the new token comes from this saved server. Anybody can claim to have its id, so no token is ever tried out. */
export function isProvenBy({ clientToken }: DesktopHost, { challenge, proof }: Pick<GivenToken, 'challenge' | 'proof'>): boolean {
  return Boolean(clientToken && challenge) && proof === proveToken(hashToken(clientToken!), challenge!)
}

/** The other saved servers that are this one: they take the token that it has just given. */
export function findDoubles({ id, ...host }: DesktopHost, given: GivenToken, hosts: readonly DesktopHost[]): DesktopHost[] {
  const serverId = hostServerId(host)
  return hosts.filter((other) => serverId !== undefined && other.id !== id && hostServerId(other) === serverId && isProvenBy(other, given))
}

/** Saves a server that has given a new token. On a phone those of its doubles that nobody has worked with become one with it. */
export async function saveWithDoubles(host: DesktopHost, doubles: readonly DesktopHost[]): Promise<DesktopHost> {
  const unused = doubles.filter(({ clientToken }) => isPhoneShell() && !clientToken)
  const [apiUrl, ...otherUrls] = new Set([host, ...unused].flatMap(listHostAddresses))
  const saved = unused.length > 0 ? { ...host, apiUrl, otherUrls } : host
  await saveDesktopHost(saved)
  for (const double of doubles) {
    if (unused.includes(double)) await removeDesktopHost(double.id)
    else await updateDesktopHost(double.id, { clientToken: host.clientToken })
  }
  return saved
}
