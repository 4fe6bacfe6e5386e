import type { ModelInfo, ProviderInfo } from '@opencode/client'
import type { ProviderCatalog } from '../../runtime/opencode/configuration'

// Providers with their models, as the configuration store holds them and every picker shows them.

export type ModelRecord = ModelInfo
/** `models`: only those that can be used, in OpenCode's order. */
export type ProviderRecord = ProviderInfo & { models: ModelRecord[] }

/** What OpenCode lists, without what is switched off and without providers that then have no model left. */
export function joinProvidersAndModels({ providers, models }: Pick<ProviderCatalog, 'providers' | 'models'>): ProviderRecord[] {
  return providers
    .filter((provider) => provider.activation !== 'disabled')
    .map((provider) => ({ ...provider, models: models.filter((model) => model.enabled && model.providerID === provider.id) }))
    .filter((provider) => provider.models.length > 0)
}

/** Selections and references name a model by its `id`; `modelID` is the name its maker gave it, where the two differ. */
export function findModel(models: readonly ModelRecord[] | undefined, id: string | undefined): ModelRecord | undefined {
  return models?.find((model) => model.id === id) ?? models?.find((model) => model.modelID === id)
}

export function findProviderModel(
  providers: readonly ProviderRecord[],
  providerId: string | undefined,
  modelId: string | undefined,
): ModelRecord | undefined {
  return findModel(providers.find((provider) => provider.id === providerId)?.models, modelId)
}

/** The names of the thinking variants, in the model's own order. */
export function modelThinkingVariants(model: ModelRecord | null | undefined): string[] {
  return model?.variants.map((variant) => variant.id) ?? []
}
