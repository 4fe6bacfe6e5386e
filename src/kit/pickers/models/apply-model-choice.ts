import { setCurrentVariant, setModel, setProvider } from '../../../config/choices/choose-model'
import type { ChosenVariant } from '../../../config/choices/selection-store'
import { useConfigStore } from '../../../config/config-store'
import type { SelectedModel } from '../../../config/directory-config'
import { isAutoModelUnusable } from '../../../config/models/auto-routing'
import { findModel } from '../../../config/models/provider-records'
import { isAutoModel } from '../../../contract/auto-model'

export type ApplyResult = 'applied' | 'provider-missing' | 'model-missing'

/** Makes a model the window's current one. Without a variant it keeps the one it would have by itself. */
export function applyModelChoice({ providerId, modelId }: SelectedModel, variant?: ChosenVariant): ApplyResult {
  // What was saved for a session counts also while the server has not said whether it offers that.
  if (!isAutoModel(providerId, modelId) || isAutoModelUnusable()) {
    const provider = useConfigStore.getState().providers.find(({ id }) => id === providerId)
    if (!provider) return 'provider-missing'
    if (!findModel(provider.models, modelId)) return 'model-missing'
  }
  setProvider(providerId)
  setModel(modelId)
  if (variant !== undefined) setCurrentVariant(variant ?? undefined)
  return 'applied'
}
