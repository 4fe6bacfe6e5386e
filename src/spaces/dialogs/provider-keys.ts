import { useCallback, useEffect } from 'react'
import { selectProvidersForDirectory } from '../../config/config-reads'
import { useConfigStore } from '../../config/config-store'
import { type IntegrationRecord, listIntegrations } from '../../config/models/accounts/integrations'
import { loadProviders } from '../../config/models/load-providers'
import type { ProviderRecord } from '../../config/models/provider-records'
import type { GrantRequest } from '../../contract/spaces'
import { useRead } from './use-read'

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
}

/** The providers that OpenCode knows for this folder of the server's machine, and takes a key for from a variable. */
export function useKeyProviders(directory: string | null): KeyProvider[] {
  const providers = useConfigStore((state) => selectProvidersForDirectory(state, directory))
  useEffect(() => {
    if (directory !== null) void loadProviders({ directory, source: 'spaceKeys' })
  }, [directory])
  const { value: integrations } = useRead(useCallback(() => listIntegrations(directory), [directory]))
  return findKeyProviders(providers, integrations ?? [])
}

export function findKeyProviders(providers: readonly Pick<ProviderRecord, 'id' | 'name' | 'integrationID'>[], integrations: readonly IntegrationRecord[]): KeyProvider[] {
  return providers.flatMap(({ id, name, integrationID }) => {
    const { methods = [], connections = [] } = integrations.find((integration) => integration.id === (integrationID ?? id)) ?? {}
    const names = methods.flatMap((method) => (method.type === 'env' ? method.names : []))
    const isSet = (variable: string) => connections.some((connection) => connection.type === 'env' && connection.name === variable)
    const variable = names.find(isSet) ?? names[0]
    return variable ? [{ id, name: name || id, variable, isSet: isSet(variable), domain: domains[id] }] : []
  })
}

/** Where a space gets a key from. `value`: the key itself, or the name of a variable of the server; "": of the usual one. */
export type KeyChoice = { source: 'none' | 'env' | 'typed'; value: string }
export const noKey: KeyChoice = { source: 'none', value: '' }
export const keyOfServer: KeyChoice = { source: 'env', value: '' }

export const isKeyComplete = ({ source, value }: KeyChoice) => source !== 'typed' || value.trim() !== ''

export function toGrantRequest({ id, variable }: KeyProvider, { source, value }: KeyChoice): GrantRequest {
  const text = value.trim()
  const from = source === 'typed' ? { kind: 'typed' as const, value: text } : { kind: 'env' as const, name: text || variable }
  return { provider: id, kind: 'model', variable, source: from }
}
