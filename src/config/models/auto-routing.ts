import { isAutoModel } from '../../contract/auto-model'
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

export function isStaleAutoModel(providerId: string, modelId: string): boolean {
  return isAutoModel(providerId, modelId) && isAutoModelUnusable()
}
