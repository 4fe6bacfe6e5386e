/*
 * Changes the agent of the active folder and works out which model and variant go with it.
 * `setAgent` stores the agent first, then lets `chooseModelForAgent` decide from the entry as it
 * was before, and `applyModel` writes the result. With a session open, its memory is consulted and
 * updated on the way. Separately, `dropStaleAutoSelection` swaps an automatic model that no longer
 * works for a default one.
 */
import { parseModelReference } from '../../runtime/opencode/model-reference'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { readDefaultModel, readFallbackPreferences } from './apply-defaults'
import { isStaleAutoModel } from '../models/auto-routing'
import { changeDirectoryConfig, getDirectoryConfig, useConfigStore } from '../config-store'
import { isModelAvailable, resolveProviderSelection, resolveVariantSelection } from './default-selection'
import type { DirectoryConfigEntry, SelectedModel, SelectionSource } from '../directory-config'
import { useSelectionStore } from './selection-store'
import { rememberSessionChoice } from './send-choice'

/** Makes an agent current, and with it the model that belongs to it. No name: the defaults decide again. */
export function setAgent(name: string | undefined, { keepModel = false } = {}): void {
  const { activeDirectoryKey } = useConfigStore.getState()
  const { currentSessionId: sessionId } = useSessionUiStore.getState()
  // Has to be read before the change below: the choice of a model depends on which agent was
  // current until now.
  const before = getDirectoryConfig(activeDirectoryKey)
  changeDirectoryConfig(activeDirectoryKey, { currentAgentName: name, agentSelectionSource: name ? 'manual' : 'auto' })
  if (!name) return
  if (sessionId) useSelectionStore.getState().saveSessionAgentSelection(sessionId, name)
  // The agent is already saved for the session at this point; only the model and variant are left
  // alone.
  if (keepModel) return

  const choice = chooseModelForAgent(before, name, sessionId)
  if (choice) applyModel(choice.model, choice.source, name, sessionId)
}

type ModelChoice = { model: SelectedModel; source: SelectionSource }

/** Nothing: the current model stays. */
function chooseModelForAgent(entry: DirectoryConfigEntry, agentName: string, sessionId: string | null): ModelChoice | undefined {
  const { providers, agents, currentProviderId, currentModelId } = entry
  const ownModelOf = (name: string | undefined) => agents.find((agent) => agent.name === name)?.model
  const remembered = sessionId && useSelectionStore.getState().getAgentModelForSession(sessionId, agentName)
  // Comes first, so a model remembered for this agent in this session beats even the agent's own
  // model.
  if (remembered) return { model: remembered, source: 'manual' }

  const own = ownModelOf(agentName)
  // An own model that the providers don't offer is passed over. The current model isn't claimed as
  // the user's choice then either, because the next branch requires `!own`; the preset gets its
  // turn.
  if (own && isModelAvailable(providers, own.providerID, own.id)) {
    return { model: { providerId: own.providerID, modelId: own.id }, source: 'auto' }
  }

  const previous = ownModelOf(entry.currentAgentName)
  // Tells a model that the previous agent brought from one the user picked. Going from `plan` with
  // its `house/own` to an agent without a model, this is true, and `house/own` isn't kept as a
  // choice.
  const cameWithAgent = previous?.providerID === currentProviderId && previous.id === currentModelId
  if (!own && !cameWithAgent && entry.selectionSource === 'manual' && currentProviderId && currentModelId) {
    const choice = {
      providerID: currentProviderId,
      modelID: currentModelId,
      agent: agentName,
      variant: entry.currentVariantSelection.override,
    }
    // Stored under the new agent, so that coming back to it later in this session finds the model
    // again through `remembered`.
    if (sessionId) rememberSessionChoice(sessionId, choice, { isModelChosen: true })
    return undefined
  }

  const preset = parseModelReference(useConfigStore.getState().settingsDefaultModel ?? '')
  // Without a usable preset the current model stays, whatever its origin.
  if (!preset || !isModelAvailable(providers, preset.providerID, preset.modelID)) return undefined
  return { model: { providerId: preset.providerID, modelId: preset.modelID }, source: 'auto' }
}

function applyModel(model: SelectedModel, source: SelectionSource, agentName: string, sessionId: string | null): void {
  const { activeDirectoryKey, settingsDefaultVariant } = useConfigStore.getState()
  const { providerId, modelId } = model
  const chosen = sessionId
    ? useSelectionStore.getState().getAgentModelVariantForSession(sessionId, agentName, providerId, modelId)
    : undefined
  // Model, variant and source change in one step, so subscribers don't see the new model with the
  // old variant.
  changeDirectoryConfig(activeDirectoryKey, (entry) => {
    // Compares with the entry before this change. Only without a session does an override carry
    // over, and only for the same model; in a session the stored variant is used instead.
    const isSameModel = entry.currentProviderId === providerId && entry.currentModelId === modelId
    const agent = entry.agents.find((one) => one.name === agentName)
    return {
      currentProviderId: providerId,
      currentModelId: modelId,
      currentVariantSelection: resolveVariantSelection({
        providers: entry.providers,
        model,
        wishes: [agent?.model?.variant, settingsDefaultVariant],
        overrides: [chosen, !sessionId && isSameModel ? entry.currentVariantSelection.override : undefined],
      }),
      selectionSource: source,
    }
  })
}

/** Replaces the automatic model once the server does not choose models any more. */
export function dropStaleAutoSelection(): void {
  const { activeDirectoryKey, currentProviderId, currentModelId, currentAgentName } = useConfigStore.getState()
  // Any other model is left as it is, so this can be called at any time.
  if (!isStaleAutoModel(currentProviderId, currentModelId)) return
  const entry = getDirectoryConfig(activeDirectoryKey)
  // The project's default or else the user's is tried, and a fallback is allowed because the
  // automatic model needs some replacement.
  const model = resolveProviderSelection({
    ...readDefaultModel(activeDirectoryKey),
    providers: entry.providers,
    allowFallback: true,
    fallbackPreferences: readFallbackPreferences(entry.defaultProviders),
  })
  // With nothing to replace it, the automatic model stays selected.
  if (!model) return
  // The source becomes `auto` even if the user had picked the automatic model, as nobody chose the
  // replacement. An override of the variant goes too.
  changeDirectoryConfig(activeDirectoryKey, {
    currentProviderId: model.providerId,
    currentModelId: model.modelId,
    currentVariantSelection: { inherited: model.variant },
    selectionSource: 'auto',
  })
  const { currentSessionId } = useSessionUiStore.getState()
  const choice = { providerID: model.providerId, modelID: model.modelId, agent: currentAgentName }
  // The session's record must name the replacement as well, not just the folder's entry.
  if (currentSessionId) rememberSessionChoice(currentSessionId, choice, { isModelChosen: true })
}
