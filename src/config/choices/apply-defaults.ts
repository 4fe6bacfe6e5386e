import type { ConfigRecord } from '../../runtime/opencode/conversion/convert-records'
import { recordStartupTrace } from '../../runtime/startup-trace'
import { useUIStore } from '../../shell/ui-store'
import { isAutoModelUnusable } from '../models/auto-routing'
import { changeDirectoryConfig, getDirectoryConfig, useConfigStore } from '../config-store'
import {
  chosenDefaultModel,
  keepManualSelection,
  resolveDefaultSelection,
  type DefaultSelection,
  type DefaultSelectionInput,
  type FallbackPreferences,
  type ProjectDefaults,
} from './default-selection'
import type { DirectoryConfigEntry, SelectionSource, VariantSelection } from '../directory-config'
import { directoryKeyOf } from '../directory-key'
import { normalizeConfigModel } from '../models/model-references'
import { getSyncedDirectoryConfig } from '../opencode-configs'
import { getProjectDefaults } from './project-defaults'

// The rules of default-selection.ts, applied to the store.

/**
 * The model that the user took last is the best guess; after the user's others OpenCode's own default. Who never took one for a chat
 * has taken the recent ones for something else, such as a second attempt.
 */
export function readFallbackPreferences(defaultProviders: DirectoryConfigEntry['defaultProviders']): FallbackPreferences {
  const { hiddenModels, lastSelectedModel, recentModels, favoriteModels } = useUIStore.getState()
  const openCodeDefault = Object.entries(defaultProviders).map(([providerID, modelID]) => ({ providerID, modelID }))
  const taken = lastSelectedModel ? [lastSelectedModel, ...recentModels] : []
  return { hiddenModels, preferredModels: [...taken, ...favoriteModels, ...openCodeDefault] }
}

/** What the rules need to know of a folder. */
function readDefaults(entry: DirectoryConfigEntry, projectDefaults: ProjectDefaults): DefaultSelectionInput {
  const { settingsDefaultAgent, settingsDefaultModel, settingsDefaultVariant, settingsDefaultsLoaded } = useConfigStore.getState()
  return {
    ...projectDefaults,
    settingsDefaultAgent,
    settingsDefaultModel,
    settingsDefaultVariant,
    agents: entry.agents,
    providers: entry.providers,
    opencodeDefaultAgent: entry.opencodeDefaultAgent,
    opencodeDefaultModel: entry.opencodeDefaultModel,
    isAutoUnusable: isAutoModelUnusable(),
    allowFallback: settingsDefaultsLoaded,
    fallbackPreferences: readFallbackPreferences(entry.defaultProviders),
  }
}

/** What new sessions of a folder begin with; left out: those of projects that have no word of their own. */
export function readSessionBeginning(directory?: string): DefaultSelection {
  const directoryKey = directoryKeyOf(directory) ?? useConfigStore.getState().activeDirectoryKey
  return resolveDefaultSelection(readDefaults(getDirectoryConfig(directoryKey), directory ? getProjectDefaults(directoryKey) : {}))
}

/** The default model of a folder: its project's, else the user's. */
export function readDefaultModel(directoryKey: string) {
  const defaults = { ...useConfigStore.getState(), ...getProjectDefaults(directoryKey) }
  return { ...chosenDefaultModel(defaults), isAutoUnusable: isAutoModelUnusable() }
}

/** A selection without a model keeps the one there is. The user's variant stays, whatever the defaults say. */
function toChosenFields(entry: DirectoryConfigEntry, selection: DefaultSelection, source: SelectionSource) {
  const { agentName, providerId, modelId, variant } = selection
  return {
    currentAgentName: agentName,
    currentProviderId: providerId && modelId ? providerId : entry.currentProviderId,
    currentModelId: providerId && modelId ? modelId : entry.currentModelId,
    currentVariantSelection: inheritVariant(entry, variant, source),
  }
}

