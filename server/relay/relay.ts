import type { ConnectionCandidate } from '../../src/contract/devices'
import { relayServicePath, type RelayStatus } from '../../src/contract/relay'
import { listNetworkAddresses } from '../access/network-addresses'
import type { ServerIdentity } from '../access/server-identity'
import type { Environment } from '../environment'
import type { Log } from '../log'
import type { Services } from '../services'
import { RelayHost } from './relay-host'
import { RelayKeys } from './relay-keys'

type RelayOptions = { environment: Environment; identity: ServerIdentity; connect: Services['connect']; log: Log }

export type Relay = {
  status(): RelayStatus
  /** Makes new keys. Whoever knows the old ones finds nobody behind the relay any more. */
  resetIdentity(): Promise<void>
  /** How devices reach this server through it now. */
  routes(): ConnectionCandidate[]
  close(): void
}

/** This server's way through the relay. */
export async function openRelay({ environment, identity, connect, log }: RelayOptions): Promise<Relay> {
  const relayUrl = environment.relayUrl ?? (environment.isRelayService ? addressOfOwnService(environment) : null)
  if (!relayUrl) return { status: () => ({ identityConflict: false }), resetIdentity: () => identity.renew(), routes: () => [], close() {} }
  const keys = await RelayKeys.open(environment.dataDirectory)
  return new RelayHost({ relayUrl, identity, keys, server: { connect, port: environment.port }, log })
}

/** As other devices find it, if any can. */
function addressOfOwnService({ host, port }: Environment): string {
  const [address = `http://localhost:${port}`] = listNetworkAddresses(host, port)
  return address.replace(/^http/, 'ws') + relayServicePath
}
