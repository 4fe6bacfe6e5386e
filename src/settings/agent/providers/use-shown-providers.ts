import { selectProvidersForDirectory } from '../../../config/config-reads'
import { useConfigStore } from '../../../config/config-store'
import type { ProviderRecord } from '../../../config/models/provider-records'
import { useSettingsDirectory } from '../kit/settings-directory'

/** The providers of the project that the settings are about. */
export function useShownProviders(): readonly ProviderRecord[] {
  const directory = useSettingsDirectory()
  return useConfigStore((state) => selectProvidersForDirectory(state, directory))
}
