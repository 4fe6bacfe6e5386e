import { useCallback, useMemo } from 'react'
import { z } from 'zod'
import { selectProvidersForDirectory } from '../../config/config-reads'
import { useConfigStore } from '../../config/config-store'
import { type IntegrationRecord, listIntegrations } from '../../config/models/accounts/integrations'
import { loadProviders } from '../../config/models/load-providers'
import type { ProviderRecord } from '../../config/models/provider-records'
import { type CustomSpaceProvider, customSpaceProvider, type GrantRequest } from '../../contract/spaces'
import { callServer } from '../../runtime/call-server'
import { useRead } from '../../kit/use-read'

/** Whom an agent asks for the models of these providers. */
const domains: Record<string, string> = {
  anthropic: 'api.anthropic.com',
  openai: 'api.openai.com',
  google: 'generativelanguage.googleapis.com',
  openrouter: 'openrouter.ai',
  mistral: 'api.mistral.ai',
  groq: 'api.groq.com',
  deepseek: 'api.deepseek.com',
  xai: 'api.x.ai',
}

export type KeyProvider = {
  id: string
  name: string
  /** In which agents look for the key. */
  variable: string
  /** The server has the key there. */
  isSet: boolean
  /** Left out where nobody knows it. The space will ask for it. */
  domain?: string
  /** A service with an address of its own. */
  custom?: CustomSpaceProvider
}

export type KeyProviderReading = { providers: KeyProvider[]; isReading: boolean; failure: string | null; again(): void }

/** The providers that OpenCode knows for this folder of the server's machine, and takes a key for from a variable. The one in use comes first. */
export function useKeyProviders(directory: string | null): KeyProviderReading {
  const providers = useConfigStore((state) => selectProvidersForDirectory(state, directory))
  const current = useConfigStore((state) => state.currentProviderId)
  const { value, ...reading } = useRead(
    useCallback(
      async (signal: AbortSignal) => {
        const query = { projectDirectory: directory ?? '' }
        const list = callServer('/api/spaces/custom-providers', z.array(customSpaceProvider), { query, signal })
        const loading = directory === null ? undefined : loadProviders({ directory, source: 'spaceKeys' })
        const [integrations, custom] = await Promise.all([listIntegrations(directory), directory === null ? [] : list, loading])
        return { integrations, custom }
      },
      [directory],
    ),
  )
  const joined = useMemo(() => {
    if (!value) return []
    const known = joinCustomProviders(findKeyProviders(providers, value.integrations), value.custom)
    return known.toSorted((one, other) => Number(other.id === current) - Number(one.id === current))
  }, [providers, value, current])
  return { providers: joined, ...reading }
}

/** The project's files may give any provider another address. Then its key goes there, also where OpenCode knows a usual one. */
export function joinCustomProviders(known: readonly KeyProvider[], custom: readonly CustomSpaceProvider[]): KeyProvider[] {
  const usual = known.filter(({ id }) => custom.every((provider) => provider.id !== id))
  return [
    ...usual,
    ...custom.map((provider) => ({
      id: provider.id,
      name: provider.name,
      variable: provider.variable ?? '',
      isSet: provider.hasKey,
      custom: provider,
    })),
  ]
}

export function findKeyProviders(
  providers: readonly Pick<ProviderRecord, 'id' | 'name' | 'integrationID'>[],
  integrations: readonly IntegrationRecord[],
): KeyProvider[] {
  return providers.flatMap(({ id, name, integrationID }) => {
    const { methods = [], connections = [] } = integrations.find((integration) => integration.id === (integrationID ?? id)) ?? {}
    const names = methods.flatMap((method) => (method.type === 'env' ? method.names : []))
    const isSet = (variable: string) => connections.some((connection) => connection.type === 'env' && connection.name === variable)
    const variable = names.find(isSet) ?? names[0]
    return variable ? [{ id, name: name || id, variable, isSet: isSet(variable), domain: domains[id] }] : []
  })
}

/**
 * Where a space gets a key from. `value`: the key itself, or the name of a variable of the server; "": of the usual one. "config" and
 * "keyless" are for services with an address of their own: with the key that OpenCode's configuration has for them, or without any.
 */
export type KeyChoice = { source: 'none' | 'env' | 'typed' | 'config' | 'keyless'; value: string }
export const noKey: KeyChoice = { source: 'none', value: '' }

export function listKeySources({ custom }: KeyProvider): Exclude<KeyChoice['source'], 'none'>[] {
  if (!custom) return ['env', 'typed']
  if (custom.blocked) return []
  return custom.hasKey ? ['config', 'typed'] : ['keyless', 'typed']
}

/** For the provider that somebody works with: they will want it there, too. What the project's files name is never chosen unasked. */
export function usualKeyChoice({ isSet, custom }: KeyProvider): KeyChoice {
  if (!custom) return isSet ? { source: 'env', value: '' } : noKey
  if (custom.isOfProject || custom.blocked) return noKey
  return custom.hasKey ? { source: 'config', value: '' } : custom.loopback ? { source: 'keyless', value: '' } : noKey
}

export const isKeyComplete = ({ source, value }: KeyChoice) => source !== 'typed' || value.trim() !== ''

export function toGrantRequest({ id, variable, custom }: KeyProvider, { source, value }: KeyChoice): GrantRequest {
  const text = value.trim()
  if (custom) {
    const given =
      source === 'typed' ? { kind: 'typed' as const, value: text } : { kind: source === 'config' ? ('config' as const) : ('none' as const) }
    return { provider: id, kind: 'custom', address: custom.address, source: given }
  }
  const from = source === 'typed' ? { kind: 'typed' as const, value: text } : { kind: 'env' as const, name: text || variable }
  return { provider: id, kind: 'model', variable, source: from }
}
