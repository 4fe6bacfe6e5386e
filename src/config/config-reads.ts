import type { AgentRecord } from '../runtime/opencode/records'
import { getDirectoryConfig, useConfigStore, type ConfigState } from './config-store'
import { directoryKeyOf } from './directory-key'
import { modelMetadataKey, type ModelMetadata } from './models/model-metadata'
import { findProviderModel, type ModelRecord, type ProviderRecord } from './models/provider-records'

// Reads of the configuration store. Without a state they answer for now; as selectors, `useConfigStore(getCurrentModel)`,
// those that answer something the store holds follow it.

export function getCurrentModel(state: ConfigState = useConfigStore.getState()): ModelRecord | undefined {
  return findProviderModel(state.providers, state.currentProviderId, state.currentModelId)
}

export function getModelMetadata(providerId: string, modelId: string): ModelMetadata | undefined {
  return useConfigStore.getState().modelsMetadata.get(modelMetadataKey(providerId, modelId))
}

/** The agents to choose from. */
export function getVisibleAgents(state: ConfigState = useConfigStore.getState()): AgentRecord[] {
  return state.agents.filter((agent) => !agent.hidden)
}

export function selectProvidersForDirectory(state: ConfigState, directory: string | null | undefined): ProviderRecord[] {
  return getDirectoryConfig(directoryKeyOf(directory) ?? state.activeDirectoryKey, state).providers
}

export function selectAgentsForDirectory(state: ConfigState, directory: string | null | undefined): AgentRecord[] {
  return getDirectoryConfig(directoryKeyOf(directory) ?? state.activeDirectoryKey, state).agents
}

/** The window's own as long as nobody has asked for those of that folder. */
export function selectKnownAgents(state: ConfigState, directory: string | null | undefined): AgentRecord[] {
  const agents = selectAgentsForDirectory(state, directory)
  return agents.length > 0 ? agents : state.agents
}
