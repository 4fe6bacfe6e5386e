import { autoModel, isAutoModel } from '../../contract/auto-model'
import { useUIStore } from '../../shell/ui-store'
import { useConfigStore } from '../config-store'
import { useRoutingStore } from './routing-store'

/** The server chooses a model for each prompt: the automatic model can be picked. */
export function isAutoModelAvailable(): boolean {
  return useUIStore.getState().routingFeatureAvailable && useRoutingStore.getState().autoReady
}

/** False as long as the server has not said: a stored choice must survive the start. */
export function isAutoModelUnusable(): boolean {
  if (!useConfigStore.getState().settingsDefaultsLoaded) return false
  if (!useUIStore.getState().routingFeatureAvailable) return true
  const { loaded, autoReady } = useRoutingStore.getState()
  return loaded && !autoReady
}

/** Whose small model may read a text as well. The automatic model has no provider of its own: then it is that of its fallback. */
export function findTextProvider(providerId: string | undefined): string | undefined {
  if (providerId !== autoModel.providerID) return providerId || undefined
  return useRoutingStore.getState().config?.fallback?.model.providerID
}

export function isStaleAutoModel(providerId: string, modelId: string): boolean {
  return isAutoModel(providerId, modelId) && isAutoModelUnusable()
}
