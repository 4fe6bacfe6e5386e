/*
 * Reads the integrations that OpenCode can connect to and narrows them to those that matter for
 * models. The record type replaces the client's lists of methods and connections with unions that
 * the helpers at the end sort by their `type`. Requests are made for the folder passed in, and
 * nothing is kept here between calls. A failed read of integrations rejects and is left to the
 * caller.
 */
import type {
  ConnectionCredentialInfo,
  ConnectionEnvInfo,
  IntegrationCommandMethod,
  IntegrationEnvMethod,
  IntegrationExternalMethod,
  IntegrationInfo,
  IntegrationKeyMethod,
  IntegrationOAuthMethod,
  ProviderInfo,
} from '@opencode/client'
import { opencodeClient } from '../../../runtime/opencode/client'
import { runOpenCodeOperation } from '../../../runtime/opencode/errors'
import type { FormRequest } from '../../../runtime/opencode/records'

// What OpenCode can sign in to: model providers, search services and MCP servers.

export type IntegrationField = FormRequest['fields'][number]

/** `unused`: OpenCode has no use for it, as only the demonstration agent tells. */
export type IntegrationCredential = ConnectionCredentialInfo & { unused?: boolean }
export type IntegrationConnection = IntegrationCredential | ConnectionEnvInfo

/** "command": a program where OpenCode runs signs in. */
export type SignInMethod = IntegrationOAuthMethod | IntegrationCommandMethod | IntegrationExternalMethod
export type KeyMethod = IntegrationKeyMethod

/**
 * Both lists are typed anew, since a credential here may bear `unused`, which the client's type is
 * extended with.
 */
export type IntegrationRecord = Omit<IntegrationInfo, 'methods' | 'connections'> & {
  methods: readonly (SignInMethod | KeyMethod | IntegrationEnvMethod)[]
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
  // The integrations are required, the other two lists only help to filter. If one of those can't
  // be read, it counts as empty, and the entries it would have removed may stay in the list.
  const [integrations, servers, searchServices] = await Promise.all([
    listIntegrations(directory),
    client.mcp.list().then(
      ({ data }) => data,
      () => [],
    ),
    client.websearch.providers().then(
      ({ data }) => data,
      () => [],
    ),
  ])
  // Both ids count, as a provider may name an integration with another id than its own. A missing
  // `integrationID` puts undefined into the set, which equals no id.
  const withModels = new Set(providers.flatMap(({ id, integrationID }) => [id, integrationID]))
  return integrations.filter(({ id, metadata }) => {
    const isSearchService = metadata?.websearch === true || searchServices.some((service) => service.id === id)
    // An integration that an MCP server names is dropped in any case; having models saves search
    // services only.
    return servers.every(({ integrationID }) => integrationID !== id) && (!isSearchService || withModels.has(id))
  })
}

export async function readIntegration(integrationID: string, directory: string | null): Promise<IntegrationRecord | null> {
  const client = opencodeClient.clientFor(directory)
  return (await runOpenCodeOperation('integration.get', () => client.integration.get({ integrationID }))).data
}

/**
 * Accepts an integration that isn't there and answers with an empty list, so callers can loop
 * without a check. Environment connections are left out: they have no credential to remove.
 */
export function credentialsOf(integration: IntegrationRecord | null | undefined): IntegrationCredential[] {
  return integration?.connections.filter((connection) => connection.type === 'credential') ?? []
}

export function findKeyMethod({ methods }: IntegrationRecord): KeyMethod | undefined {
  return methods.find((method) => method.type === 'key')
}

/**
 * Typed as plain strings so that `includes` can be asked about "key" and "env", too. `satisfies`
 * rejects a wrong name but doesn't notice a missing one: a new kind of sign-in has to be added
 * here as well.
 */
const signInTypes: readonly string[] = ['oauth', 'command', 'external'] satisfies SignInMethod['type'][]

export function listSignInMethods({ methods }: IntegrationRecord): SignInMethod[] {
  return methods.filter((method): method is SignInMethod => signInTypes.includes(method.type))
}
