/*
 * Tells whether the models or agents of a directory are there, still loading or unavailable;
 * without a directory key it reads the store's top-level state.
 */
import { getDirectoryConfig, useConfigStore } from '../../config/config-store'
import { directoryKeyOf } from '../../config/directory-key'

export type CatalogReadiness = { isReady: boolean; isLoading: boolean; isUnavailable: boolean }

/** Whether there is something to choose from yet. What is known from an earlier visit counts. */
export function useCatalogReadiness(kind: 'models' | 'agents' = 'models', directory?: string | null): CatalogReadiness {
  // The loaded flag makes even an empty list count as ready.
  const isReady = useConfigStore((state) => {
    const key = directoryKeyOf(directory)
    const { providers, providersLoaded, agents, agentsLoaded } = key ? getDirectoryConfig(key, state) : state
    return kind === 'models' ? providersLoaded || providers.length > 0 : agentsLoaded || agents.length > 0
  })
  const hasFailed = useConfigStore((state) => state.lastDisconnectReason === 'init_error')
  // Exactly one flag is true. Readiness outweighs failure: with 3 known models and an init_error,
  // that is isReady.
  return { isReady, isUnavailable: !isReady && hasFailed, isLoading: !isReady && !hasFailed }
}
