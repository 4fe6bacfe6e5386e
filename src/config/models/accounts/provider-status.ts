import { looksLikeCustomProvider } from '../custom/provider-form'
import type { ProviderRecord } from '../provider-records'
import { credentialsOf, type IntegrationRecord } from './integrations'

export type ProviderCardStatus =
  | { kind: 'accounts'; count: number }
  | { kind: 'reauthNeeded' | 'connected' | 'environment' | 'signInNeeded' }

/** Null: nothing can be said. `integration`: what the provider is signed in to by. */
export function deriveProviderCardStatus(integration: IntegrationRecord | undefined, provider?: ProviderRecord): ProviderCardStatus | null {
  const connections = integration?.connections ?? []
  if (connections.some(({ status }) => status?.status === 'needs_auth')) return { kind: 'reauthNeeded' }
  const count = credentialsOf(integration).length
  if (count > 1) return { kind: 'accounts', count }
  const apiKey = provider?.settings?.apiKey
  if (count === 1 || (typeof apiKey === 'string' && apiKey.trim())) return { kind: 'connected' }
  if (connections.length > 0 || (provider && hasMachineCredentials(provider))) return { kind: 'environment' }
  return integration && !needsNoKey(provider, integration) ? { kind: 'signInNeeded' } : null
}

/** A service of one’s own, such as one on this machine, mostly wants a key only where one or its variable was named. */
export function needsNoKey(provider: ProviderRecord | undefined, { methods }: IntegrationRecord): boolean {
  return provider !== undefined && looksLikeCustomProvider(provider) && methods.every(({ type }) => type === 'key')
}

export type ListedProvider = { id: string; name: string; status: ProviderCardStatus | null; modelCount: number; provider?: ProviderRecord }

/** The providers with models, and those with an account: one without models must not seem to be lost. */
export function listProviders(providers: readonly ProviderRecord[], integrations: readonly IntegrationRecord[] | null): ListedProvider[] {
  const integrationOf = ({ id, integrationID }: ProviderRecord) => integrations?.find((known) => known.id === (integrationID ?? id))
  const withModels = providers.map((provider): ListedProvider => ({
    id: provider.id,
    name: provider.name || provider.id,
    status: integrations && deriveProviderCardStatus(integrationOf(provider), provider),
    modelCount: provider.models.length,
    provider,
  }))
  const known = new Set(providers.flatMap(({ id, integrationID }) => [id, integrationID]))
  const others = (integrations ?? [])
    .filter((integration) => !known.has(integration.id) && integration.connections.length > 0)
    .map((integration): ListedProvider => {
      const { id, name } = integration
      return { id, name: name || id, status: deriveProviderCardStatus(integration), modelCount: 0 }
    })
  return [...withModels, ...others].sort((one, other) => one.name.localeCompare(other.name, undefined, { sensitivity: 'base' }))
}

/** Only some versions of OpenCode tell. */
export function hasMachineCredentials(provider: ProviderRecord): boolean {
  return 'machineCredentials' in provider && provider.machineCredentials === true
}