export function inheritVariant(
  { currentVariantSelection }: DirectoryConfigEntry,
  inherited: string | undefined,
  source: SelectionSource,
): VariantSelection {
  const isKept = source === 'manual' || currentVariantSelection.override !== undefined
  return isKept ? currentVariantSelection : { inherited }
}

/** Makes the choice for a folder anew from what is known, except for what the user chose. */
export function rederiveSelection(entry: DirectoryConfigEntry, projectDefaults: ProjectDefaults) {
  const resolved = resolveDefaultSelection(readDefaults(entry, projectDefaults))
  const current = {
    agentName: entry.currentAgentName,
    providerId: entry.currentProviderId,
    modelId: entry.currentModelId,
    variant: entry.currentVariant,
    selectionSource: entry.selectionSource,
    agentSelectionSource: entry.agentSelectionSource,
  }
  const { selectionSource, ...kept } = keepManualSelection(current, resolved)
  return { ...toChosenFields(entry, kept, selectionSource), selectionSource }
}

/** Whatever agent was chosen, the folder's default takes its place. None before the folder's agents are known. */
export function withDefaultAgent(entry: DirectoryConfigEntry, directoryKey: string) {
  const unchosen = { currentAgentName: undefined, agentSelectionSource: 'auto' as const }
  if (entry.agents.length === 0) return unchosen
  return { ...unchosen, ...rederiveSelection({ ...entry, ...unchosen }, getProjectDefaults(directoryKey)) }
}

/** Begins anew with the defaults, whatever was chosen before. Without `projectDefaults`: those of the active folder. */
export function applyDefaultModelAgentSelection(projectDefaults?: ProjectDefaults): void {
  const { activeDirectoryKey, settingsDefaultsLoaded } = useConfigStore.getState()
  const defaults = projectDefaults ?? getProjectDefaults(activeDirectoryKey)
  changeDirectoryConfig(activeDirectoryKey, (entry) => {
    const { agentName, providerId = '', modelId = '', variant } = resolveDefaultSelection(readDefaults(entry, defaults))
    // What was the default at the last visit hardly ever differs, and a choice that comes later would move the buttons around it.
    const isKept = !modelId && !settingsDefaultsLoaded && entry.selectionSource === 'auto'
    if (isKept) return { currentAgentName: agentName ?? entry.currentAgentName, agentSelectionSource: 'auto' }
    return {
      currentAgentName: agentName,
      currentProviderId: providerId,
      currentModelId: modelId,
      currentVariantSelection: { inherited: variant },
      selectionSource: 'auto',
      agentSelectionSource: 'auto',
    }
  })
}

// ---- OpenCode's own defaults

/** What the configuration of a folder says; nothing when it was not read yet. */
export function readOpenCodeDefaults(config: ConfigRecord | undefined) {
  if (!config) return {}
  return {
    opencodeDefaultAgent: config.default_agent?.trim() || undefined,
    opencodeDefaultModel: normalizeConfigModel(config.model),
  }
}

/** OpenCode's configuration of a folder was read. Without arguments: the last one known of the active folder. */
export function applyOpenCodeConfigDefaults(directory?: string | null, source = 'syncConfig', given?: ConfigRecord): void {
  const directoryKey = directoryKeyOf(directory) ?? useConfigStore.getState().activeDirectoryKey
  const config = given ?? getSyncedDirectoryConfig(directoryKey)
  if (!config) return
  const before = getDirectoryConfig(directoryKey)
  const projectDefaults = getProjectDefaults(directoryKey)
  changeDirectoryConfig(directoryKey, (entry) => {
    const defaults = readOpenCodeDefaults(config)
    if (entry.providers.length === 0 || entry.agents.length === 0) return defaults
    return { ...defaults, ...rederiveSelection({ ...entry, ...defaults }, projectDefaults) }
  })
  if (getDirectoryConfig(directoryKey) === before) return
  recordStartupTrace('loadAgents:opencodeConfigDefaultsApplied', { directoryKey, eventDirectory: directory, source })
}
