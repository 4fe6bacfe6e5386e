import type { IntegrationMethod as PublishedMethod, ProviderInfo } from '@opencode-ai/client'
import { opencodeClient } from '../../../runtime/opencode/client'
import { runOpenCodeOperation } from '../../../runtime/opencode/errors'
import type { FormRequest } from '../../../runtime/opencode/records'

// What OpenCode can sign in to: model providers, search services and MCP servers. The published types lack what only some
// versions tell.

export type IntegrationField = FormRequest['fields'][number]

type ConnectionStatus = { type: 'ok' } | { type: 'reauth'; url?: string; message?: string }

export type IntegrationCredential = {
  type: 'credential'
  id: string
  /** The name of the account. */
  label: string
  method?: 'key' | 'oauth' | 'external'
  /** The one that OpenCode works with. */
  active?: boolean
  /** OpenCode has no use for it. */
  unused?: boolean
  status?: ConnectionStatus
}
export type IntegrationConnection = IntegrationCredential | { type: 'env'; name: string; status?: ConnectionStatus }

export type SignInMethod = {
  id: string
  /** "command": a program where OpenCode runs signs in. */
  type: 'oauth' | 'command' | 'external'
  label: string
  form?: readonly IntegrationField[]
  command?: readonly string[]
}
export type KeyMethod = { type: 'key'; label?: string; form?: readonly IntegrationField[] }
type EnvMethod = Extract<PublishedMethod, { type: 'env' }>

export type IntegrationRecord = {
  id: string
  name: string
  metadata?: { websearch?: boolean }
  methods: readonly (SignInMethod | KeyMethod | EnvMethod)[]
  connections: readonly IntegrationConnection[]
}

export async function listIntegrations(directory: string | null): Promise<readonly IntegrationRecord[]> {
  return (await runOpenCodeOperation('integration.list', () => opencodeClient.clientFor(directory).integration.list())).data
}

/** Without those of MCP servers, and of search services that have no models. `providers`: all that OpenCode lists. */
export async function listModelIntegrations(
  directory: string | null,
  providers: readonly Pick<ProviderInfo, 'id' | 'integrationID'>[],
): Promise<readonly IntegrationRecord[]> {
  const client = opencodeClient.clientFor(directory)
  const [integrations, servers, searchServices] = await Promise.all([
    listIntegrations(directory),
    client.mcp.list().then(({ data }) => data, () => []),
    client.websearch.providers().then(({ data }) => data, () => []),
  ])
  const withModels = new Set(providers.flatMap(({ id, integrationID }) => [id, integrationID]))
  return integrations.filter(({ id, metadata }) => {
    const isSearchService = metadata?.websearch === true || searchServices.some((service) => service.id === id)
    return servers.every(({ integrationID }) => integrationID !== id) && (!isSearchService || withModels.has(id))
  })
}

export async function readIntegration(integrationID: string, directory: string | null): Promise<IntegrationRecord | null> {
  const client = opencodeClient.clientFor(directory)
  return (await runOpenCodeOperation('integration.get', () => client.integration.get({ integrationID }))).data
}

export function credentialsOf(integration: IntegrationRecord | null | undefined): IntegrationCredential[] {
  return integration?.connections.filter((connection) => connection.type === 'credential') ?? []
}

export function findKeyMethod({ methods }: IntegrationRecord): KeyMethod | undefined {
  return methods.find((method) => method.type === 'key')
}

const signInTypes: readonly string[] = ['oauth', 'command', 'external'] satisfies SignInMethod['type'][]

export function listSignInMethods({ methods }: IntegrationRecord): SignInMethod[] {
  return methods.filter((method): method is SignInMethod => signInTypes.includes(method.type))
}
