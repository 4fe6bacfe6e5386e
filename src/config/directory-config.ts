import type { AgentRecord } from '../runtime/opencode/records'
import type { ProviderRecord } from './models/provider-records'

/** A model in a selection, as it is stored. */
export type SelectedModel = { providerId: string; modelId: string }

export type VariantSelection = {
  /** The user's choice; null: explicitly none, so that the model thinks as it does by itself. */
  override?: string | null
  /** What the defaults gave the model. */
  inherited?: string
}

/** Automatic choices are made anew whenever the catalogue or the defaults change; manual ones stay. */
export type SelectionSource = 'auto' | 'manual'

/** What OpenCode offers in a folder, and what the next prompt there will use. */
export type DirectoryConfigEntry = {
  providers: ProviderRecord[]
  /** False while `providers` is empty or comes from an earlier visit. */
  providersLoaded: boolean
  /** OpenCode's own default model, as model id by provider id; one entry at most. */
  defaultProviders: Record<string, string>
  agents: AgentRecord[]
  agentsLoaded: boolean

  /** Empty: no model is selected. */
  currentProviderId: string
  currentModelId: string
  /** The thinking variant in force; follows from `currentVariantSelection`. */
  currentVariant: string | undefined
  currentVariantSelection: VariantSelection
  currentAgentName: string | undefined
  /** The provider that the provider picker shows. */
  selectedProviderId: string
  /** Models that the user chose for an agent, by the agent's name. */
  agentModelSelections: Record<string, SelectedModel>
  selectionSource: SelectionSource
  agentSelectionSource: SelectionSource

  /** From OpenCode's configuration of the folder. The model may carry "#" and a variant. */
  opencodeDefaultAgent: string | undefined
  opencodeDefaultModel: string | undefined
}

export const blankDirectoryConfig: DirectoryConfigEntry = {
  providers: [],
  providersLoaded: false,
  defaultProviders: {},
  agents: [],
  agentsLoaded: false,
  currentProviderId: '',
  currentModelId: '',
  currentVariant: undefined,
  currentVariantSelection: {},
  currentAgentName: undefined,
  selectedProviderId: '',
  agentModelSelections: {},
  selectionSource: 'auto',
  agentSelectionSource: 'auto',
  opencodeDefaultAgent: undefined,
  opencodeDefaultModel: undefined,
}

export const directoryConfigFields = Object.keys(blankDirectoryConfig) as (keyof DirectoryConfigEntry)[]

export function effectiveVariant({ override, inherited }: VariantSelection): string | undefined {
  return override === undefined ? inherited : (override ?? undefined)
}
