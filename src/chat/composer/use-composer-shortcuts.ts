import { useEffect, useRef } from 'react'
import { cycleCurrentVariant, setModel, setProvider } from '../../config/choices/choose-model'
import { getCurrentModelVariants, getVisibleAgents } from '../../config/config-reads'
import { useConfigStore } from '../../config/config-store'
import { cycleAgentName } from '../../config/choices/cycle-agent-name'
import { useSelectionStore } from '../../config/choices/selection-store'
import { abortSessionRun } from '../../sessions/sending/abort-session-run'
import { findChatInput, focusChatInput } from '../../sessions/chat-scope'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useShortcutActions } from '../../shell/shortcuts/use-shortcut-actions'
import { showChat } from '../../shell/show-chat'
import { useUIStore } from '../../shell/ui-store'
import { getSessionStatusType } from '../../sync/sync-reads'
import { isPreviousAgentKey, pickWindowAgent } from '../pickers/agents/pick-agent'
import { rememberSessionModel } from '../pickers/models/apply-model-choice'

/** What shortcuts do for the message that is being written. Called by the composer of the main chat while it is there. */
export function useComposerShortcuts(): void {
  const isLeaving = useWayOut()
  useShortcutActions({
    focus_input: goToField,
    expand_input: () => !useUIStore.getState().isMobile && useUIStore.getState().toggleExpandedInput(),
    abort_run: stopRun,
    open_model_selector: toggleModelSelector,
    cycle_agent(event) {
      if (!isInMainComposer(event) || isLeaving(event) || leadsToPanel(event)) return false
      return cycleAgent(isPreviousAgentKey(event) ? -1 : 1)
    },
    cycle_thinking_variant: cycleVariant,
    cycle_favorite_model_forward: () => stepFavoriteModel(1),
    cycle_favorite_model_backward: () => stepFavoriteModel(-1),
  })
}

function goToField(): void {
  if (!findChatInput()?.closest('[inert]')) return focusChatInput()
  showChat(getChatDirectory() ?? '')
  requestAnimationFrame(focusChatInput)
}

function isInMainComposer({ target }: Event): boolean {
  return target instanceof Element && target.closest('[data-chat-input="true"]') !== null && !target.closest('[data-chat-column="pinned"]')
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

/** Tab changes the agent, and would hold the keyboard in the editor for good: straight after Escape it moves the focus. */
function useWayOut(): (event: KeyboardEvent) => boolean {
  const followsEscape = useRef(false)
  useEffect(() => {
    const stopped = new AbortController()
    const options = { capture: true, signal: stopped.signal }
    const note = ({ key }: KeyboardEvent) => {
      if (key !== 'Tab' && key !== 'Shift') followsEscape.current = key === 'Escape'
    }
    window.addEventListener('keydown', note, options)
    window.addEventListener('focusin', () => (followsEscape.current = false), options)
    return () => stopped.abort()
  }, [])
  return ({ key }) => key === 'Tab' && followsEscape.current
}

/** What the agent asks, and dictated words on their way: Tab is the keyboard's way there, with Shift for what stands above the text. */
const reachable = '[data-composer-panel], [data-dictation-strip]:not([inert])'

function leadsToPanel(event: KeyboardEvent | undefined): boolean {
  if (event?.key !== 'Tab' || !(event.target instanceof Element)) return false
  const { target, shiftKey } = event
  const panels = target.closest('[data-composer-bound]')?.querySelectorAll(reachable) ?? []
  return [...panels].some((panel) => Boolean(target.compareDocumentPosition(panel) & Node.DOCUMENT_POSITION_PRECEDING) === shiftKey)
}

function cycleAgent(direction: 1 | -1): boolean {
  const { favoriteAgents } = useUIStore.getState()
  const name = cycleAgentName(getVisibleAgents(), useConfigStore.getState().currentAgentName, direction, favoriteAgents)
  if (!name) return false
  pickWindowAgent(useSessionUiStore.getState().currentSessionId, name)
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
  const { currentProviderId, currentModelId, currentAgentName } = useConfigStore.getState()
  const { length } = favoriteModels
  const place = favoriteModels.findIndex(({ providerID, modelID }) => providerID === currentProviderId && modelID === currentModelId)
  const next = favoriteModels[(place + direction + length) % length]
  if (!next) return false
  setProvider(next.providerID)
  setModel(next.modelID)
  addRecentModel(next.providerID, next.modelID)
  setLastSelectedModel(next.providerID, next.modelID)
  const { currentSessionId } = useSessionUiStore.getState()
  if (currentSessionId) rememberSessionModel(currentSessionId, currentAgentName, { providerId: next.providerID, modelId: next.modelID })
  return true
}
