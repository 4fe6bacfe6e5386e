import type { ModelReference } from '../../runtime/opencode/model-reference'
import { getDirectoryConfig, useConfigStore } from '../config-store'
import { directoryKeyOf } from '../directory-key'
import { type ChosenVariant, useSelectionStore } from './selection-store'

/** Which model and agent a message is for. */
export type SendChoice = { providerID: string; modelID: string; agent?: string; variant?: string }

/** What the session is switched to before a message. The automatic model goes as it is: so the server learns that it is to choose. */
export function resolveSendSelection({ providerID, modelID, variant, agent }: SendChoice): { model: ModelReference; agent?: string } {
  return { agent, model: { providerID, modelID, variant } }
}

/** What new sessions of a folder are for; left out: what the window has chosen for its next message. Null while there is no model. */
export function readFolderChoice(directory?: string | null): SendChoice | null {
  const {
    currentProviderId: providerID,
    currentModelId: modelID,
    currentAgentName: agent,
    currentVariant: variant,
  } = getDirectoryConfig(directoryKeyOf(directory) ?? useConfigStore.getState().activeDirectoryKey)
  return providerID && modelID ? { providerID, modelID, agent, variant } : null
}

export const readWindowChoice = () => readFolderChoice()

type ChoiceOrigin = {
  /** The main composer shows it. */
  isWindowChoice?: boolean
  /** The model was chosen for the agent, and didn't just come with it: in this session the agent brings it back. */
  isModelChosen?: boolean
}

/** The session comes back to this model, agent and variant when it is opened again. */
export function rememberSessionChoice(
  sessionId: string,
  { providerID, modelID, agent, variant }: Omit<SendChoice, 'variant'> & { variant?: ChosenVariant },
  { isWindowChoice = false, isModelChosen = false }: ChoiceOrigin = {},
): void {
  const selections = useSelectionStore.getState()
  const config = useConfigStore.getState()
  const isCurrent =
    isWindowChoice &&
    config.currentProviderId === providerID &&
    config.currentModelId === modelID &&
    config.currentAgentName === agent &&
    config.currentVariant === variant
  // A variant that the defaults gave is no choice of the user's.
  const chosen = isCurrent ? config.currentVariantSelection.override : variant
  selections.saveSessionModelSelection(sessionId, providerID, modelID)
  selections.saveAgentModelVariantForSession(sessionId, agent ?? '', providerID, modelID, chosen)
  if (!agent) return
  selections.saveSessionAgentSelection(sessionId, agent)
  if (isModelChosen) selections.saveAgentModelForSession(sessionId, agent, providerID, modelID)
}
