import { getDirectoryConfig, useConfigStore } from '../../config/config-store'
import { directoryKeyOf } from '../../config/directory-key'

/** Whether the agent of a space has told that no model answers there: it has neither a key nor an account. */
export function hasNoModel(directory: string, state = useConfigStore.getState()): boolean {
  const key = directoryKeyOf(directory)
  if (key === null) return false
  const { providers, providersLoaded } = getDirectoryConfig(key, state)
  return providersLoaded && providers.length === 0
}
