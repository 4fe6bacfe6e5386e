import { selectPrimaryAgents } from '../../config/agent-labels'
import { isAutoModelAvailable, isStaleAutoModel } from '../../config/models/auto-routing'
import { dropStaleAutoSelection, setAgent } from '../../config/choices/choose-agent'
import { useConfigStore } from '../../config/config-store'
import type { SelectedModel } from '../../config/directory-config'
import { formatModelReference } from '../../config/models/model-references'
import { useRoutingStore } from '../../config/models/routing-store'
import { findProviderModel, modelThinkingVariants } from '../../config/models/provider-records'
import { useSelectionStore } from '../../config/choices/selection-store'
import { rememberSessionChoice } from '../../config/choices/send-choice'
import { recognizeSentChoice } from '../../config/choices/sent-choices'
import { autoModel, isAutoModel } from '../../contract/auto-model'
import type { ModelReference } from '../../runtime/opencode/model-reference'
import { applyModelChoice } from './models/apply-model-choice'
import { isOwnAgentUnknown } from './use-session-selection'

// How the window's agent and model come to be those of the session that it shows.

/** What a session used last. `isReported`: its record says so, and not just its last answer. */
export type LatestChoice = { agent?: string; providerID: string; modelID: string; variant?: string; isReported: boolean }

function applyForAgent(sessionId: string, agent: string | null | undefined, model: SelectedModel) {
  const variant = useSelectionStore.getState().getAgentModelVariantForSession(sessionId, agent ?? '', model.providerId, model.modelId)
  const result = applyModelChoice(model, variant)
  if (result === 'applied' && agent) setAgent(agent, { keepModel: true })
  return result
}

/**
 * "routed": the server has chosen this model for the last prompt. Then somebody has picked the automatic one, perhaps in another window: it
 * is taken over, unless another one was picked here since. "left": a real one was picked after it.
 */
function followRouting(sessionId: string, choice: LatestChoice): 'routed' | 'left' | null {
  const decided = useRoutingStore.getState().decisions[sessionId]?.model
  if (!choice.isReported || !decided || !isAutoModelAvailable()) return null
  const { sessionFollowedModels, getSessionModelSelection, saveSessionModelSelection } = useSelectionStore.getState()
  const [followed] = sessionFollowedModels.get(sessionId)?.split('#') ?? []
  const isFollowed = ({ providerID, modelID }: ModelReference) => followed === `${providerID}/${modelID}`
  if (decided.providerID !== choice.providerID || decided.modelID !== choice.modelID) return isFollowed(decided) ? 'left' : null
  const saved = getSessionModelSelection(sessionId)
  const isPicked = saved !== null && !isFollowed({ providerID: saved.providerId, modelID: saved.modelId })
  if (!isPicked && !isFollowed(choice)) saveSessionModelSelection(sessionId, autoModel.providerID, autoModel.modelID)
  return 'routed'
}

/**
 * Takes over what the session used last, unless the user has picked something else for it since. False: that is not
 * possible yet.
 */
export function followSessionChoice(sessionId: string, choice: LatestChoice): boolean {
  const selections = useSelectionStore.getState()
  const { providers, currentAgentName } = useConfigStore.getState()
  const model = { providerId: choice.providerID, modelId: choice.modelID }
  const key = formatModelReference(choice) ?? ''
  const routing = followRouting(sessionId, choice)
  const saved = selections.getSessionModelSelection(sessionId)
  const isAuto = saved !== null && isAutoModel(saved.providerId, saved.modelId) && !isStaleAutoModel(saved.providerId, saved.modelId)
  if (isOwnAgentUnknown(sessionId)) return false
  recognizeSentChoice(sessionId, { agent: choice.agent, model: key })
  const isSwitched = choice.isReported && routing !== 'routed' && selections.isSessionModelSwitched(sessionId, key)
  // An agent that was followed before doesn't overrule the one picked since.
  if (choice.agent) selections.followSessionAgent(sessionId, choice.agent)
  const agent = selections.getSessionAgentSelection(sessionId) ?? currentAgentName
  const follow = () => {
    selections.markSessionModelFollowed(sessionId, key)
    if (routing === 'left') useRoutingStore.getState().forgetDecision(sessionId)
    return true
  }

  if (saved && isStaleAutoModel(saved.providerId, saved.modelId)) dropStaleAutoSelection()
  else if (isAuto && !(isSwitched && routing === 'left')) return applyForAgent(sessionId, agent, saved) === 'applied' && follow()
  else if (saved && !isSwitched && (saved.providerId !== model.providerId || saved.modelId !== model.modelId)) {
    if (applyForAgent(sessionId, agent, saved) === 'applied') return follow()
  }

  if (agent && agent !== currentAgentName) setAgent(agent, { keepModel: true })
  const offered = modelThinkingVariants(findProviderModel(providers, model.providerId, model.modelId))
  const own = choice.variant && offered.includes(choice.variant) ? choice.variant : null
  const remembered = selections.getAgentModelVariantForSession(sessionId, agent ?? '', model.providerId, model.modelId)
  const variant = remembered === undefined || (isSwitched && own) ? own : remembered
  if (applyModelChoice(model, variant) !== 'applied') return false
  rememberSessionChoice(sessionId, { providerID: choice.providerID, modelID: choice.modelID, agent, variant }, { isModelChosen: true })
  return follow()
}

/** Brings back what was saved for a session. "waiting": for a provider that is not there; "nothing": nothing was saved. */
export function restoreSessionSelection(sessionId: string): 'resolved' | 'waiting' | 'nothing' {
  const selections = useSelectionStore.getState()
  const { agents, currentAgentName } = useConfigStore.getState()
  const savedAgent = selections.getSessionAgentSelection(sessionId)
  const modelOfAgent = savedAgent && selections.getAgentModelForSession(sessionId, savedAgent)
  if (modelOfAgent) {
    const result = applyForAgent(sessionId, savedAgent, modelOfAgent)
    if (result !== 'model-missing') return result === 'applied' ? 'resolved' : 'waiting'
  } else if (savedAgent) {
    if (savedAgent !== currentAgentName) setAgent(savedAgent)
    if (agents.find(({ name }) => name === savedAgent)?.model) return 'resolved'
  }

  const saved = selections.getSessionModelSelection(sessionId)
  if (saved && !isStaleAutoModel(saved.providerId, saved.modelId))
    return applyForAgent(sessionId, savedAgent, saved) === 'applied' ? 'resolved' : 'waiting'

  for (const { name } of agents) {
    const model = selections.getAgentModelForSession(sessionId, name)
    if (model) return applyForAgent(sessionId, savedAgent ?? name, model) === 'applied' ? 'resolved' : 'waiting'
  }
  return 'nothing'
}

/** A session without a past keeps what is current, as long as that agent exists. */
export function settleSessionAgent(sessionId: string): void {
  const { agents, currentAgentName } = useConfigStore.getState()
  const wanted = useSelectionStore.getState().getSessionAgentSelection(sessionId) ?? currentAgentName
  const named = (wantedName: string | undefined) => agents.find(({ name }) => name === wantedName)
  const agent = named(wanted) ?? named('build') ?? selectPrimaryAgents(agents)[0] ?? agents[0]
  if (agent && agent.name !== currentAgentName) setAgent(agent.name)
}
