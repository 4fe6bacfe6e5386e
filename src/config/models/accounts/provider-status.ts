import { looksLikeCustomProvider } from '../custom/provider-form'
import type { ProviderRecord } from '../provider-records'
import { credentialsOf, type IntegrationRecord } from './integrations'

export type ProviderCardStatus =
  | { kind: 'accounts'; count: number }
  | { kind: 'reauthNeeded' | 'connected' | 'environment' | 'signInNeeded' }

type StatusInput = {
  integrations: readonly IntegrationRecord[] | null
  providerId: string
  /** Written into the provider's own options. */
  optionsApiKey?: unknown
  /** The machine itself has access to it. */
  machineCredentials?: boolean
  provider?: ProviderRecord
}

/** Null: nothing can be said. */
export function deriveProviderCardStatus(input: StatusInput): ProviderCardStatus | null {
  const { integrations, providerId, optionsApiKey, machineCredentials, provider } = input
  if (!integrations) return null
  const integration = integrations.find(({ id }) => id === providerId)
  const connections = integration?.connections ?? []
  if (connections.some(({ status }) => status?.status === 'needs_auth')) return { kind: 'reauthNeeded' }
  const count = credentialsOf(integration).length
  if (count > 1) return { kind: 'accounts', count }
  if (count === 1 || (typeof optionsApiKey === 'string' && optionsApiKey.trim())) return { kind: 'connected' }
  if (machineCredentials || connections.length > 0) return { kind: 'environment' }
  return integration && !needsNoKey(provider, integration) ? { kind: 'signInNeeded' } : null
}

/** A service of one’s own, such as one on this machine, mostly wants a key only where one or its variable was named. */
export function needsNoKey(provider: ProviderRecord | undefined, { methods }: IntegrationRecord): boolean {
  return provider !== undefined && looksLikeCustomProvider(provider) && methods.every(({ type }) => type === 'key')
}

export type ListedProvider = { id: string; name: string; status: ProviderCardStatus | null; modelCount: number; provider?: ProviderRecord }

/** The providers with models, and those with an account: one without models must not seem to be lost. */
export function listProviders(providers: readonly ProviderRecord[], integrations: readonly IntegrationRecord[] | null): ListedProvider[] {
  const withModels = providers.map((provider): ListedProvider => ({
    id: provider.id,
    name: provider.name || provider.id,
    status: deriveProviderCardStatus({
      integrations,
      providerId: provider.integrationID ?? provider.id,
      optionsApiKey: provider.settings?.apiKey,
      machineCredentials: hasMachineCredentials(provider),
      provider,
    }),
    modelCount: provider.models.length,
    provider,
  }))
  const known = new Set(providers.flatMap(({ id, integrationID }) => [id, integrationID]))
  const others = (integrations ?? [])
    .filter((integration) => !known.has(integration.id) && integration.connections.length > 0)
    .map(({ id, name }): ListedProvider => {
      return { id, name: name || id, status: deriveProviderCardStatus({ integrations, providerId: id }), modelCount: 0 }
    })
  return [...withModels, ...others].sort((one, other) => one.name.localeCompare(other.name, undefined, { sensitivity: 'base' }))
}

/** Only some versions of OpenCode tell. */
export function hasMachineCredentials(provider: ProviderRecord): boolean {
  return 'machineCredentials' in provider && provider.machineCredentials === true
}
