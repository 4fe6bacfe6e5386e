import type { SpaceEntry } from '../../../src/contract/spaces'
import { recordAt } from '../../config/editing/differences'
import type { Service } from '../gate/gatekeeper'
import type { SpaceRecord } from '../space-book'
import { type CustomProvider, hostOf, readCustomProviders } from './custom-providers'

/** By this name programs in a space reach the user's own services on this server's machine. "localhost" is the space itself there. */
const serverName = 'server.morvalen.internal'

export type GrantedProviders = {
  /** For the agent of the space. Null: it needs none. */
  configuration: string | null
  keys: Record<string, string>
  services: Service[]
  failures: SpaceEntry['accessFailures']
}

/** What a space gets of the services that it was given, as the configuration has them by now. `keys`: those that it has already. */
export async function readGrantedProviders(
  { projectDirectory, grants }: SpaceRecord,
  keys: Record<string, string>,
): Promise<GrantedProviders> {
  const granted: GrantedProviders = { configuration: null, keys: { ...keys }, services: [], failures: [] }
  const wanted = grants.filter(({ kind }) => kind === 'custom')
  if (wanted.length === 0) return granted
  const known = await readCustomProviders(projectDirectory)
  const providers: Record<string, unknown> = {}
  for (const { provider: id, address, variable, source } of wanted) {
    const provider = known.find((candidate) => candidate.id === id)
    const fail = (code: string, message: string) => granted.failures.push({ provider: id, code, message })
    // Whoever can change the project's files could have the key sent to themselves.
    if (!provider || provider.blocked || provider.address !== address) {
      fail('provider_changed', 'Its address is no longer the one that you allowed.')
      continue
    }
    const key = source.kind === 'config' ? provider.key : keys[variable]
    if (source.kind === 'config' && key === undefined) fail('env_missing', 'The server no longer has its key.')
    if (key !== undefined) granted.keys[variable] = key
    // The project's own copy of the configuration asks for this one.
    if (key !== undefined && provider.variable) granted.keys[provider.variable] = key
    const { entry, service } = moveIntoSpace(provider, variable)
    providers[id] = entry
    granted.services.push(service)
  }
  return { ...granted, configuration: JSON.stringify({ providers }) }
}

function moveIntoSpace({ entry, address, loopback, isOfProject }: CustomProvider, variable: string): { entry: object; service: Service } {
  const url = new URL(address)
  const host = hostOf(url)
  const port = Number(url.port) || (url.protocol === 'https:' ? 443 : 80)
  if (loopback) url.hostname = serverName
  const { apiKey: _apiKey, ...settings } = recordAt(entry, 'settings')
  return {
    entry: { ...entry, env: [variable], settings: { ...settings, baseURL: loopback ? url.href : address } },
    service: { name: loopback ? serverName : host.toLowerCase(), host, port, isOfUser: !isOfProject },
  }
}
