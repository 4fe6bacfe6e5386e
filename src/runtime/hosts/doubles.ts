import { isPhoneShell } from '../platform'
import { type DesktopHost, removeDesktopHost, saveDesktopHost, updateDesktopHost } from './desktop-hosts'
import { hostServerId, listHostAddresses } from './host-addresses'
import { probeHostRoute } from './probes'

// People add a server once more, by an address that it hasn't named. It knows a device by one token, the newest.

/** The other saved servers that are this one: they take the token that it has just given. Anybody can claim to have its id. */
export async function findDoubles({ id, clientToken, ...host }: DesktopHost, hosts: readonly DesktopHost[]): Promise<DesktopHost[]> {
  const serverId = hostServerId(host)
  const alike = serverId ? hosts.filter((other) => other.id !== id && hostServerId(other) === serverId) : []
  const found = await Promise.all(alike.map((other) => probeHostRoute({ ...other, clientToken })))
  return alike.filter((_other, index) => found[index]!.status === 'ok')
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
