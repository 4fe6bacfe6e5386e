import { useShallow } from 'zustand/react/shallow'
import { cycleAgentName } from '../../../config/choices/cycle-agent-name'
import { type ChosenVariant, useSelectionStore } from '../../../config/choices/selection-store'
import { rememberSessionChoice } from '../../../config/choices/send-choice'
import { getVisibleAgents } from '../../../config/config-reads'
import { useConfigStore } from '../../../config/config-store'
import type { SelectedModel } from '../../../config/directory-config'
import { findProviderModel, modelThinkingVariants } from '../../../config/models/provider-records'
import { isAutoModel } from '../../../contract/auto-model'
import { useUIStore } from '../../../shell/ui-store'
import { pickWindowAgent } from '../agents/pick-agent'
import type { ComposerSelection } from '../use-session-selection'
import { applyModelChoice } from './apply-model-choice'
import { stepVariant } from './step-variant'

export type ModelChoice = ReturnType<typeof useModelChoice>

/** What the controls show and what their picks change: the window's choice, or with a `selection` only that one. */
export function useModelChoice(sessionId: string | null, selection: ComposerSelection | null | undefined) {
  const [currentAgent, providerId, modelId, currentVariant, providers] = useConfigStore(
    useShallow((state) => {
      return [state.currentAgentName, state.currentProviderId, state.currentModelId, state.currentVariant, state.providers] as const
    }),
  )
  const shown = selection ?? { agent: currentAgent, model: providerId && modelId ? { providerId, modelId } : null, variant: currentVariant }
  const { agent, model } = shown
  const variantsOf = (one: SelectedModel | null) => modelThinkingVariants(findProviderModel(providers, one?.providerId, one?.modelId))
  const isShown = (one: SelectedModel) => one.providerId === model?.providerId && one.modelId === model.modelId

  /** The variant that a model would think with: the one it had in this session, else the present one if it has that. */
  function variantFor(one: SelectedModel): string | undefined {
    if (isShown(one)) return shown.variant
    const saved = sessionId
      ? useSelectionStore.getState().getAgentModelVariantForSession(sessionId, agent ?? '', one.providerId, one.modelId)
      : undefined
    const wanted = saved === undefined ? shown.variant : saved
    return variantsOf(one).find((variant) => variant === wanted)
  }

  /** False when the model is gone meanwhile. */
  function pickModel(picked: SelectedModel, variant?: ChosenVariant, { isRecent = false } = {}): boolean {
    // What the list said: without a word of ours a model's default would give way to a variant from the settings.
    const shownVariant = variantFor(picked) ?? (selection || variantsOf(picked).length > 0 ? null : undefined)
    const thinking = variant === undefined ? shownVariant : variant
    const result = selection ? 'applied' : applyModelChoice(picked, thinking)
    if (result === 'provider-missing') console.error('[ModelControls] Provider not available for selection:', picked.providerId)
    if (result === 'model-missing') console.error('[ModelControls] Model not available for selection:', picked)
    if (result !== 'applied') return false
    const choice = { providerID: picked.providerId, modelID: picked.modelId, agent, variant: thinking }
    if (sessionId) rememberSessionChoice(sessionId, choice, { isModelChosen: true })
    if (!selection && !isAutoModel(picked.providerId, picked.modelId)) {
      const { addRecentModel, setLastSelectedModel } = useUIStore.getState()
      if (isRecent) addRecentModel(picked.providerId, picked.modelId)
      setLastSelectedModel(picked.providerId, picked.modelId)
    }
    return true
  }

  function pickAgent(name: string): void {
    if (!selection) return pickWindowAgent(sessionId, name)
    if (sessionId) useSelectionStore.getState().pickSessionAgent(sessionId, name)
  }

  // Each of these answers whether there was something to step to.

  function cycleAgent(direction: 1 | -1): boolean {
    const name = cycleAgentName(getVisibleAgents(), agent, direction, useUIStore.getState().favoriteAgents)
    if (name) pickAgent(name)
    return Boolean(name)
  }

  function cycleVariant(): boolean {
    const variants = variantsOf(model)
    return model !== null && variants.length > 0 && pickModel(model, stepVariant(variants, shown.variant, 1))
  }

  /** With a model that is no favourite, the first step forward goes to the first and the first step back to the second. */
  function stepFavorite(direction: 1 | -1): boolean {
    const favorites = useUIStore.getState().favoriteModels.map(({ providerID, modelID }) => ({ providerId: providerID, modelId: modelID }))
    const next = favorites[(favorites.findIndex(isShown) + direction + favorites.length) % favorites.length]
    return next !== undefined && pickModel(next, undefined, { isRecent: true })
  }

  return { ...shown, providers, isShown, variantsOf, variantFor, pickModel, pickAgent, cycleAgent, cycleVariant, stepFavorite }
}
