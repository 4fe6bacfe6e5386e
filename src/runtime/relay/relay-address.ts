/*
 * Builds the address at which an application opens its socket to the relay, and interprets the
 * codes with which that socket closes. Of the three codes that have a text of their own, two also
 * count as final; a server that is away does not, so another attempt stays possible.
 */
import { version } from '../../../package.json'
import { relayCloseCodes, relayProtocolVersion } from '../../contract/relay'
import { operatingSystem } from '../platform'

type Host = { relayUrl: string; serverId: string; grant?: string }

/** Where an application reaches a server behind the relay. */
export function relayAddressOf({ relayUrl, serverId, grant }: Host): string {
  const url = new URL(relayUrl)
  const query = {
    v: String(relayProtocolVersion),
    role: 'client',
    serverId,
    appId: 'morvalen',
    appVersion: version,
    platform: operatingSystem(),
    ...(grant && { grant }),
  }
  // `set` replaces a parameter that `relayUrl` already carries under the same name and keeps its
  // others.
  for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value)
  return url.href
}

const closeTexts: Record<number, string> = {
  [relayCloseCodes.wrongVersion]: 'The relay does not speak with this version of the application.',
  [relayCloseCodes.hostAway]: 'The server is not connected to the relay.',
  [relayCloseCodes.tooManyClients]: 'Too many devices are connected to this server through the relay.',
}

export function describeRelayClose(code: number): string {
  return closeTexts[code] ?? `relay socket closed (code ${code})`
}

/** After these the relay would refuse the next attempt, too. */
export function isFinalRelayClose(code: number): boolean {
  return code === relayCloseCodes.wrongVersion || code === relayCloseCodes.tooManyClients
}
