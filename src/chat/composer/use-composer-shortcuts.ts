import { cycleCurrentVariant, setModel, setProvider } from '../../config/choose-model'
import { setAgent } from '../../config/choose-agent'
import { getCurrentModelVariants, getVisibleAgents } from '../../config/config-reads'
import { useConfigStore } from '../../config/config-store'
import { cycleAgentName } from '../../config/cycle-agent-name'
import { useSelectionStore } from '../../config/selection-store'
import { abortSessionRun } from '../../sessions/abort-session-run'
import { focusChatInput } from '../../sessions/chat-scope'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { getShortcutBinding } from '../../shell/shortcuts/actions'
import { normalizeShortcutBinding } from '../../shell/shortcuts/binding'
import { matchesShortcut } from '../../shell/shortcuts/matching'
import { isShortcutGuardActive } from '../../shell/shortcuts/shortcut-guard'
import { useShortcutActions } from '../../shell/shortcuts/use-shortcut-actions'
import { useUIStore } from '../../shell/ui-store'
import { getSessionStatusType } from '../../sync/sync-reads'

/** What shortcuts do for the message that is being written. Called by the composer of the main chat while it is there. */
export function useComposerShortcuts(): void {
  useShortcutActions({
    focus_input: () => focusChatInput(),
    expand_input: () => !isCovered() && !useUIStore.getState().isMobile && useUIStore.getState().toggleExpandedInput(),
    abort_run: stopRun,
    open_model_selector: () => !isCovered() && toggleModelSelector(),
    cycle_agent: (event) => !isCovered() && isInComposer(event) && cycleAgent(isBackwards(event) ? -1 : 1),
    cycle_thinking_variant: () => !isCovered() && cycleVariant(),
    cycle_favorite_model_forward: () => !isCovered() && stepFavoriteModel(1),
    cycle_favorite_model_backward: () => !isCovered() && stepFavoriteModel(-1),
  })
}

/** Under a dialog nobody sees what changes in the composer. */
function isCovered(): boolean {
  const { isSettingsDialogOpen, isSessionSwitcherOpen } = useUIStore.getState()
  return isShortcutGuardActive() || isSettingsDialogOpen || isSessionSwitcherOpen
}

function isInComposer({ target }: Event): boolean {
  return target instanceof Element && target.closest('[data-chat-input="true"]') !== null
}

function stopRun(): boolean {
  const { currentSessionId } = useSessionUiStore.getState()
  const status = currentSessionId && getSessionStatusType(currentSessionId)
  if (!currentSessionId || !status || status === 'idle') return false
  abortSessionRun(currentSessionId)
  return true
}

function toggleModelSelector(): void {
  const { isModelSelectorOpen, setModelSelectorOpen } = useUIStore.getState()
  setModelSelectorOpen(!isModelSelectorOpen)
}

// ---- agents

/** Together with Shift the agent's own keys step back, unless Shift is one of them. */
function isBackwards(event: KeyboardEvent): boolean {
  const binding = normalizeShortcutBinding(getShortcutBinding('cycle_agent', useUIStore.getState().shortcutOverrides))
  return !binding.includes('shift') && matchesShortcut(event, normalizeShortcutBinding(`shift+${binding}`))
}

function cycleAgent(direction: 1 | -1): boolean {
  const { favoriteAgents, addRecentAgent } = useUIStore.getState()
  const name = cycleAgentName(getVisibleAgents(), useConfigStore.getState().currentAgentName, direction, favoriteAgents)
  if (!name) return false
  setAgent(name)
  addRecentAgent(name)
  return true
}

// ---- models

function cycleVariant(): boolean {
  if (getCurrentModelVariants().length === 0) return false
  const variant = cycleCurrentVariant()
  const { currentAgentName: agent, currentProviderId: provider, currentModelId: model } = useConfigStore.getState()
  const { currentSessionId: session } = useSessionUiStore.getState()
  if (session && agent && provider && model) {
    useSelectionStore.getState().saveAgentModelVariantForSession(session, agent, provider, model, variant)
  }
  return true
}

/** With a model that is no favourite, the first step forward goes to the first and the first step back to the second. */
function stepFavoriteModel(direction: 1 | -1): boolean {
  const { favoriteModels, addRecentModel, setLastSelectedModel } = useUIStore.getState()
  const { currentProviderId, currentModelId } = useConfigStore.getState()
  const { length } = favoriteModels
  const place = favoriteModels.findIndex(({ providerID, modelID }) => providerID === currentProviderId && modelID === currentModelId)
  const next = favoriteModels[(place + direction + length) % length]
  if (!next) return false
  setProvider(next.providerID)
  setModel(next.modelID)
  addRecentModel(next.providerID, next.modelID)
  setLastSelectedModel(next.providerID, next.modelID)
  return true
}
