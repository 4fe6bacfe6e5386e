import { isAutoModel } from '../../contract/auto-model'
import { parseModelReference } from '../../runtime/opencode/model-reference'
import type { AgentRecord } from '../../runtime/opencode/records'
import { isPrimaryAgentMode } from '../agent-labels'
import type { SelectionSource, VariantSelection } from '../directory-config'
import { findProviderModel, modelThinkingVariants, type ProviderRecord } from '../models/provider-records'

// Which agent, model and thinking variant count when the user picked none: rules without a store.

type ModelRef = { providerID: string; modelID: string }
export type ModelSelection = { providerId: string; modelId: string; variant?: string }

/** What a project's record says. */
export type ProjectDefaults = { projectDefaultAgent?: string; projectDefaultModel?: string; projectDefaultVariant?: string }

/** What the user's other choices say about a model to begin with. */
export type FallbackPreferences = {
  hiddenModels: readonly ModelRef[]
  /** The first that can be used and is not hidden wins. */
  preferredModels: readonly ModelRef[]
}

type Providers = readonly ProviderRecord[]

/** OpenCode's own service: it works without an account. */
const zenProviderId = 'opencode'
const freeZenModelId = 'big-pickle'

// ---- models and their variants

export function isModelAvailable(providers: Providers, providerId: string, modelId: string): boolean {
  return findProviderModel(providers, providerId, modelId) !== undefined
}

/** A variant that the model lacks is left out. Of a model that is not listed nobody knows. */
function selectModel(providers: Providers, providerId: string, modelId: string, variant?: string): ModelSelection {
  const model = findProviderModel(providers, providerId, modelId)
  const isKept = variant && (!model || modelThinkingVariants(model).includes(variant))
  return isKept ? { providerId, modelId, variant } : { providerId, modelId }
}

type DefaultModel = {
  /** "provider/model", also with "#" and a variant. */
  defaultModel?: string
  defaultVariant?: string
  /** The automatic model can't be used at present. */
  isAutoUnusable?: boolean
}

/** The named model need not be listed: its provider may only be away. */
export function selectDefaultModel(
  providers: Providers,
  { defaultModel, defaultVariant, isAutoUnusable }: DefaultModel,
): ModelSelection | undefined {
  const reference = parseModelReference(defaultModel ?? '', defaultVariant)
  if (!reference || (isAutoUnusable && isAutoModel(reference.providerID, reference.modelID))) return undefined
  return selectModel(providers, reference.providerID, reference.modelID, reference.variant)
}

// ---- when nothing names a model

function pickModel(providers: Providers, { hiddenModels, preferredModels }: FallbackPreferences): ModelSelection | undefined {
  const preferred = preferredModels.find((model) => {
    return isModelAvailable(providers, model.providerID, model.modelID) && !isHidden(hiddenModels, model)
  })
  if (preferred) return { providerId: preferred.providerID, modelId: preferred.modelID }
  return pickFallbackModel(providers, hiddenModels)
}

export function pickFallbackModel(providers: Providers, hiddenModels: readonly ModelRef[]): ModelSelection | undefined {
  const free = { providerID: zenProviderId, modelID: freeZenModelId }
  const models = providers.flatMap(({ id, models }) => models.map((model) => ({ providerID: id, modelID: model.id })))
  const hasFree = isModelAvailable(providers, free.providerID, free.modelID)
  const pick =
    (hasFree && !isHidden(hiddenModels, free) && free) ||
    models.find((model) => !isHidden(hiddenModels, model)) ||
    (hasFree && free) ||
    models[0]
  return pick && { providerId: pick.providerID, modelId: pick.modelID }
}

function isHidden(hiddenModels: readonly ModelRef[], { providerID, modelID }: ModelRef): boolean {
  return hiddenModels.some((model) => model.providerID === providerID && model.modelID === modelID)
}

// ---- a model for a list of providers

type ProviderSelectionInput = DefaultModel & {
  providers: Providers
  current?: ModelSelection
  /** The user chose the current model: it stays, also when it is not listed. */
  preserveCurrent?: boolean
  allowFallback: boolean
  fallbackPreferences: FallbackPreferences
}

/** The model to use once the providers of a folder are known. */
export function resolveProviderSelection(input: ProviderSelectionInput): ModelSelection | undefined {
  const { providers, current, preserveCurrent, isAutoUnusable } = input
  if (current?.providerId && current.modelId) {
    const { providerId, modelId, variant } = current
    if (preserveCurrent && !(isAutoUnusable && isAutoModel(providerId, modelId))) return current
    if (isModelAvailable(providers, providerId, modelId)) return selectModel(providers, providerId, modelId, variant)
  }
  const preset = selectDefaultModel(providers, input)
  return preset || !input.allowFallback ? preset : pickModel(providers, input.fallbackPreferences)
}

