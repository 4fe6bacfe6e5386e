import { create } from 'zustand'
import { opencodeClient } from '../../../runtime/opencode/client'
import { runOpenCodeOperation } from '../../../runtime/opencode/errors'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../../runtime/switch-reset'
import { noticeConcernsScope, subscribeConfigChange } from '../../config-changes'
import { type IntegrationRecord, listModelIntegrations } from './integrations'

type IntegrationsState = {
  /** The folder that they are read for. Null: the active one. */
  directory: string | null
  /** The integrations of model providers. Null: not loaded yet. They stay on screen while they are read again. */
  integrations: readonly IntegrationRecord[] | null
  /** The providers that are switched off. */
  disabledProviders: readonly { id: string; name: string }[]
  hasFailed: boolean
}

const initial: IntegrationsState = { directory: null, integrations: null, disabledProviders: [], hasFailed: false }

export const useIntegrationsStore = create<IntegrationsState>()(() => initial)

let newestLoad = 0

/** What a change of accounts or providers is about. */
export function getAccountsDirectory(): string | null {
  return useIntegrationsStore.getState().directory ?? opencodeClient.getDirectory()
}

/** Never fails: what was known stays. */
export async function loadIntegrations(directory = useIntegrationsStore.getState().directory): Promise<void> {
  const runtime = captureRuntime()
  newestLoad += 1
  const load = newestLoad
  useIntegrationsStore.setState({ directory })
  const change = await readAccounts(directory).catch((error: unknown) => {
    console.warn('[providers] could not read the accounts:', error)
    return { hasFailed: true }
  })
  if (runtime.isCurrent() && load === newestLoad) useIntegrationsStore.setState(change)
}

async function readAccounts(directory: string | null): Promise<Omit<IntegrationsState, 'directory'>> {
  const client = opencodeClient.clientFor(directory)
  const { data: providers } = await runOpenCodeOperation('provider.list', () => client.provider.list())
  return {
    integrations: await listModelIntegrations(directory, providers),
    disabledProviders: providers.filter(({ activation }) => activation === 'disabled').map(({ id, name }) => ({ id, name: name || id })),
    hasFailed: false,
  }
}

subscribeConfigChange((notice) => {
  const isConcerned = noticeConcernsScope(notice, 'credentials') || noticeConcernsScope(notice, 'providers')
  if (isConcerned && useIntegrationsStore.getState().integrations) return loadIntegrations()
})

registerRuntimeReset('caches', () => useIntegrationsStore.setState(initial))
