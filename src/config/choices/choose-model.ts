import { autoModel } from '../../contract/auto-model'
import { isAutoModelUnusable } from '../models/auto-routing'
import { changeDirectoryConfig, useConfigStore } from '../config-store'
import type { DirectoryConfigEntry, VariantSelection } from '../directory-config'
import { findProviderModel, modelThinkingVariants } from '../models/provider-records'

// What the user picks for the next prompt in the active folder.

function changeActive(change: Parameters<typeof changeDirectoryConfig>[1]): void {
  changeDirectoryConfig(useConfigStore.getState().activeDirectoryKey, change)
}

/** Takes the provider's first model with it. An unknown provider changes nothing. */
export function setProvider(providerId: string): void {
  const provider = useConfigStore.getState().providers.find((one) => one.id === providerId)
  const isAuto = providerId === autoModel.providerID && !isAutoModelUnusable()
  if (!provider && !isAuto) return
  const currentModelId = provider ? (provider.models[0]?.id ?? '') : autoModel.modelID
  changeActive({ currentProviderId: providerId, currentModelId, selectionSource: 'manual' })
}

export function setModel(modelId: string): void {
  changeActive((entry) => ({
    currentModelId: modelId,
    currentVariantSelection: withoutForeignVariants(entry, modelId),
    selectionSource: 'manual',
  }))
}

/** A variant stays with the user from model to model, as long as the model has it. */
function withoutForeignVariants(entry: DirectoryConfigEntry, modelId: string): VariantSelection {
  const model = findProviderModel(entry.providers, entry.currentProviderId, modelId)
  if (!model) return entry.currentVariantSelection
  const { override, inherited } = entry.currentVariantSelection
  const has = (variant: string | null | undefined) => variant == null || modelThinkingVariants(model).includes(variant)
  return { override: has(override) ? override : undefined, inherited: has(inherited) ? inherited : undefined }
}

// ---- thinking variants

/** Without a variant the model thinks as it does by itself. */
export function setCurrentVariant(variant: string | undefined): void {
  changeActive(({ currentVariantSelection }) => ({
    currentVariantSelection: { ...currentVariantSelection, override: variant ?? null },
  }))
}