// ---- agent and model together

export type DefaultSelectionInput = ProjectDefaults & {
  agents: readonly AgentRecord[]
  providers: Providers
  settingsDefaultAgent?: string
  settingsDefaultModel?: string
  settingsDefaultVariant?: string
  /** From OpenCode's configuration. */
  opencodeDefaultAgent?: string
  opencodeDefaultModel?: string
  isAutoUnusable?: boolean
  /** False while the user's defaults are not known: nothing is guessed then. */
  allowFallback?: boolean
  fallbackPreferences: FallbackPreferences
}

export type DefaultSelection = { agentName?: string; providerId?: string; modelId?: string; variant?: string }

/** The project's word counts before the user's, that before the agent's own model, OpenCode's default and a guess. */
export function resolveDefaultSelection(input: DefaultSelectionInput): DefaultSelection {
  const { providers, isAutoUnusable, allowFallback = true } = input
  const agent = chooseDefaultAgent(input)
  const preset = selectDefaultModel(providers, { ...chosenDefaultModel(input), isAutoUnusable })
  if (preset || !allowFallback) {
    return { agentName: agent?.name ?? input.projectDefaultAgent ?? input.settingsDefaultAgent, ...preset }
  }
  const own = agent?.model
  const model =
    (own?.providerID && own.id ? selectModel(providers, own.providerID, own.id, own.variant) : undefined) ??
    selectDefaultModel(providers, { defaultModel: input.opencodeDefaultModel }) ??
    pickModel(providers, input.fallbackPreferences)
  return { agentName: agent?.name, ...model }
}

/** The default model that counts, with the variant that belongs to it. */
export function chosenDefaultModel(
  defaults: ProjectDefaults & Pick<DefaultSelectionInput, 'settingsDefaultModel' | 'settingsDefaultVariant'>,
): DefaultModel {
  return defaults.projectDefaultModel
    ? { defaultModel: defaults.projectDefaultModel, defaultVariant: defaults.projectDefaultVariant }
    : { defaultModel: defaults.settingsDefaultModel, defaultVariant: defaults.settingsDefaultVariant }
}

/** An agent that the user named counts even when it is hidden or works for others. */
function chooseDefaultAgent(input: DefaultSelectionInput): AgentRecord | undefined {
  const { agents } = input
  const selectable = agents.filter((agent) => isPrimaryAgentMode(agent.mode) && !agent.hidden)
  const named = (list: readonly AgentRecord[], name: string | undefined) => list.find((agent) => agent.name === name)
  return (
    named(agents, input.projectDefaultAgent) ??
    named(agents, input.settingsDefaultAgent) ??
    named(selectable, input.opencodeDefaultAgent) ??
    named(selectable, 'build') ??
    selectable[0] ??
    agents[0]
  )
}

// ---- what the user chose stays

type CurrentChoice = DefaultSelection & { selectionSource: SelectionSource; agentSelectionSource: SelectionSource }

export function keepManualSelection(
  current: CurrentChoice,
  resolved: DefaultSelection,
): DefaultSelection & { selectionSource: SelectionSource } {
  const { agentName, providerId, modelId, variant, selectionSource } = current
  const hasModel = Boolean(providerId && modelId)
  const isManual = selectionSource === 'manual' || (current.agentSelectionSource === 'manual' && Boolean(agentName))
  if (!isManual || !(agentName || hasModel)) return { ...resolved, selectionSource: 'auto' }
  return {
    ...resolved,
    ...(hasModel && { providerId, modelId, variant }),
    agentName: agentName || resolved.agentName,
    selectionSource,
  }
}

// ---- the thinking variant of a model that an agent brings

type VariantInput = {
  providers: Providers
  model: Pick<ModelSelection, 'providerId' | 'modelId'>
  /** Wishes of agent and settings; the first that the model has counts. */
  wishes: (string | undefined)[]
  /** What the user chose for this model, the nearest choice first. null: explicitly none. */
  overrides: (string | null | undefined)[]
}

export function resolveVariantSelection({ providers, model, wishes, overrides }: VariantInput): VariantSelection {
  const known = findProviderModel(providers, model.providerId, model.modelId)
  const variants = modelThinkingVariants(known)
  if (known && variants.length === 0) return {}
  const fits = (variant: string) => !known || variants.includes(variant)
  return {
    override: overrides.find((override) => override === null || (override !== undefined && fits(override))),
    inherited: wishes.find((wish) => wish && fits(wish)),
  }
}
